export { findOverlapsWithActiveStaff } from './active-staff.ts'
export {
  archiveTemporaryPayrollVersion,
  carryTemporaryPayrollToNextMonth,
  reverseTemporaryMonthClose,
} from './carry-forward.ts'
export {
  assertTemporaryMonthCloseCanReverse,
  currentTemporaryMonthCloseHistoryRecords,
  readHistoryConfigs,
} from './close-receipts.ts'
export { registerTemporaryLedgerIpc } from './ipc.ts'
export { loadTemporaryPayrollRecords } from './records.ts'
export {
  findChangedSchoolHiredLines,
  outdateRunsWithChangedLines,
  readSchoolHiredLines,
  type SchoolHiredLines,
} from './regular-runs.ts'
export { saveTemporaryPayrollVersion } from './save.ts'
export { createTemporaryPayrollTables } from './schema.ts'
export { parseStoredJsonObject } from './stored-json.ts'
export {
  assertTemporaryPayrollMonthEditable,
  findTemporaryPayrollPeriod,
  getTemporaryPayrollVersion,
  guessCurrentTemporaryPayrollPeriod,
  listTemporaryPayrollPeriodVersions,
  parseYearMonthKey,
  readTemporaryPayrollUnitContext,
  setTemporaryVersionStatus,
  type TemporaryPayrollPeriodRow,
} from './versions.ts'
export { getTemporaryPayrollLedgerView } from './view.ts'
