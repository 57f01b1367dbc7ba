/*
 * Runs importMonthlyDetailTables on generated workbooks and reads the detail tables back with SQL.
 * The first test covers repeated imports of all three tables and a failure in one of them, the
 * second which declaration rows a later file replaces. Each test opens its own business, and its
 * imports build on one another, so their order matters.
 */
import assert from 'node:assert/strict'
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { test } from 'node:test'
import { openBusiness } from '../../../../tests/support/business.ts'
import { storeSchool } from '../../../../tests/support/school.ts'
import { writeSourceFiles } from '../../../../tests/support/source-files.ts'
import { type Cell, workbookBytes } from '../../../../tests/support/workbooks.ts'
import { dataRootPath } from '../../app/instance/index.ts'
import { importMonthlyDetailTables } from './details.ts'
import { parseSalaryWorkbook } from './salary-workbook.ts'

test('a second import replaces the rows of the first, and one failure stops no other', async () => {
  await using business = await openBusiness()
  const { db, root, table } = business
  const school = storeSchool(db)
  const input = { ...school.period, ...writeSourceFiles(root, school) }
  const salary = await parseSalaryWorkbook(input.salaryWorkbookPath)
  await importMonthlyDetailTables(input, salary)
  await importMonthlyDetailTables(input, salary)

  assert.deepEqual(table('SELECT COUNT(*), SUM(应补退费额), SUM(减免金额) FROM 社保明细'), [
    [10, 2330, 0],
  ])
  assert.deepEqual(
    table('SELECT 姓名, 本期企业职业年金, 应补退税额, 单位编码, 来源文件 FROM 个税明细'),
    [
      ['王文华', 200, 15, '440101', '个税计算表.xlsx'],
      ['李建芳', 200, 0, '440101', '个税计算表.xlsx'],
    ],
  )
  assert.deepEqual(table('SELECT 年, 月, 个人金额, 单位金额 FROM 公积金明细'), [
    [2025, 3, 600, 600],
  ])
  // The second import deleted what the first had stored: 10 rows of 社保明细, 2 of 个税明细 and 1 of
  // 公积金明细.
  assert.deepEqual(table("SELECT COUNT(*) FROM record_change_logs WHERE action = 'delete'"), [[13]])

  // The salary workbook stands in for the tax file to make that one part fail for lack of headers.
  // The call must still resolve and store April's 公积金明细 beside March's.
  await importMonthlyDetailTables(
    { ...input, month: 4, taxWorkbookPath: input.salaryWorkbookPath },
    salary,
  )
  assert.deepEqual(table('SELECT 月 FROM 公积金明细 ORDER BY 1'), [[3], [4]])
  // The two rows from before remain, as the failed import removed nothing.
  assert.deepEqual(table('SELECT COUNT(*) FROM 个税明细'), [[2]])
  const [log] = readdirSync(dataRootPath('logs'))
  assert.match(readFileSync(dataRootPath('logs', log), 'utf8'), /个税明细入库失败：.*个税文件缺少/)
})

test('only the periods that a unit has in the declaration are replaced', async () => {
  await using business = await openBusiness()
  const file = path.join(business.root, '社保.xlsx')
  const importRows = (...rows: Cell[][]) => {
    const header = ['单位编号', '费款所属期起', '征收品目', '应补(退)费额']
    writeFileSync(file, workbookBytes({ 汇总: [header, ...rows] }))
    return importMonthlyDetailTables({ socialSecurityWorkbookPath: file })
  }
  await importRows(
    ['甲', '2025-01', '工伤', 1],
    ['乙', '2025-01', '工伤', 2],
    [null, '2025-01', '工伤', 3],
  )
  // 甲 brings a new period, so its January row of 1 stays and -4 is added. 乙 repeats January, so 2
  // gives way to 1005. Rows without a unit are never replaced: 3 stays and 6 joins it. The 合计 row
  // is dropped on reading, so it does not make 甲's January count as present.
  await importRows(
    ['甲', '2025-03', '工伤', { t: 'n', v: -4, z: '0.00;(0.00)' }],
    ['乙', '2025-01', '工伤', '1, 005'],
    [null, '2025-01', '工伤', 6],
    ['甲', '2025-01', '合计', 1007],
  )
  // Ordered by id, so the surviving rows 1 and 3 come before those of the second import.
  const amounts = business.table('SELECT 应补退费额 FROM 社保明细 ORDER BY id').flat()
  assert.deepEqual(amounts, [1, 3, -4, 1005, 6])
})
