/*
 * Checks when assertSalaryTablesAtTargetPeriod lets a payroll run start and which rows its
 * messages name.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { assertSalaryTablesAtTargetPeriod } from './salary-tables.ts'

test('a payroll run starts only when every salary row stands in its month', () => {
  const table = (worksheetName: string, invalidRows: number, ...months: number[]) => ({
    worksheetName,
    invalidRows,
    totalRows: 0,
    periods: months.map((month) => ({ year: 2025, month, rowCount: 2 })),
  })
  const target = { year: 2025, month: 5 }
  // A worksheet without periods does not block the run. In the next case 在职工资 also has rows of
  // April, yet only the rows without a valid month are reported, because they are checked first.
  assertSalaryTablesAtTargetPeriod([table('在职工资', 0, 5), table('退休工资', 0)], target)
  assert.throws(
    () => assertSalaryTablesAtTargetPeriod([table('在职工资', 3, 4), table('其他工资', 1)], target),
    /：在职工资3行、其他工资1行。/,
  )
  assert.throws(
    () => assertSalaryTablesAtTargetPeriod([table('在职工资', 0, 3, 4, 5)], target),
    /必须全部为2025年5月数据，当前还有：在职工资2025年3月2行、在职工资2025年4月2行。/,
  )
})
