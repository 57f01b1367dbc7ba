/**
 * What the list of batches and one batch's report cost after ten years of invoices, beside selecting
 * and parsing all ledgers bare: `node scripts/benchmarks/batches.ts`.
 */
import assert from 'node:assert/strict'
import { type Connection, transact } from '../../src/main/app/database/index.ts'
import { writeJsonSetting } from '../../src/main/app/settings/index.ts'
import { listBatches } from '../../src/main/reimbursement/batches/lists.ts'
import { loadBatchReportWithNotes } from '../../src/main/reimbursement/batches/stored-report.ts'
import { prepareReimbursementTables, repos } from '../../src/main/reimbursement/index.ts'
import { openBusiness } from '../../tests/support/business.ts'
import { sampleInvoice } from '../../tests/support/invoices.ts'
import { SCHOOL_UNIT } from '../../tests/support/school.ts'
import { ratioOf, report } from '../measure.ts'

const YEARS = 10
const INVOICES_A_YEAR = 2000
const INVOICES_A_BATCH = 20
const ROUNDS = 15

await using business = await openBusiness()
const { db } = business
await prepareReimbursementTables()
await transact(storeInvoices)

const batches = listBatches(db)
assert.equal(batches.length, (YEARS * INVOICES_A_YEAR) / INVOICES_A_BATCH)
const readReport = (batchNo: string) => transact((db) => loadBatchReportWithNotes(db, batchNo))
// The first read stores the report, as a confirmation would have.
for (const { batch_no } of batches.slice(0, 3))
  assert.equal((await readReport(batch_no)).count, INVOICES_A_BATCH)

report(
  'listing the batches / parsing all ledgers',
  await ratioOf(() => listBatches(db), parseAll, ROUNDS),
  2,
)
report(
  "one batch's report / parsing all ledgers",
  await ratioOf(() => readReport(batches[0].batch_no), parseAll, ROUNDS),
  2,
)

function parseAll() {
  return db
    .all<{ entries: string }>('SELECT id, reimbursement_entries AS entries FROM invoice')
    .map(({ entries }) => JSON.parse(entries))
}

function storeInvoices(db: Connection) {
  writeJsonSetting(db, 'unit', SCHOOL_UNIT)
  for (let number = 0; number < YEARS * INVOICES_A_YEAR; number++) {
    const date = `${2015 + Math.floor(number / INVOICES_A_YEAR)}-03-14`
    const sequence = Math.floor((number % INVOICES_A_YEAR) / INVOICES_A_BATCH) + 1
    const batchNo = date.replaceAll('-', '') + String(sequence).padStart(3, '0')
    const reimbursed = { status: '已报销', reimbursement_date: date, batch_no: batchNo }
    repos.invoice.insert(
      db,
      sampleInvoice(number, { ...reimbursed, payee_name: `收款人${number}` }),
    )
    db.run('INSERT INTO reimbursement_batch (batch_no) VALUES (?) ON CONFLICT DO NOTHING', [
      batchNo,
    ])
  }
}
