import { ensureHistorySalaryTables } from '../../payroll/sources/schema.ts'
import { prepareUnifiedSyncSchema } from '../../sync/index.ts'
import { createTemporaryPayrollTables } from '../../temp-payroll/schema.ts'
import {
  addMissingWorksheetColumns,
  createWorksheetTables,
  seedLookupWorksheets,
} from '../../worksheets/definitions/index.ts'
import {
  createIdentityAndStatusIndexes,
  createIdentityUniqueIndexes,
  refreshPersonnelStatusesIn,
} from '../../worksheets/identity/index.ts'
import type { Connection } from './connection.ts'
import { bootstrapCoreSchema } from './core-schema.ts'
import { runInTransaction } from './transaction.ts'

/**
 * What happens at every start, in this order: later steps read what earlier ones create. A step
 * uses the connection it is given, for `getDatabase` answers only once all of them are done.
 */
const STEPS: ((db: Connection) => void)[] = [
  createWorksheetTables,
  bootstrapCoreSchema,
  ensureHistorySalaryTables,
  createTemporaryPayrollTables,
  addMissingWorksheetColumns,
  seedLookupWorksheets,
  refreshPersonnelStatusesIn,
  createIdentityAndStatusIndexes,
  createIdentityUniqueIndexes,
  prepareUnifiedSyncSchema,
]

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
    for (const step of STEPS) step(db)
  })
}
