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
import { type LaterRequest, request } from './request.ts'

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
  reconcileTemporaryPayroll: request<LaterRequest>('temporary-payroll:reconcile', {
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
  deleteTemporaryPayrollOutputs: request<LaterRequest>('temporary-payroll:delete-outputs', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'restricted',
  }),
  getTemporaryPayrollOutputBundle: request<LaterRequest>('temporary-payroll:output-bundle', {
    module: 'payroll',
    permission: 'payroll.view',
    sensitiveLevel: 'restricted',
  }),
  exportCombinedPayrollReport: request<
    (request: {
      regularRunId?: number
      schoolHireOutputId?: number
      document: '凭证' | '报销凭证'
    }) => { filePath: string }
  >('temporary-payroll:export-combined', {
    module: 'payroll',
    permission: 'payroll.export',
    audit: true,
    sensitiveLevel: 'restricted',
  }),
  previewTemporaryPayrollTax: request<LaterRequest>('temporary-payroll:preview-tax', {
    module: 'payroll',
    permission: 'payroll.view',
    sensitiveLevel: 'restricted',
  }),
  closeTemporaryPayrollMonth: request<LaterRequest>('temporary-payroll:close-month', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'restricted',
  }),
  generateTemporaryPayrollAccounting: request<LaterRequest>(
    'temporary-payroll:generate-accounting',
    { module: 'payroll', permission: 'payroll.export', audit: true, sensitiveLevel: 'restricted' },
  ),
  setTemporaryPayrollVoucherPush: request<LaterRequest>('temporary-payroll:set-voucher-push', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'restricted',
  }),
  listTemporaryPayrollOutputs: request<LaterRequest>('temporary-payroll:list-outputs', {
    module: 'payroll',
    permission: 'payroll.view',
    sensitiveLevel: 'sensitive',
  }),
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
  getTemporaryPayrollReportHtml: request<LaterRequest>('temporary-payroll:get-report-html', {
    module: 'payroll',
    permission: 'payroll.view',
    sensitiveLevel: 'sensitive',
  }),
  exportTemporaryPayrollReportExcel: request<LaterRequest>(
    'temporary-payroll:export-report-excel',
    { module: 'payroll', permission: 'payroll.export', audit: true, sensitiveLevel: 'restricted' },
  ),
  exportTemporaryPayrollReportPdf: request<LaterRequest>('temporary-payroll:export-report-pdf', {
    module: 'payroll',
    permission: 'payroll.export',
    audit: true,
    sensitiveLevel: 'restricted',
  }),
  printTemporaryPayrollReport: request<LaterRequest>('temporary-payroll:print-report', {
    module: 'payroll',
    permission: 'payroll.export',
    audit: true,
    sensitiveLevel: 'restricted',
  }),
}
