export {
  isMonthlyPayrollMonthArchived,
  isPayrollMonthOver,
  listClosedMonths,
  mayAwaitMonthDecision,
  readRunsClosedElsewhere,
} from './closed-months.ts'
export {
  collectFinalDeductionResults,
  outdateRunsAndBackpayFiles,
  rescheduleFinalDeductionsForRun,
} from './final-deductions.ts'
export { fingerprintReportSheets } from './fingerprints.ts'
export {
  clearOutdatedRunPaths,
  deleteRunGeneratedFiles,
  NO_OUTPUT_PATHS,
} from './generated-files.ts'
export { registerPayrollRunsIpc } from './ipc.ts'
export { findMonthLeftOpen } from './left-open.ts'
export { listMonthlyPayrollRunListItems } from './list.ts'
export { persistMonthlyPayrollRun } from './persist.ts'
export {
  hasPushedRunsWithoutFileResults,
  listPeriodPushFileResults,
  listReviewedPushFileResults,
  noteBackpayByHand,
  wasBackpayCutOff,
} from './push-results.ts'
export { adviseAfterRestore, remarkOnReviewedPay } from './reviewed-pay.ts'
export { salaryImportHeaders } from './salary-import-headers.ts'
export {
  findMonthlyPayrollSourceSalaryOriginalPath,
  findSameMonthlyPayrollRun,
  getMonthlyPayrollRunById,
  listRunsOfMonth,
  logRunSnapshots,
  recordRunSalaryTablesFingerprint,
  recordRunSources,
  updateRunOutputPaths,
  updateRunReportSnapshot,
} from './store.ts'
export { listMonthUploads } from './uploads.ts'
