export { confirmSalaryDifferences, SalaryDifferencePreviewError } from './confirm.ts'
export { readSalaryImportScope } from './import-scope.ts'
export { compareSalaryRowsWithTable, planWorkbookWriteBack } from './plans.ts'
export {
  type ActualPayTotal,
  recomputeOtherSalaryTotals,
  recomputeSalaryTablesAfterBackpayReset,
  salaryTableActualPayTotal,
} from './recompute.ts'
export {
  type PayrollWriteBackState,
  snapshotPayrollWriteBackState,
  sourceFilesFingerprint,
} from './state.ts'
