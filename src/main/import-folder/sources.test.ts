/*
 * Runs source detection and switching between versions against real workbooks written into the
 * import folder of one opened business. The first test checks that extra sheets leave a salary
 * workbook recognised and routed. The second registers two tax files for March, switches between
 * them, and changes save times and stored versions to see when a set-aside month is reported. Both
 * tests share the database and the folder, and files written by the first are not removed before
 * the second.
 */
import assert from 'node:assert/strict'
import { utimesSync, writeFileSync } from 'node:fs'
import { after, test } from 'node:test'
import { openBusiness } from '../../../tests/support/business.ts'
import { inventSchool } from '../../../tests/support/school.ts'
import { salarySheets, taxRows } from '../../../tests/support/source-files.ts'
import { workbookBytes } from '../../../tests/support/workbooks.ts'
import { importFolderPath } from '../app/instance/index.ts'
import {
  listMonthlyPayrollSourceVersions,
  registerMonthlyPayrollSources,
} from '../payroll/sources/index.ts'
import {
  detectMonthlyPayrollSourceKind,
  detectMonthlyPayrollSources,
  routeFeatureInputFile,
  switchToSourceVersion,
} from './sources.ts'

const MARCH = { year: 2025, month: 3 }
/**
 * Handed over as the parsed tax for each registered file, so the total given stays 0 whatever tax
 * the workbook holds.
 */
const TAX = {
  totalTax: 0,
  rows: [],
  incomeItems: [],
  furtherLists: [],
  missingIdCards: [],
  invalidPeriodRows: [],
  periods: [],
}

const business = await openBusiness()
after(() => business.close())

test('what is pasted into a salary workbook does not hide it', async () => {
  const brief = [['人员编号', '姓名', '职务工资', '级别工资', '义教津贴', '义教补贴']]
  const schoolHired = [['姓名', '证件号码', '养老个人', '养老单位']]
  // Read from the live table, so the exported header row follows the schema.
  const exported = business.db
    .all<{ name: string }>(`SELECT name FROM pragma_table_info('在职工资')`)
    .map(({ name }) => name)
  const salary = salarySheets(inventSchool())
  // A case without a kind expects undefined. The last has the same sheets as a salary workbook, so
  // its file name alone turns the result to 社保个税.
  const cases: [name: string, sheets: Parameters<typeof workbookBytes>[0], kind?: string][] = [
    ['简表在后.xlsx', { ...salary, 简表: brief }, 'salary'],
    ['校聘在前.xlsx', { 校聘: schoolHired, ...salary }, 'salary'],
    ['导出在前.xlsx', { 导出: [exported], ...salary }, 'salary'],
    ['校聘.xlsx', { 校聘: schoolHired }, 'temporary-payroll'],
    ['正常工资薪金所得.xlsx', salary],
  ]
  for (const [name, sheets, kind] of cases) {
    const file = importFolderPath(name)
    writeFileSync(file, workbookBytes(sheets))
    assert.equal(await detectMonthlyPayrollSourceKind(file), kind, name)
    assert.equal(await routeFeatureInputFile(file), kind ? '工资报账' : '社保个税', name)
  }
})

test('a switch back outlasts everything but another newest file', async () => {
  // Times are in seconds since the epoch; only their order matters here, and setting them
  // explicitly avoids relying on how fast the files are written.
  const taxFile = (name: string, tax: number, savedAt: number) => {
    const file = importFolderPath(name)
    writeFileSync(file, workbookBytes({ 个税: taxRows(inventSchool(), () => tax) }))
    utimesSync(file, savedAt, savedAt)
    return file
  }
  const register = (taxWorkbookPath: string) =>
    registerMonthlyPayrollSources({ ...MARCH, taxWorkbookPath }, { tax: TAX })
  // An unknown file name gives NaN instead of an id.
  const versionOf = (fileName: string) =>
    Number(
      listMonthlyPayrollSourceVersions(business.db, MARCH).find((one) => one.fileName === fileName)
        ?.id,
    )
  const newest = async () => {
    const { taxWorkbookName, setAside } = await detectMonthlyPayrollSources(importFolderPath())
    // The set-aside months follow the name, so one comparison also proves that none are left over.
    return [taxWorkbookName, ...setAside.tax]
  }

  await register(taxFile('对.xlsx', 100, 1000))
  const wrong = taxFile('错.xlsx', 5000.5, 2000)
  await register(wrong)
  assert.deepEqual(await newest(), ['错.xlsx'])
  await switchToSourceVersion(versionOf('对.xlsx'), importFolderPath())
  // 错.xlsx (2000) is still newer than 对.xlsx (1000), so it is still found, but now with March set
  // aside.
  assert.deepEqual(await newest(), ['错.xlsx', '2025-03'])

  taxFile('更正.xlsx', 200, 3000)
  assert.deepEqual(await newest(), ['更正.xlsx'])
  // At 1500 the correction falls behind 错.xlsx at 2000, and the earlier switch back holds again.
  utimesSync(importFolderPath('更正.xlsx'), 1500, 1500)
  assert.deepEqual(await newest(), ['错.xlsx', '2025-03'])
  // Same bytes, later time: saving the file again is enough to end the switch back.
  utimesSync(wrong, 2500, 2500)
  assert.deepEqual(await newest(), ['错.xlsx'])

  await switchToSourceVersion(versionOf('错.xlsx'), importFolderPath())
  assert.deepEqual(await newest(), ['错.xlsx'])

  await switchToSourceVersion(versionOf('对.xlsx'), importFolderPath())
  // Without the stored versions, the switch back made just before no longer sets March aside.
  business.db.exec('DELETE FROM monthly_payroll_source_versions')
  assert.deepEqual(await newest(), ['错.xlsx'])
})
