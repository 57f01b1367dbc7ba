/*
 * Checks the monthly sheets on a database filled with one test school. The tests share that
 * database and depend on their order: the second one moves a table to April and puts it back, and
 * the third seals the month and then empties the tables. The last one needs no stored rows.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { openBusiness } from '../../../../tests/support/business.ts'
import { storeSchool } from '../../../../tests/support/school.ts'
import type { HistorySalaryRecord } from '../../../shared/payroll/history/history.ts'
import { transact } from '../../app/database/index.ts'
import { saveAutomaticMonthCloseHistory } from '../history/index.ts'
import { buildMonthlySalaryPrintSheets, historyRowsForSalaryTable } from './month-sheets.ts'

const business = await openBusiness()
after(() => business.close())
const { db } = business
const { period, unit } = storeSchool(db)
const sheetsOf = (month: number) => buildMonthlySalaryPrintSheets(db, { year: 2025, month })

test('a table is printed with the fields that hold something, and its totals', () => {
  const [active, retired] = sheetsOf(3)
  const [title, header, person, totals] = retired.rows
  assert.deepEqual(title, [`${unit.unitFullName} 2025年3月退休工资`])
  assert.deepEqual(header.slice(0, 3), ['序号', '姓名', '住房补贴'])
  assert.deepEqual([person[0], person[2], totals.slice(0, 3)], [1, 200, ['合计', '', 200]])
  // 支出一 holds nothing in either table: the retired sheet drops the column, the active one prints
  // it with 0.
  assert.ok(!header.includes('支出一') && !header.includes('月份'))
  assert.equal(active.rows[2][active.rows[1].indexOf('支出一')], 0)
})

test('no other month is printed in the place of the one asked for', () => {
  assert.throws(() => sheetsOf(13), /请选择有效的工资打印月份/)
  assert.throws(() => sheetsOf(2), /2025年2月没有完整的历史工资数据/)
  // One table moved to April is enough to have the whole month refused.
  db.run('UPDATE 其他工资 SET 月份 = 4')
  assert.throws(() => sheetsOf(3), /包含多个期间/)
  db.run('UPDATE 其他工资 SET 月份 = 3')
})

test('a sealed month prints as it did while it was open, also a row without a name', async () => {
  db.run("INSERT INTO 退休工资 (业务年度, 月份, 姓名, 住房补贴) VALUES (2025, 3, '', 50.1)")
  const open = sheetsOf(3)
  // 200 of the first person and 50.1 of the nameless row make 250.1.
  assert.equal(open[1].rows.at(-1)?.[2], 250.1)
  await transact((db) => saveAutomaticMonthCloseHistory(db, period))
  // Changed after the close, so an equal result can come only from the sealed records.
  db.run('UPDATE 退休工资 SET 住房补贴 = 1')
  assert.deepEqual(sheetsOf(3), open)

  // Without the seal and without live rows, the listed records must match the stored row count,
  // and here they do not.
  db.run('UPDATE history_salary_periods SET sealed = 0')
  for (const table of ['在职工资', '退休工资', '其他工资']) db.run(`DELETE FROM ${table}`)
  assert.throws(() => sheetsOf(3), /没有完整的历史工资数据/)
})

test('the portal’s records go to the table of their category', () => {
  const cases = [
    ['事业', '', '在职工资'],
    ['退休人员', '', '退休工资'],
    ['退休人员', '遗属', '其他工资'],
    ['遗补', '', '其他工资'],
  ]
  for (const [salaryCategory, remark, table] of cases) {
    // The remark is stored under the code bz1 and reaches the row as 备注一 through fieldColumns.
    const record = {
      name: '林某',
      idCard: '1',
      salaryTypeId: '7',
      salaryCategory,
      values: {},
      rawValues: { bz1: remark },
      fieldColumns: [{ code: 'bz1', name: '备注一' }],
    } as unknown as HistorySalaryRecord
    assert.deepEqual(historyRowsForSalaryTable([record], table), [
      { 姓名: '林某', 证件号码: '1', 备注一: remark },
    ])
  }
})
