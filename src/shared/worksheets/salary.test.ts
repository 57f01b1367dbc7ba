/*
 * Checks the salary totals by running recheckSalaryRowTotals on small worksheets built from field
 * names, first for the formulas and then for the report of differences.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { recheckSalaryRowTotals } from './salary.ts'

/**
 * In the first row 1000.50 + 0.1 + 0.2 gives 1000.8, and 100 + 10.005 gives 110.01 after rounding,
 * with 无 counted as 0. The income tax enters no total. For a retiree 岗位工资 is ignored: 300 + 20 + 1
 * - 21.5 = 299.5.
 */
const cases: [worksheet: string, row: Record<string, unknown>, totals: Record<string, unknown>][] =
  [
    [
      '在职工资',
      {
        岗位工资: '1,000.50',
        '教（工）龄补贴': 0.1,
        其他三: 0.2,
        公积金: 100,
        补扣工资: 10.005,
        支出三: '无',
        当月个人所得税: 50,
      },
      { 应发工资: 1000.8, 代扣工资: 110.01, 代扣合计: 0, 实发合计: 890.79 },
    ],
    [
      '退休工资',
      { 住房补贴: 300, 补发工资: 20, 其他一: 1, 岗位工资: 9, 代扣工资: 21.5 },
      { 应发工资小计: 321, 实发合计: 299.5 },
    ],
    ['其他工资', { 住房补贴: 300 }, { 实发合计: 300 }],
    ['绩效工资', { 岗位工资: 1 }, {}],
  ]
for (const [name, row, totals] of cases)
  test(`totals of a row of ${name}`, () => {
    // The totals need columns too, since a total without a column is not written.
    const fieldNames = [...Object.keys(row), ...Object.keys(totals)]
    recheckSalaryRowTotals(worksheetOf(name, fieldNames), [row])
    assert.deepEqual(Object.fromEntries(fieldNames.map((field) => [field, row[field]])), {
      ...row,
      ...totals,
    })
  })

test('given totals that differ by a cent are reported, five of them as examples', () => {
  const worksheet = worksheetOf('其他工资', ['住房补贴', '应发工资小计', '实发合计'])
  // 300.004 is within a cent of 300 and passes; the other six are reported.
  const given = [300.004, 300.01, 1300, 0, 1, 2, 3]
  const rows = given.map((实发合计) => ({ 住房补贴: 300, 应发工资小计: 300, 实发合计 }))
  const { recalculatedRows, mismatchRows, mismatchExamples } = recheckSalaryRowTotals(
    worksheet,
    rows,
  )
  assert.deepEqual([recalculatedRows, mismatchRows, mismatchExamples.length], [7, 6, 5])
  // Row 1 passed, so the second example is row 3.
  assert.equal(mismatchExamples[1], '第 3 行：实发合计 原 1,300.00 / 重算 300.00')
  assert.ok(rows.every(({ 实发合计 }) => 实发合计 === 300))
})

function worksheetOf(name: string, fieldNames: string[]) {
  const fields = fieldNames.map((fieldName) => ({ fieldId: fieldName, name: fieldName }))
  return { worksheetId: name, name, fields }
}
