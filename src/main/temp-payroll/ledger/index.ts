export { createTemporaryPayrollTables } from './schema.ts'
