/*
 * Defines the requests for temporary payroll, from importing a source file through the ledger, tax
 * and accounting to reports and their outputs. Work that needs consent is split in two: a preview
 * with `payroll.view`, then a step with a stronger permission that takes a confirmation. Outputs
 * are addressed afterwards by `outputId`, for fetching their bundle, closing the month or deleting
 * them. Entries that ask for `payroll.edit` or `payroll.export` are audited, and those that ask
 * for `payroll.view` are not. Only the ledger save gives its handler a different shape from what
 * the page passed.
 */
import type {
  TemporaryImportConfirmation,
  TemporaryImportPreview,
  TemporaryImportResult,
} from '../temp-payroll/import.ts'
import type {
  TemporaryPayrollLedgerQuery,
  TemporaryPayrollLedgerView,
  TemporaryPayrollPeriodSummary,
  TemporaryPayrollRemovalRequest,
  TemporaryPayrollSaveRequest,
} from '../temp-payroll/ledger.ts'
import type {
  CombinedVoucherRequest,
  SchoolHireAccountingPackage,
  SchoolHireCloseResult,
  SchoolHireOutputBundle,
  SchoolHireVoucherPushTicket,
  SchoolHireVoucherPushUpdate,
  TemporaryOutputResult,
  TemporaryPayrollOutputListItem,
  TemporaryPayrollOutputRequest,
  TemporaryReportPreview,
} from '../temp-payroll/outputs.ts'
import type { TemporaryPayrollReconciliationReport } from '../temp-payroll/reconciliation.ts'
import type { TemporaryTaxConfirmation, TemporaryTaxReview } from '../temp-payroll/tax-review.ts'
import { request } from './request.ts'

/**
 * Shared by the Excel and PDF report exports. The intersection makes `filePath` a required string,
 * so a handler that yields no path does not type-check. Printing the report leaves this type out
 * and adds `cancelled` to the same base result, since its caller needs to know whether the print
 * went ahead rather than where a file lies.
 */
type ExportedOutput = TemporaryOutputResult & { filePath: string }

/**
 * `saveTemporaryPayrollLedger` is the one entry with two signatures: a page passes `salary`, and
 * the handler gets `{ salary }`. Its third argument does that wrapping and must stay, because
 * `toArguments` is optional and the code would still compile without it. Elsewhere the page's
 * shape is the handler's shape, so mind the difference between `{ outputId }` for deleting or
 * closing and a bare number for the bundle. Deleting takes one id but answers with a list of
 * deleted ids, so a page should drop each id listed. `targetPeriod` may be left out of the import
 * preview but not of the commit.
 */
export const tempPayrollRequests = {
  previewTemporaryPayrollImport: request<
    (sourcePath: string, targetPeriod?: string) => TemporaryImportPreview
  >('temporary-payroll:preview-import', {
    module: 'payroll',
    permission: 'payroll.view',
    sensitiveLevel: 'sensitive',
  }),
  commitTemporaryPayrollImport: request<
    (
      sourcePath: string,
      targetPeriod: string,
      confirmation: TemporaryImportConfirmation,
    ) => TemporaryImportResult
  >('temporary-payroll:commit-import', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  /** The declaration is given by its path, or by its name in the import folder. */
  reconcileTemporaryPayroll: request<
    (period: string, declaration: string) => TemporaryPayrollReconciliationReport
  >('temporary-payroll:reconcile', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  deleteTemporaryPayrollRecords: request<(removal: TemporaryPayrollRemovalRequest) => void>(
    'temporary-payroll:delete-records',
    {
      module: 'payroll',
      permission: 'payroll.edit',
      audit: true,
      sensitiveLevel: 'restricted',
    },
  ),
  deleteTemporaryPayrollOutputs: request<
    (request: { outputId: number }) => { deletedOutputIds: number[] }
  >('temporary-payroll:delete-outputs', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'restricted',
  }),
  getTemporaryPayrollOutputBundle: request<(outputId: number) => SchoolHireOutputBundle>(
    'temporary-payroll:output-bundle',
    {
      isOutsideOperations: true,
      module: 'payroll',
      permission: 'payroll.view',
      sensitiveLevel: 'restricted',
    },
  ),
  exportCombinedPayrollReport: request<(request: CombinedVoucherRequest) => { filePath: string }>(
    'temporary-payroll:export-combined',
    {
      module: 'payroll',
      permission: 'payroll.export',
      audit: true,
      sensitiveLevel: 'restricted',
    },
  ),
  previewTemporaryPayrollTax: request<
    (request: TemporaryPayrollOutputRequest) => TemporaryTaxReview
  >('temporary-payroll:preview-tax', {
    module: 'payroll',
    permission: 'payroll.view',
    sensitiveLevel: 'restricted',
  }),
  closeTemporaryPayrollMonth: request<(request: { outputId: number }) => SchoolHireCloseResult>(
    'temporary-payroll:close-month',
    {
      module: 'payroll',
      permission: 'payroll.edit',
      audit: true,
      sensitiveLevel: 'restricted',
    },
  ),
  generateTemporaryPayrollAccounting: request<
    (confirmation: TemporaryTaxConfirmation) => SchoolHireAccountingPackage
  >('temporary-payroll:generate-accounting', {
    module: 'payroll',
    permission: 'payroll.export',
    audit: true,
    sensitiveLevel: 'restricted',
  }),
  setTemporaryPayrollVoucherPush: request<
    (update: SchoolHireVoucherPushUpdate) => SchoolHireVoucherPushTicket
  >('temporary-payroll:set-voucher-push', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'restricted',
  }),
  listTemporaryPayrollOutputs: request<() => TemporaryPayrollOutputListItem[]>(
    'temporary-payroll:list-outputs',
    {
      module: 'payroll',
      permission: 'payroll.view',
      sensitiveLevel: 'sensitive',
    },
  ),
  listTemporaryPayrollLedgerPeriods: request<() => TemporaryPayrollPeriodSummary[]>(
    'temporary-payroll:list-ledger-periods',
    { module: 'payroll', permission: 'payroll.view', sensitiveLevel: 'sensitive' },
  ),
  getTemporaryPayrollLedger: request<
    (query?: TemporaryPayrollLedgerQuery) => TemporaryPayrollLedgerView
  >('temporary-payroll:get-ledger', {
    module: 'payroll',
    permission: 'payroll.view',
    sensitiveLevel: 'sensitive',
  }),
  saveTemporaryPayrollLedger: request<
    (salary: TemporaryPayrollSaveRequest) => TemporaryPayrollLedgerView,
    (content: { salary: TemporaryPayrollSaveRequest }) => TemporaryPayrollLedgerView
  >(
    'temporary-payroll:save-ledger',
    { module: 'payroll', permission: 'payroll.edit', audit: true, sensitiveLevel: 'restricted' },
    (salary) => [{ salary }],
  ),
  getTemporaryPayrollReportHtml: request<
    (request: TemporaryPayrollOutputRequest) => TemporaryReportPreview
  >('temporary-payroll:get-report-html', {
    isOutsideOperations: true,
    module: 'payroll',
    permission: 'payroll.view',
    sensitiveLevel: 'sensitive',
  }),
  exportTemporaryPayrollReportExcel: request<
    (request: TemporaryPayrollOutputRequest) => ExportedOutput
  >('temporary-payroll:export-report-excel', {
    module: 'payroll',
    permission: 'payroll.export',
    audit: true,
    sensitiveLevel: 'restricted',
  }),
  exportTemporaryPayrollReportPdf: request<
    (request: TemporaryPayrollOutputRequest) => ExportedOutput
  >('temporary-payroll:export-report-pdf', {
    module: 'payroll',
    permission: 'payroll.export',
    audit: true,
    sensitiveLevel: 'restricted',
  }),
  printTemporaryPayrollReport: request<
    (request: TemporaryPayrollOutputRequest) => TemporaryOutputResult & { cancelled: boolean }
  >('temporary-payroll:print-report', {
    module: 'payroll',
    permission: 'payroll.export',
    audit: true,
    sensitiveLevel: 'restricted',
  }),
}
