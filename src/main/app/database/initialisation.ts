import type { Connection } from './connection.ts'
import { runInTransaction } from './transaction.ts'

export type SchemaStep = (db: Connection) => void

let steps: readonly SchemaStep[] = []

/** Set once, before the database is first opened. */
export function useSchemaSteps(schemaSteps: readonly SchemaStep[]) {
  steps = schemaSteps
}

/** All of it or nothing: a start that is cut short leaves the database as it was. */
export function initialiseDatabase(connection: Connection) {
  connection.exec(`
    PRAGMA busy_timeout = 5000;
    PRAGMA journal_mode = WAL;
    PRAGMA synchronous = NORMAL;
    PRAGMA cache_size = -8000;
    PRAGMA foreign_keys = ON;
    PRAGMA temp_store = MEMORY`)
  runInTransaction(connection, (db) => {
    for (const step of steps) step(db)
  })
}
