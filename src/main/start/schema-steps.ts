import { bootstrapCoreSchema, type SchemaStep } from '../app/database/index.ts'
import { isFirstSyncBaselineIncomplete } from '../app/requests/index.ts'
import { ensureHistorySalaryTables, recountOldPeriods } from '../payroll/history/index.ts'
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
  onCompleteData(recountOldPeriods),
  createTemporaryPayrollTables,
  addMissingWorksheetColumns,
  onCompleteData(seedLookupWorksheets),
  onCompleteData(refreshPersonnelStatusesIn),
  createIdentityAndStatusIndexes,
  createIdentityUniqueIndexes,
  prepareUnifiedSyncSchema,
]

/** For a step that writes business rows: half-way through a first sync it would misread the gaps. */
function onCompleteData(step: SchemaStep): SchemaStep {
  return (db) => {
    if (!isFirstSyncBaselineIncomplete(db)) step(db)
  }
}
