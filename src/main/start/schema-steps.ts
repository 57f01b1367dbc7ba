import { bootstrapCoreSchema, type SchemaStep } from '../app/database/index.ts'
import { ensureHistorySalaryTables } from '../payroll/history/index.ts'
import { prepareUnifiedSyncSchema } from '../sync/index.ts'
import { createTemporaryPayrollTables } from '../temp-payroll/ledger/index.ts'
import {
  addMissingWorksheetColumns,
  createWorksheetTables,
  seedLookupWorksheets,
} from '../worksheets/definitions/index.ts'
import {
  createIdentityAndStatusIndexes,
  createIdentityUniqueIndexes,
  refreshPersonnelStatusesIn,
} from '../worksheets/identity/index.ts'

/**
 * What happens at every start, in this order: later steps read what earlier ones create. A step
 * uses the connection it is given, for `getDatabase` answers only once all of them are done.
 */
export const SCHEMA_STEPS: readonly SchemaStep[] = [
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
