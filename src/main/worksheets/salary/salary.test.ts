/*
 * Checks how the salary tables yield one current month and how touched salary rows flag payroll
 * runs as outdated. Each test opens its own business database and fills it step by step, so an
 * assertion depends on the inserts and touches before it.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { openBusiness } from '../../../../tests/support/business.ts'
import { getWorksheetByName } from '../definitions/index.ts'
import { outdateRunsForTouchedSalaryRows } from './outdating.ts'
import { detectCurrentSalaryTablesPeriod } from './period.ts'

test('the salary worksheets name one month, or the reason why not', async () => {
  await using business = await openBusiness()
  const { db } = business
  assert.throws(detectCurrentSalaryTablesPeriod, {
    message: '三张工资表里没有数据，无法判断当前月份。',
  })
  db.exec('INSERT INTO 在职工资 (业务年度, 月份) VALUES (2025, 5), (2025, 5)')
  db.exec('INSERT INTO 退休工资 (业务年度, 月份) VALUES (2025, 5)')
  assert.deepEqual(detectCurrentSalaryTablesPeriod(), { year: 2025, month: 5 })
  db.exec('INSERT INTO 退休工资 (业务年度, 月份) VALUES (2025, 4)')
  // 退休工资 now holds April beside May, and the message has to list both months, with the repeated
  // May named once.
  assert.throws(detectCurrentSalaryTablesPeriod, /（2025年5月、2025年4月）/)
  db.exec('INSERT INTO 其他工资 (业务年度) VALUES (2025)')
  assert.throws(detectCurrentSalaryTablesPeriod, { message: '工资数据包含无效的业务年度或月份。' })
})

test('touched rows outdate the open runs of their month, or all when it is unreadable', async () => {
  await using business = await openBusiness()
  const { db } = business
  db.exec(`
    INSERT INTO 在职工资 (id, 业务年度, 月份) VALUES (1, 2025, 5), (2, 2025, NULL);
    INSERT INTO monthly_payroll_runs (id, year, month, archived_at, is_outdated, outdated_reason)
    VALUES (1, 2025, 5, NULL, 0, NULL), (2, 2025, 4, NULL, 0, NULL), (3, 2025, 5, '2025-06', 0, NULL),
      (4, 2025, 5, NULL, 1, '先前的原因')`)
  const outdated = () =>
    db.all('SELECT id FROM monthly_payroll_runs WHERE is_outdated = 1').map(({ id }) => id)
  const touch = (name: string, id: number) =>
    outdateRunsForTouchedSalaryRows(db, getWorksheetByName(name), 'id = ?', [id])

  // Neither call may flag a run: 人事信息 is no salary worksheet, and 在职工资 has no row 99. Run 4 was
  // flagged from the start.
  touch('人事信息', 1)
  touch('在职工资', 99)
  assert.deepEqual(outdated(), [4])
  // Row 1 is of May 2025, which flags run 1; run 3 has the same month but is archived and stays as
  // it is.
  touch('在职工资', 1)
  assert.deepEqual(outdated(), [1, 4])
  // Row 2 has no month, so the April run 2 is flagged as well.
  touch('在职工资', 2)
  assert.deepEqual(outdated(), [1, 2, 4])
  assert.equal(
    db.get('SELECT outdated_reason AS reason FROM monthly_payroll_runs WHERE id = 4')?.reason,
    '先前的原因',
  )
})
