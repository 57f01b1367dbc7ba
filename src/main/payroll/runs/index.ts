export {
  collectFinalDeductionResults,
  rescheduleFinalDeductionsForRun,
} from './final-deductions.ts'
export { fingerprintReportSheets, fingerprintSalaryScopeSheets } from './fingerprints.ts'
export { registerPayrollRunsIpc } from './ipc.ts'
export { listMonthlyPayrollRunListItems, listMonthlyPayrollRuns } from './list.ts'
export { hasPushedRunsWithoutFileResults, listPeriodPushFileResults } from './push-results.ts'
export { mapMonthlyPayrollRunRow } from './run-row.ts'
export { loadSalaryImportTemplateRow, salaryImportHeaders } from './salary-import-template.ts'
export {
  findMonthlyPayrollSourceSalaryOriginalPath,
  findSameMonthlyPayrollRun,
  getMonthlyPayrollRunById,
  isMonthlyPayrollMonthArchived,
  recordRunSalaryTablesFingerprint,
  updateRunOutputPaths,
} from './store.ts'
