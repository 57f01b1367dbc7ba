export { ensureHistorySalaryTables } from './schema.ts'
