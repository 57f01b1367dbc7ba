export { loadTemporaryPayrollRecords } from './records.ts'
export { createTemporaryPayrollTables } from './schema.ts'
export { findTemporaryPayrollPeriod, readTemporaryPayrollUnitContext } from './versions.ts'
