import assert from 'node:assert/strict'
import { rmSync, writeFileSync } from 'node:fs'
import { after, test } from 'node:test'
import { openBusiness } from '../../../tests/support/business.ts'
import { sampleRunRow, sampleSnapshot } from '../../../tests/support/payroll-runs.ts'
import { inventSchool } from '../../../tests/support/school.ts'
import { declarationRows, salarySheets, taxRows } from '../../../tests/support/source-files.ts'
import { workbookBytes } from '../../../tests/support/workbooks.ts'
import type { ReviewCheck } from '../../shared/payroll/outputs/report.ts'
import { insertRow, type Row } from '../app/database/index.ts'
import { importFolderPath } from '../app/instance/index.ts'
import {
  parseSalaryWorkbook,
  parseSocialSecurityWorkbook,
  parseTaxWorkbook,
  registerMonthlyPayrollSources,
} from '../payroll/sources/index.ts'
import { explainNewerSources } from './newer-sources.ts'
import { switchToSourceVersion } from './sources.ts'

const business = await openBusiness()
after(() => business.close())

test('a run without tax is told of the tax file of its month, and of no other', async () => {
  const explain = (month: number, status: string, columns = {}) => {
    const snapshot = sampleSnapshot()
    const check = { key: 'backpay-tax-total', status } as ReviewCheck
    snapshot.reconciliation?.checks.push(check)
    const row = sampleRunRow({ month, ...columns }, snapshot)
    return explainNewerSources(insertRow(business.db, 'monthly_payroll_runs', row))
  }
  const place = (tax: number) =>
    writeFileSync(
      importFolderPath('个税.xlsx'),
      workbookBytes({ 个税: taxRows(inventSchool(), () => tax) }),
    )
  assert.equal(await explain(3, 'not_run'), null)
  place(15)
  assert.match(`${await explain(3, 'not_run')}`, /“个税.xlsx”，税额合计 15.00 元。请先重新点/)
  assert.match(`${await explain(3, 'not_run', { archived_at: '2025-03-31' })}`, /请先反月结/)
  assert.deepEqual([await explain(3, 'passed'), await explain(4, 'not_run')], [null, null])
  place(0)
  assert.equal(await explain(3, 'not_run'), null)
  rmSync(importFolderPath('个税.xlsx'))
})

/** The month's three files, under names that never change. */
function placeFiles({ month = 3, title = '2025年1月', post = 2000, tax = 15, injury = 10 } = {}) {
  const school = inventSchool(3, { year: 2025, month })
  school.people[0].pay.岗位工资 = post
  const salary = salarySheets(school)
  salary.公办在职[0] = [`${title}在职人员工资表`]
  const [, arrears] = declarationRows(inventSchool(3, { year: 2025, month: month - 1 }))
  const declaration = [...declarationRows(school), arrears]
  declaration[10][9] = injury
  const place = (name: string, sheets: Parameters<typeof workbookBytes>[0]) => {
    const file = importFolderPath(name)
    // The time makes other bytes, as an office program does.
    writeFileSync(file, workbookBytes({ ...sheets, 备注: [[performance.now()]] }))
    return file
  }
  return {
    salaryWorkbookPath: place('工资表.xlsx', salary),
    socialSecurityWorkbookPath: place('社保.xlsx', { 汇总: declaration }),
    taxWorkbookPath: place('个税.xlsx', { 税款计算: taxRows(school, () => tax) }),
  }
}

async function registerFiles(paths: ReturnType<typeof placeFiles>) {
  await registerMonthlyPayrollSources(
    { year: 2025, month: 3, dataSourceMode: 'salary-workbook', ...paths },
    {
      salary: await parseSalaryWorkbook(paths.salaryWorkbookPath),
      socialSecurity: await parseSocialSecurityWorkbook(paths.socialSecurityWorkbookPath),
      tax: await parseTaxWorkbook(paths.taxWorkbookPath),
    },
  )
}

const changes: [what: string, files: Parameters<typeof placeFiles>[0], RegExp | null, run?: Row][] =
  [
    ['files that were only saved again', {}, null],
    ['a title that was put right', { title: '2025年3月' }, null],
    ['another tax', { tax: 20 }, /^个税文件“个税.xlsx”在这份报表生成以后改动过.*请先重新点/],
    ['another tax after the close', { tax: 20 }, /请先反月结/, { archived_at: '2025-03-31' }],
    ['another declaration', { injury: 12 }, /^社保文件“社保.xlsx”在/],
    ['other pay under the old title', { post: 2100 }, /^工资表文件“工资表.xlsx”在/],
    [
      'other pay under the old title, long after the close',
      { post: 2100 },
      null,
      { archived_at: '2025-03-31' },
    ],
    ['other pay under the right title', { post: 2100, title: '2025年3月' }, /^工资表文件/],
    [
      'other pay in a workbook that does not count',
      { post: 2100 },
      null,
      { data_source_mode: 'integrated' },
    ],
    ['the files of the next month', { month: 4, title: '2025年4月', post: 2100, tax: 20 }, null],
  ]
for (const [what, files, question, columns] of changes)
  test(`before a push, ${what}: ${question ? 'asked about' : 'nothing is asked'}`, async () => {
    business.db.exec('DELETE FROM monthly_payroll_source_versions')
    await registerFiles(placeFiles())
    const run = insertRow(
      business.db,
      'monthly_payroll_runs',
      sampleRunRow(columns, { ...sampleSnapshot(), processScope: 'salary-social' }),
    )
    assert.equal(await explainNewerSources(run), null)
    placeFiles(files)
    const explained = await explainNewerSources(run)
    if (question) assert.match(`${explained}`, question)
    else assert.equal(explained, null)

    // As on the other PC, which has the version without a copy.
    business.db.exec('UPDATE monthly_payroll_source_versions SET archive_path = NULL')
    placeFiles(files)
    assert.equal(await explainNewerSources(run), null)
  })

test('before a push, a file that was set aside by a switch back: nothing is asked', async () => {
  business.db.exec('DELETE FROM monthly_payroll_source_versions')
  await registerFiles(placeFiles())
  const [{ id }] = business.db.all<{ id: number }>(
    `SELECT id FROM monthly_payroll_source_versions WHERE kind = 'tax'`,
  )
  await registerFiles(placeFiles({ tax: 20 }))
  await switchToSourceVersion(id, importFolderPath())
  const run = insertRow(business.db, 'monthly_payroll_runs', sampleRunRow())
  assert.equal(await explainNewerSources(run), null)
})
