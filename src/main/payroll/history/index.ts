export { registerHistoryIpc } from './ipc.ts'
export {
  type AutomaticHistoryResult,
  hasAutomaticMonthCloseReceipt,
  removeAutomaticMonthCloseHistory,
  saveAutomaticMonthCloseHistory,
} from './month-close.ts'
export {
  currentHistoryUnitKey,
  findHistoryPeriod,
  isSealedSnapshot,
  listHistoryPeriodRows,
  listHistorySalaryPeriodsForUnit,
  refreshHistorySalaryPeriodSummary,
} from './periods.ts'
export {
  listHistorySalaryRecordsForPeriod,
  readHistoryPeriodRecords,
} from './records.ts'
export { savePeriod } from './save.ts'
export { ensureHistorySalaryTables, recountOldPeriods } from './schema.ts'
export { collectLocalSalarySnapshot } from './snapshot.ts'
