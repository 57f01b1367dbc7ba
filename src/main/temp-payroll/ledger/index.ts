export { findOverlapsWithActiveStaff, loadActiveStaffIdentitiesForMonth } from './active-staff.ts'
export {
  archiveTemporaryPayrollVersion,
  carryTemporaryPayrollToNextMonth,
  reverseTemporaryMonthClose,
} from './carry-forward.ts'
export {
  assertTemporaryMonthCloseCanReverse,
  currentTemporaryMonthCloseHistoryRecords,
  fingerprintTemporaryPayrollPeriod,
  readHistoryConfigs,
} from './close-receipts.ts'
export { registerTemporaryLedgerIpc } from './ipc.ts'
export { loadTemporaryPayrollRecords } from './records.ts'
export { saveTemporaryPayrollVersion } from './save.ts'
export { createTemporaryPayrollTables } from './schema.ts'
export { parseStoredJsonObject } from './stored-json.ts'
export {
  assertTemporaryPayrollEditable,
  assertTemporaryPayrollMonthEditable,
  findEditableTemporaryPayrollPeriod,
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
