export type { Connection, Row, SqlValue } from './connection.ts'
export { bootstrapCoreSchema } from './core-schema.ts'
export { quoteIdentifier } from './identifiers.ts'
export { type SchemaStep, useSchemaSteps } from './initialisation.ts'
export {
  closeDatabase,
  getDatabase,
  getDatabasePath,
  getDatabaseSync,
  transact,
} from './open.ts'
export { countRows, insertRow, readAllRows, updateRow } from './rows.ts'
export { run } from './statements.ts'
export {
  addColumnIfMissing,
  addMissingColumns,
  columnNamesOf,
  tableNamesOf,
  tryAddColumn,
} from './structure.ts'
export { runInTransaction } from './transaction.ts'
