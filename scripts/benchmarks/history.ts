/** What a page of ten years of history costs beside one bare scan of names and identity numbers. */

import assert from 'node:assert/strict'
import { transact } from '../../src/main/app/database/index.ts'
import { queryHistorySalaryRecordPage } from '../../src/main/payroll/history/query.ts'
import type { HistorySalaryQuery } from '../../src/shared/payroll/history/history.ts'
import { openBusiness } from '../../tests/support/business.ts'
import { storeSealedMonths } from '../../tests/support/history.ts'
import { inventSchool } from '../../tests/support/school.ts'
import { TEN_YEARS } from '../../tests/support/ten-years.ts'
import { ratioOf, report } from '../measure.ts'

/** As many rows a month as 400 people have who are paid in two batches. */
const ROWS_A_MONTH = 834

await using business = await openBusiness()
const { db } = business
await transact(() => storeSealedMonths(db, ROWS_A_MONTH, TEN_YEARS))
assert.ok(queryHistorySalaryRecordPage(db, {}).total >= 100_000)

const [{ name }] = inventSchool().people
const scan = () =>
  db.get('SELECT COUNT(*) FROM history_salary_records WHERE name LIKE ? OR id_card LIKE ?', [
    `%${name}%`,
    `%${name}%`,
  ])
const cases: [what: string, query: HistorySalaryQuery, limit: number][] = [
  ['keyword search over all months', { keyword: name }, 3],
  ['first page of all months', {}, 0.5],
  ['first page of one month', TEN_YEARS[60], 0.5],
]
for (const [what, query, limit] of cases)
  report(
    `${what} / bare scan`,
    await ratioOf(() => queryHistorySalaryRecordPage(db, query), scan),
    limit,
  )
