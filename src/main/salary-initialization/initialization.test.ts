/*
 * Drives the initialization through the request that pages use, on one core shared by all tests.
 * Their order matters: the refusals and the failed import need empty salary tables, and the test
 * that fills them comes last because a filled table blocks each further run.
 */
import assert from 'node:assert/strict'
import { existsSync, readdirSync } from 'node:fs'
import { after, before, test } from 'node:test'
import { startTestCore, type TestCore } from '../../../tests/support/core.ts'
import { salaryWorkbook } from '../../../tests/support/portal/areas/salary.ts'
import { selectColumn } from '../../../tests/support/queries.ts'
import { inventSchool } from '../../../tests/support/school.ts'

const school = inventSchool()
const { 在职工资, 退休工资, 其他工资, 人事信息 } = school.rows
let core: TestCore

before(async () => {
  core = await startTestCore({ now: '2025-03-10T09:00:00' })
  // The school is stored without its rows, so the salary tables start out empty.
  await core.storeSchool({ ...school, rows: {} })
  await core.login()
})
after(() => core?.stop())

const file = (filename: string, rows: Record<string, unknown>[]) => ({
  filename,
  base64: salaryWorkbook(rows).toString('base64'),
})
/**
 * Folder parts, a blank and a colon in the name show what becomes of it on disk: 01_在职_工资_1.xls.
 */
const active = file('..\\..\\在职 工资:1.xls', 在职工资)
/**
 * One workbook with the rows of two tables, so a single import yields two batches.
 */
const retired = file('退休.xls', [...退休工资, ...其他工资])
const initialize = (...files: object[]) => core.request('integrated-salary:initialize', files)
const column = (sql: string) => selectColumn(core, sql)
const names = () =>
  column(
    'SELECT 姓名 FROM 在职工资 UNION ALL SELECT 姓名 FROM 退休工资 UNION ALL SELECT 姓名 FROM 其他工资',
  )

test('files that hold no salaries are refused before anything is written', async () => {
  const cases: [files: object[], message: string | RegExp][] = [
    [[], '没有可用于初始化的一体化工资导出文件'],
    [[active, { ...active, filename: '工资.pdf' }], '初始化文件格式不支持：工资.pdf'],
    [[{ filename: '工资.xls', base64: ' ' }], '初始化文件内容为空：工资.xls'],
    [[file('人事.xls', 人事信息)], '不是工资数据三表的导出文件：人事.xls（识别为 人事信息）'],
    [[file('别处.xls', [{ ...在职工资[0], 单位编码: '990101', 单位名称: '别处小学' }])], /单位/],
  ]
  for (const [files, message] of cases) await assert.rejects(initialize(...files), { message })
  // No operation was recorded, not even where a good file stood before the bad one, because all
  // files are checked first.
  assert.deepEqual(await column('SELECT kind FROM operation_batches'), [])
})

test('a month that is not closed stands in the way, an outdated one does not', async () => {
  await core.sql(`INSERT INTO monthly_payroll_runs (year, month, created_at) VALUES (2025, 3, '')`)
  await assert.rejects(initialize(active), {
    message: '存在未月结的工资报账记录（2025年3月），不能重新初始化工资数据',
  })
  // The run stays in the table and is only marked, which proves the point and clears the way for
  // the tests below.
  await core.sql('UPDATE monthly_payroll_runs SET is_outdated = 1')
})

test('a file that fails takes back every batch of the files before it', async () => {
  // The core's clock stands in 2025. This file passes the preparation and fails only on import,
  // after the retired staff have gone in.
  const future = file('明年.xls', [{ ...在职工资[0], 业务年度: 2026 }])
  await assert.rejects(initialize(retired, future), /2026/)
  assert.deepEqual(await names(), [])
  // Both entries belong to the first workbook. They stay as a record, while their stored rows are
  // gone.
  assert.deepEqual(await column('SELECT status FROM import_batches'), [
    'rolled-back',
    'rolled-back',
  ])
  assert.deepEqual(await column('SELECT id FROM import_batch_rows'), [])
  assert.match(
    `${await column('SELECT reason FROM operation_batches')}`,
    /失败，已自动还原：.*2026/,
  )
})

test('the three tables are filled once', async () => {
  // The path of the backup differs from run to run, so it is only checked for existence.
  const { backupPath, ...result } = await initialize(active, retired)
  assert.deepEqual(result, {
    sourceFiles: 2,
    clearedRows: 0,
    importedRows: 3,
    worksheets: ['在职工资', '退休工资', '其他工资'].map((worksheetName) => ({
      worksheetName,
      importedRows: 1,
    })),
  })
  assert.ok(existsSync(backupPath))
  assert.deepEqual(
    await names(),
    school.people.map(({ name }) => name),
  )
  assert.ok((await column('SELECT source_name FROM import_batches')).includes('01_在职_工资_1.xls'))
  // Neither the workbooks nor their temporary folder may be left behind.
  assert.deepEqual(
    readdirSync(core.root).filter((name) => /salary-init|\.xls$/.test(name)),
    [],
  )
  await assert.rejects(
    initialize(active),
    /本地工资数据已存在（在职工资 1 行、退休工资 1 行、其他工资 1 行）/,
  )
})
