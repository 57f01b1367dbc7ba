export {
  aggregateActiveSalary,
  buildActiveBackpayRows,
  buildRetiredBackpayRows,
  listRetiredHousingRows,
  sumActiveInsurance,
  sumActiveTransportAllowanceBatch002,
  sumActualPayByBatch,
  sumRetiredHousingTotals,
  sumSalaryTableTotals,
} from './aggregates.ts'
export { buildActiveIdCardResolver, saveConfirmedIdentityAliases } from './aliases.ts'
export { loadHistoryRetiredHousing } from './archive.ts'
export { loadInsuranceBasisForMonth } from './basis.ts'
export { prepareActiveSalaryChangeFiles, prepareRetiredHousingChangeFiles } from './change-files.ts'
export {
  confirmSalaryDifferences,
  SalaryDifferencePreviewError,
  type WriteBackConfirmContext,
} from './confirm.ts'
export { readSocialDeclarationWorkbook } from './declaration-file.ts'
export { readSalaryImportScope } from './import-scope.ts'
export { compareSalaryRowsWithTable, planWorkbookWriteBack } from './plans.ts'
export { listPreviousMonthPushReminders } from './push-reminders.ts'
export {
  type ActualPayTotal,
  recomputeOtherSalaryTotals,
  recomputeSalaryTablesAfterBackpayReset,
  salaryTableActualPayTotal,
} from './recompute.ts'
export { reloadCurrentTaxSource, splitSocialAndTaxForPeriod } from './split.ts'
export {
  type PayrollWriteBackState,
  snapshotPayrollWriteBackState,
  sourceFilesFingerprint,
} from './state.ts'
export { loadSalaryTable, loadSalaryTablePeople, loadSalaryTableRowsCache } from './tables.ts'
