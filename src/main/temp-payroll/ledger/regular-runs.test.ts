/*
 * Saves a February ledger beside regular runs of January to April and checks which runs become
 * outdated. The base version comes before the runs and the changed one after them, so the
 * difference between the two is what counts. Cases marked isFirst skip the base version.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { openBusiness } from '../../../../tests/support/business.ts'
import {
  inventSchoolHiredStaff,
  storeSchoolHiredMonth,
} from '../../../../tests/support/school-hired.ts'
import { insertRow } from '../../app/database/index.ts'

test('a saved version outdates the open run that pays its insurance or its tax', async () => {
  await using business = await openBusiness()
  const { db, table } = business
  const [row, colleague] = inventSchoolHiredStaff(2)
  // Puts the colleague on the regular staff. That is why a first ledger with their tax outdates
  // the March run, while the other person's first ledger outdates none.
  insertRow(db, '在职工资', { 证件号码: colleague.idCard })
  const { earnings, otherDeductions, employerInsurance, personalInsurance } = row
  // February's insurance is paid by the February run and its tax by the March run, hence 2 and 3.
  // Back pay and personal housing touch neither.
  const cases: [change: string, changed: typeof row, outdated: string[], isFirst?: boolean][] = [
    ['pay', { ...row, earnings: { ...earnings, backPay: 100 } }, []],
    ['housing', { ...row, personalInsurance: { ...personalInsurance, housing: 200 } }, []],
    ['tax', { ...row, otherDeductions: { ...otherDeductions, personalTax: 160 } }, ['3 个税']],
    [
      'insurance',
      { ...row, employerInsurance: { ...employerInsurance, 'medical-basic': 250 } },
      ['2 保险'],
    ],
    ['the first version', row, [], true],
    ['the first version, with the tax of a new colleague', colleague, ['3 个税'], true],
  ]
  for (const [change, changed, outdated, isFirst] of cases) {
    for (const name of ['monthly_payroll_runs', 'temporary_payroll_periods'])
      db.run(`DELETE FROM ${name}`)
    if (!isFirst) storeSchoolHiredMonth(db, '2025-02', [row])
    for (const month of [1, 2, 3, 4])
      insertRow(db, 'monthly_payroll_runs', { year: 2025, month, report_snapshot: '{}' })
    // Made before the declaration had come.
    const report_snapshot = '{"processScope":"salary"}'
    // These extra runs must stay valid; an outdated one would show up as a further row in the
    // result.
    for (const month of [2, 3])
      insertRow(db, 'monthly_payroll_runs', { year: 2025, month, report_snapshot })
    storeSchoolHiredMonth(db, '2025-02', [changed])
    // The reason opens with five characters of fixed text, so characters 6 and 7 name what
    // changed.
    const found = table(`
      SELECT month || ' ' || substr(outdated_reason, 6, 2)
      FROM monthly_payroll_runs
      WHERE is_outdated = 1`)
    assert.deepEqual(found.flat(), outdated, change)
  }
})
