/*
 * Checks the shipped worksheet definitions against what other code takes for granted, then the
 * error messages of the lookups and the seeding of lookup worksheets. Each test opens a business
 * of its own with `await using`, which disposes of it when the test ends. The seeding test also
 * closes and reopens the database halfway, since the seeds are read while it opens.
 */
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import path from 'node:path'
import test from 'node:test'
import { openBusiness } from '../../../../tests/support/business.ts'
import { LOOKUP_WORKSHEET_NAMES } from '../../../shared/worksheets/lookups.ts'
import { isSalaryWorksheetName } from '../../../shared/worksheets/personnel.ts'
import {
  findWorksheetColumn,
  getWorksheetLocalColumns,
  requireWorksheetColumn,
} from '../../../shared/worksheets/worksheets.ts'
import { type Connection, closeDatabase, getDatabase } from '../../app/database/index.ts'
import { getWorksheetById, getWorksheetByName, loadWorksheetDefinitions } from './index.ts'

test('the shipped worksheets fit what the program relies on', async () => {
  await using _business = await openBusiness()
  const worksheets = loadWorksheetDefinitions()
  assert.equal(new Set(worksheets.map(({ worksheetId }) => worksheetId)).size, worksheets.length)
  for (const worksheet of worksheets) {
    const names = worksheet.fields.map(({ name }) => name)
    assert.equal(new Set(names).size, names.length, worksheet.name)
    assert.equal(worksheet.fieldCount, names.length, worksheet.name)
    // `createWorksheetTables` gives each table its own `id` and `md_` columns, so a shipped field
    // named like them would clash in the same CREATE TABLE.
    for (const name of names) assert.doesNotMatch(name, /^(id|md_)/i)
    if (isSalaryWorksheetName(worksheet.name))
      assert.equal(findWorksheetColumn(worksheet, '人员状态'), undefined)
  }
  assert.equal(getWorksheetById('local-hr-detail').name, '在编教职工基本信息')
  // The portal reads the columns by position.
  const salary = getWorksheetLocalColumns(getWorksheetByName('在职工资'))
  // Positions count from 0, so 证件号码 has to stay the eighth column; a field put in before it would
  // shift it and all that follow.
  assert.deepEqual(
    [0, 7, 24, 42, 44].map((position) => salary[position]?.columnName),
    ['单位编码', '证件号码', '基础绩效奖', '实发合计', '备注一'],
  )
})

test('an unknown worksheet or field is named', async () => {
  await using _business = await openBusiness()
  assert.throws(() => getWorksheetByName('工资'), { message: '未找到工作表：工资' })
  assert.throws(() => requireWorksheetColumn(getWorksheetByName('新房补'), '职称'), {
    message: '工作表 "新房补" 缺少字段 "职称"',
  })
})

test('only an empty lookup worksheet is filled at the start', async () => {
  await using business = await openBusiness()
  const rowsOf = (db: Connection) =>
    LOOKUP_WORKSHEET_NAMES.map((name) => Number(db.get(`SELECT COUNT(*) AS n FROM ${name}`)?.n))
  assert.deepEqual(rowsOf(business.db), [0, 0, 0, 0], 'no invented standard is shipped')

  business.db.exec('INSERT INTO 岗位工资对照 (金额) VALUES (2000)')
  const tables = {
    岗位工资对照: [{ 金额: 2380 }, { 金额: 2650 }],
    薪级工资对照: [{ 薪级: '15' }, { 薪级: '16' }],
  }
  const seeds = path.join(business.shell.folders.resources, 'lookup-seeds.json')
  // The leading byte order mark checks that `readInstallerData` copes with a file saved that way;
  // `JSON.parse` alone would reject it.
  writeFileSync(seeds, `\uFEFF${JSON.stringify({ tables })}`)
  await closeDatabase()
  const db = await getDatabase()
  // 岗位工资对照 keeps its one row although two seeds are offered, while the empty 薪级工资对照 takes both of
  // its own.
  assert.deepEqual(rowsOf(db), [1, 2, 0, 0])
  assert.ok(db.get('SELECT md_created_at FROM 薪级工资对照')?.md_created_at)
})
