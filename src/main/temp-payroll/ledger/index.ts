export { createTemporaryPayrollTables } from './schema.ts'
export { loadTemporaryPayrollRecords } from './records.ts'
export { findTemporaryPayrollPeriod, readTemporaryPayrollUnitContext } from './versions.ts'
