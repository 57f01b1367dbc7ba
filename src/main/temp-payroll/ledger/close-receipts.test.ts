/*
 * Takes one December month through carrying forward, refused reversals and a final reversal. The
 * receipt is planted by hand in the history month's field configs, and an operation batch is added
 * for the carry to work with. Each disturbing change is tried inside a savepoint and undone,
 * because the final reversal needs both months exactly as the carry left them.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { openBusiness } from '../../../../tests/support/business.ts'
import {
  inventSchoolHiredStaff,
  storeSchoolHiredMonth,
} from '../../../../tests/support/school-hired.ts'
import { insertRow } from '../../app/database/index.ts'
import { insertOperationBatch } from '../../worksheets/operations/index.ts'
import { carryTemporaryPayrollToNextMonth, reverseTemporaryMonthClose } from './carry-forward.ts'
import {
  assertTemporaryMonthCloseCanReverse,
  fingerprintTemporaryPayrollPeriod,
} from './close-receipts.ts'
import { getTemporaryPayrollVersion } from './versions.ts'

test('an older combined close is carried forward, and taken back only while nothing has changed', async () => {
  await using business = await openBusiness()
  const { db, table } = business
  const period = { year: 2024, month: 12 }
  const [row] = inventSchoolHiredStaff(1)
  // The back pay of 100 separates the two months: December grosses 3300, while the carried January
  // has 3200 and a back pay of 0.
  storeSchoolHiredMonth(db, '2024-12', [{ ...row, earnings: { ...row.earnings, backPay: 100 } }])
  const version = getTemporaryPayrollVersion(db, '2024-12', 1)
  // Fingerprinted while the month is still a draft. Once it is archived, the check hashes it again
  // with this recorded status.
  const source = {
    version: 1,
    status: 'draft',
    fingerprint: fingerprintTemporaryPayrollPeriod(db, version),
  }
  const temporaryMonthClose = {
    version: 1,
    token: 't',
    unitKey: version.unit_key,
    period,
    advanced: false,
    source,
    next: null,
  }
  // The receipt is looked up in the raw data of the first column of this entry.
  const columns = [{ code: '姓名', name: '姓名', order: 0, raw: { temporaryMonthClose } }]
  insertRow(db, 'history_salary_periods', {
    ...period,
    unit_key: version.unit_key,
    row_count: 0,
    salary_categories: '[]',
    field_configs_json: JSON.stringify([
      { salaryTypeId: 'local-temporary', salaryCategory: '临时工资', columns },
    ]),
  })
  const batchId = insertOperationBatch(db, {
    kind: 'monthly-payroll.archive-month',
    targetName: '2024-12',
  })
  const months = () =>
    table('SELECT month, status, gross_pay FROM temporary_payroll_periods ORDER BY id')

  carryTemporaryPayrollToNextMonth(db, period, batchId)
  assert.deepEqual(months(), [
    [12, 'archived', 3300],
    [1, 'draft', 3200],
  ])

  // One change for each guard: the closed month itself, the carried row (the one without back
  // pay), and a record that depends on the carried version.
  const changes = [
    [`UPDATE temporary_payroll_periods SET remark = '改' WHERE month = 12`, /源版本或内容已变化/],
    ['UPDATE temporary_payroll_records SET overtime = 1 WHERE back_pay = 0', /下月临时工资已修改/],
    [
      'INSERT INTO temporary_payroll_reconciliations (period_id) VALUES (2)',
      /已有申报、核对或输出记录/,
    ],
  ] as const
  for (const [change, refusal] of changes) {
    db.exec(`SAVEPOINT trial; ${change}`)
    assert.throws(() => assertTemporaryMonthCloseCanReverse(db, period), refusal)
    db.exec('ROLLBACK TO trial; RELEASE trial')
  }

  reverseTemporaryMonthClose(db, period, batchId)
  assert.deepEqual(months(), [[12, 'draft', 3300]])
})
