/** Listing ten closed years of runs, against one bare statement that selects as much. */
import { randomUUID } from 'node:crypto'
import { insertRow, transact } from '../../src/main/app/database/index.ts'
import { listMonthlyPayrollRunListItems } from '../../src/main/payroll/runs/index.ts'
import { RUN_COLUMNS } from '../../src/main/payroll/runs/run-row.ts'
import { openBusiness } from '../../tests/support/business.ts'
import { sampleBackpayRow, sampleRunRow, sampleSnapshot } from '../../tests/support/payroll-runs.ts'
import { ratioOf, report } from '../measure.ts'

await using business = await openBusiness()
/**
 * One snapshot with 400 rows of back pay serves as the pattern for all the runs.
 */
const snapshot = sampleSnapshot(Array.from({ length: 400 }, (_, index) => sampleBackpayRow(index)))
await transact((db) => {
  // 120 months from January 2015 to December 2024, each with two outdated runs and one archived
  // run, make the 360 of the report.
  for (let index = 0; index < 120; index++) {
    const period = { year: 2015 + Math.floor(index / 12), month: (index % 12) + 1 }
    for (const state of [{ is_outdated: 1 }, { is_outdated: 1 }, { archived_at: '2025-03-31' }]) {
      // No two are alike: the database would parse equal texts only once.
      const own = { ...snapshot, message: randomUUID() }
      insertRow(db, 'monthly_payroll_runs', sampleRunRow({ ...period, ...state }, own))
    }
  }
})

/**
 * json_extract makes SQLite go through every stored snapshot, so the yardstick includes the
 * parsing of these large texts and not just the reading of short columns.
 */
const bare = `
  SELECT ${RUN_COLUMNS}, json_extract(report_snapshot, '$.reconciliation')
  FROM monthly_payroll_runs`
const ratio = await ratioOf(listMonthlyPayrollRunListItems, () => business.db.all(bare))
report('list 360 runs of 400 people', ratio, 3)
