/*
 * Declares the requests for worksheets, personnel and payroll syncs, retirements, the recycle bin
 * and the full wipe. Each entry ties one channel name to a function type, which fixes its
 * arguments and its answer, and to the policy the request carries: module, permission, sensitivity
 * and, for some, an action name and an audit mark. Nothing is computed here and no state is kept;
 * `request` turns each description into the exported entry. Several operations come in two steps,
 * where a preview or a run answers what would change and a second request carries the confirmed
 * items or the same id back to apply it.
 */
import type { ImportWatcherStatus } from '../import-folder/import-watcher.ts'
import type { PersonnelExpensePlanPrefill } from '../import-folder/personnel-funding.ts'
import type {
  AuditDirection,
  ConsistencyAuditApplyResult,
  ConsistencyAuditIssue,
  ConsistencyAuditResult,
} from '../personnel/audit.ts'
import type {
  HrSyncConfirmedChange,
  HrSyncPreview,
  HrSyncResult,
  TownshipSyncPreview,
} from '../personnel/hr-sync.ts'
import type { TownshipIdCardFill } from '../personnel/township-id-cards.ts'
import type {
  PortalSalaryExportFile,
  SalaryInitializationResult,
} from '../portal/salary-initialization.ts'
import type { WipeAllResult } from '../wipe/wipe.ts'

import type { RecycleBinBatch, RecycleRestoreResult } from '../worksheets/recycle-bin.ts'
import type {
  RetirementRevertPreview,
  RetirementRevertResult,
  RetirementTransferPreview,
  RetirementTransferResult,
} from '../worksheets/retirement.ts'
import type {
  LookupFailurePage,
  LookupFailureQuery,
  WorkflowRunResult,
  WorkflowSummary,
} from '../worksheets/workflows.ts'
import type {
  AppSummary,
  PersonnelChildRecordGroup,
  WorksheetExportResult,
  WorksheetField,
  WorksheetRecordPage,
  WorksheetRecordQuery,
  WorksheetRecordValues,
  WorksheetWriteResult,
} from '../worksheets/worksheets.ts'
import { request } from './request.ts'

/**
 * The permission follows the reach of a request: `core.read` or `payroll.view` for the unaudited
 * lists and the consistency run, `payroll.edit` for ordinary changes and their previews, and
 * `payroll.export`, `payroll.manage` and `system.admin` for the export, the recycle bin restore
 * and the wipe, the three marked `restricted`. Requests with `audit` include previews that only
 * answer data, so a new preview beside them should carry it too. A retirement starts from a
 * worksheet `recordId` but is reverted by a `batchId`; both are plain numbers, so the compiler
 * won't catch a mix-up. `listLookupFailures` alone passes a third argument, which turns an omitted
 * query into `{}`.
 */
export const worksheetsRequests = {
  listWorkflows: request<() => WorkflowSummary[]>('app:list-workflows', {
    module: 'core',
    permission: 'core.read',
    sensitiveLevel: 'internal',
  }),
  runWorkflow: request<(key: string, input?: unknown) => WorkflowRunResult>('app:run-workflow', {
    module: 'payroll',
    action: 'workflow.run',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'internal',
  }),
  runConsistencyAudit: request<() => ConsistencyAuditResult>('consistency-audit:run', {
    module: 'core',
    permission: 'core.read',
    sensitiveLevel: 'internal',
  }),
  applyConsistencyAudit: request<
    (direction: AuditDirection, issues: ConsistencyAuditIssue[]) => ConsistencyAuditApplyResult
  >('consistency-audit:apply', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  getImportWatcherStatus: request<(isFresh?: boolean) => ImportWatcherStatus>(
    'import-watcher:get-status',
    {
      module: 'payroll',
      permission: 'payroll.edit',
      audit: true,
      sensitiveLevel: 'sensitive',
    },
  ),
  openImportWatcherFolder: request<() => ImportWatcherStatus>('import-watcher:open-folder', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  clearImportWatcherLogs: request<() => ImportWatcherStatus>('import-watcher:clear-logs', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  getPersonnelExpensePlanPrefill: request<
    (options?: { archive?: boolean }) => PersonnelExpensePlanPrefill
  >('personnel-expense-plan:prefill', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  initializeIntegratedSalaryData: request<
    (files: PortalSalaryExportFile[]) => SalaryInitializationResult
  >('integrated-salary:initialize', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  listWorksheetRecords: request<
    (worksheetId: string, query?: WorksheetRecordQuery) => WorksheetRecordPage
  >('worksheet:list-records', {
    module: 'payroll',
    action: 'worksheet.list-records',
    permission: 'payroll.view',
    sensitiveLevel: 'sensitive',
  }),
  createWorksheetRecord: request<
    (worksheetId: string, values: WorksheetRecordValues) => WorksheetWriteResult
  >('worksheet:create-record', {
    module: 'payroll',
    action: 'worksheet.create-record',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  updateWorksheetRecord: request<
    (
      worksheetId: string,
      recordId: number,
      values: WorksheetRecordValues,
      /** What a form found in the fields of `values`. */
      opened?: WorksheetRecordValues,
    ) => WorksheetWriteResult
  >('worksheet:update-record', {
    module: 'payroll',
    action: 'worksheet.update-record',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  deleteWorksheetRecord: request<(worksheetId: string, recordId: number) => WorksheetWriteResult>(
    'worksheet:delete-record',
    {
      module: 'payroll',
      action: 'worksheet.delete-record',
      permission: 'payroll.edit',
      audit: true,
      sensitiveLevel: 'sensitive',
    },
  ),
  deleteWorksheetRecords: request<
    (worksheetId: string, recordIds: number[]) => WorksheetWriteResult
  >('worksheet:delete-records', {
    module: 'payroll',
    action: 'worksheet.delete-records',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  previewActiveRetirementTransfer: request<(recordId: number) => RetirementTransferPreview>(
    'worksheet:preview-active-retirement-transfer',
    { module: 'payroll', permission: 'payroll.edit', audit: true, sensitiveLevel: 'sensitive' },
  ),
  retireActiveEmployee: request<(recordId: number) => RetirementTransferResult>(
    'worksheet:retire-active-employee',
    {
      module: 'payroll',
      permission: 'payroll.edit',
      audit: true,
      sensitiveLevel: 'sensitive',
    },
  ),
  clearWorksheet: request<(worksheetId: string) => WorksheetWriteResult>('worksheet:clear', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  listPersonnelChildRecords: request<(idCard: string) => PersonnelChildRecordGroup[]>(
    'worksheet:personnel-child-records',
    {
      module: 'core',
      permission: 'core.read',
      sensitiveLevel: 'internal',
    },
  ),
  exportWorksheet: request<(worksheetId: string, view?: string) => WorksheetExportResult>(
    'worksheet:export',
    {
      module: 'payroll',
      action: 'worksheet.export',
      permission: 'payroll.export',
      audit: true,
      sensitiveLevel: 'restricted',
    },
  ),
  saveWorksheetFields: request<(worksheetId: string, fields: WorksheetField[]) => AppSummary>(
    'worksheet:save-fields',
    {
      module: 'payroll',
      permission: 'payroll.edit',
      audit: true,
      sensitiveLevel: 'sensitive',
    },
  ),
  wipeAllData: request<() => WipeAllResult>('system:wipe-all', {
    module: 'payroll',
    action: 'system.wipe-all',
    permission: 'system.admin',
    audit: true,
    sensitiveLevel: 'restricted',
  }),
  listRecycleBinBatches: request<(limit?: number) => RecycleBinBatch[]>(
    'recycle-bin:list-batches',
    {
      module: 'core',
      permission: 'core.read',
      sensitiveLevel: 'internal',
    },
  ),
  restoreRecycleBinBatch: request<(batchId: number) => RecycleRestoreResult>(
    'recycle-bin:restore-batch',
    {
      module: 'payroll',
      action: 'recycle-bin.restore-batch',
      permission: 'payroll.manage',
      audit: true,
      sensitiveLevel: 'restricted',
    },
  ),
  previewActiveRetirementRevert: request<(batchId: number) => RetirementRevertPreview>(
    'recycle-bin:preview-retirement-revert',
    {
      module: 'payroll',
      permission: 'payroll.edit',
      audit: true,
      sensitiveLevel: 'sensitive',
    },
  ),
  revertActiveRetirement: request<(batchId: number) => RetirementRevertResult>(
    'recycle-bin:revert-retirement',
    {
      module: 'payroll',
      permission: 'payroll.edit',
      audit: true,
      sensitiveLevel: 'sensitive',
    },
  ),
  previewHrMasterSyncFromIntegrated: request<() => HrSyncPreview>(
    'hr-master-sync:preview-integrated',
    {
      module: 'payroll',
      permission: 'payroll.edit',
      audit: true,
      sensitiveLevel: 'sensitive',
    },
  ),
  applyHrMasterSyncFromIntegrated: request<(confirmed: HrSyncConfirmedChange[]) => HrSyncResult>(
    'hr-master-sync:apply-integrated',
    {
      module: 'payroll',
      permission: 'payroll.edit',
      audit: true,
      sensitiveLevel: 'sensitive',
    },
  ),
  previewTeacherDetailMasterSync: request<() => HrSyncPreview>(
    'teacher-detail-sync:preview-master',
    {
      module: 'payroll',
      permission: 'payroll.edit',
      audit: true,
      sensitiveLevel: 'sensitive',
    },
  ),
  applyTeacherDetailMasterSync: request<(confirmed: HrSyncConfirmedChange[]) => HrSyncResult>(
    'teacher-detail-sync:apply-master',
    {
      module: 'payroll',
      permission: 'payroll.edit',
      audit: true,
      sensitiveLevel: 'sensitive',
    },
  ),
  fillTownshipIdCardsByHrName: request<() => TownshipIdCardFill>('township-sync:fill-id-cards', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  previewTownshipMasterSync: request<() => TownshipSyncPreview>('township-sync:preview-master', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  applyTownshipMasterSync: request<
    (confirmed: HrSyncConfirmedChange[]) => Omit<HrSyncResult, 'insertedRows'>
  >('township-sync:apply-master', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  listLookupFailures: request<(query?: LookupFailureQuery) => LookupFailurePage>(
    'archive:list-lookup-failures',
    { module: 'core', permission: 'core.read', sensitiveLevel: 'internal' },
    (query = {}) => [query],
  ),
}
