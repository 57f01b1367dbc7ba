/**
 * What the list of batches and one batch's report cost after ten years of invoices, beside selecting
 * and parsing all ledgers bare: `node scripts/benchmarks/batches.ts`.
 */
import assert from 'node:assert/strict'
import { transact } from '../../src/main/app/database/index.ts'
import { writeJsonSetting } from '../../src/main/app/settings/index.ts'
import { listBatches } from '../../src/main/reimbursement/batches/lists.ts'
import { loadBatchReportWithNotes } from '../../src/main/reimbursement/batches/stored-report.ts'
import { prepareReimbursementTables } from '../../src/main/reimbursement/index.ts'
import { prepareUnifiedSyncSchema } from '../../src/main/sync/index.ts'
import { openBusiness } from '../../tests/support/business.ts'
import { SCHOOL_UNIT } from '../../tests/support/school.ts'
import {
  INVOICE_COUNT,
  INVOICES_A_BATCH,
  storeTenYearsOfInvoices,
} from '../../tests/support/ten-years.ts'
import { ratioOf, report } from '../measure.ts'

/**
 * Both ratios below use this number of rounds.
 */
const ROUNDS = 15

await using business = await openBusiness()
const { db } = business
// The tables come before the data: the invoices are stored last, when the schema and the unit's
// setting are in place.
await prepareReimbursementTables()
await transact(prepareUnifiedSyncSchema)
await transact((db) => writeJsonSetting(db, 'unit', SCHOOL_UNIT))
await transact(storeTenYearsOfInvoices)

const batches = listBatches(db)
// A list that lacked batches would be quick for the wrong reason, so its length is checked before
// anything is timed.
assert.equal(batches.length, INVOICE_COUNT / INVOICES_A_BATCH)
const readReport = (batchNo: string) => transact((db) => loadBatchReportWithNotes(db, batchNo))
// The first read stores the report, as a confirmation would have.
for (const { batch_no } of batches.slice(0, 3))
  assert.equal((await readReport(batch_no)).count, INVOICES_A_BATCH)

report(
  'listing the batches / parsing all ledgers',
  await ratioOf(() => listBatches(db), parseAll, ROUNDS),
  2,
)
// This batch is one of the three read above, so its report is already stored. With an unread batch
// the first round would also pay for storing it.
report(
  "one batch's report / parsing all ledgers",
  await ratioOf(() => readReport(batches[0].batch_no), parseAll, ROUNDS),
  2,
)

/**
 * The common yardstick of both ratios: one select over all invoices and one JSON.parse for each,
 * with nothing done to the results.
 */
function parseAll() {
  return db
    .all<{ entries: string }>('SELECT id, reimbursement_entries AS entries FROM invoice')
    .map(({ entries }) => JSON.parse(entries))
}
