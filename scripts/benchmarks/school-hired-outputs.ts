/** The month page asks for the list of school-hired outputs at every reload. */
import { insertRow } from '../../src/main/app/database/index.ts'
import { getTemporaryPayrollLedgerView } from '../../src/main/temp-payroll/ledger/index.ts'
import { listTemporaryPayrollOutputs } from '../../src/main/temp-payroll/outputs/index.ts'
import { payrollPeriodKey, periodOfDate } from '../../src/shared/periods.ts'
import { buildTemporaryPayrollOutputSnapshot } from '../../src/shared/temp-payroll/snapshot.ts'
import { openBusiness } from '../../tests/support/business.ts'
import { inventSchoolHiredStaff, storeSchoolHiredMonth } from '../../tests/support/school-hired.ts'
import { ratioOf, report } from '../measure.ts'

await using business = await openBusiness()
const { db } = business
for (let month = 0; month < 120; month++) {
  // Date carries months above 11 into later years: month 13 is February 2016, and the last, 119,
  // is December 2024.
  const day = new Date(2015, month)
  const period = payrollPeriodKey(periodOfDate(day))
  const { periodId } = storeSchoolHiredMonth(db, period, inventSchoolHiredStaff(100))
  // The snapshot is built from the ledger as read back, so the month must be stored first. Each
  // period gets one output row, 120 in all.
  const snapshot = buildTemporaryPayrollOutputSnapshot(
    getTemporaryPayrollLedgerView(db, { period }),
    day,
  )
  insertRow(db, 'temporary_payroll_outputs', {
    period_id: periodId,
    kind: 'ledger-excel',
    report_json: JSON.stringify(snapshot),
    voucher_json: JSON.stringify({ accounting: true, pushStatus: 'success' }),
  })
}

/**
 * The comparison parses every stored snapshot but leaves the voucher alone. It is the cost of a
 * plain read of the same packages, so the ratio shows what the listing adds to it.
 */
const ratio = await ratioOf(
  () => listTemporaryPayrollOutputs(db),
  () =>
    db
      .all('SELECT report_json AS json FROM temporary_payroll_outputs')
      .map(({ json }) => JSON.parse(String(json))),
)
report('list ten years of packages of 100 people / select and parse their snapshots', ratio, 2)
