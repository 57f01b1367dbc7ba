/*
 * Runs assertPaperMatchesRun against an opened business database and xlsx files written into its
 * folder. The test registers a salary and a tax workbook as the sources of March 2025, inserts a
 * run made from them, and then asks to print altered copies. A table pairs each alteration with
 * the difference the refusal must name, or with undefined where printing may go on. The last steps
 * change the run row and delete the archived copy, so they have to stay behind the table.
 */
import assert from 'node:assert/strict'
import { rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { after, test } from 'node:test'
import { openBusiness } from '../../../../tests/support/business.ts'
import { sampleRunRow } from '../../../../tests/support/payroll-runs.ts'
import { inventSchool } from '../../../../tests/support/school.ts'
import { salarySheets, taxRows } from '../../../../tests/support/source-files.ts'
import { type Cell, workbookBytes } from '../../../../tests/support/workbooks.ts'
import { insertRow, updateRow } from '../../app/database/index.ts'
import {
  listMonthlyPayrollSourceVersions,
  parseSalaryWorkbook,
  parseTaxWorkbook,
  registerMonthlyPayrollSources,
} from '../sources/index.ts'
import { assertPaperMatchesRun } from './run-amounts.ts'

const MARCH = { year: 2025, month: 3 }
/**
 * Zero-based position of 实发 in a person's row; the tax stands at 24.
 */
const NET_PAY = 28

const business = await openBusiness()
after(() => business.close())
const write = (name: string, sheets: Record<string, Cell[][]>) => {
  const file = path.join(business.root, `${name}.xlsx`)
  writeFileSync(file, workbookBytes(sheets))
  return file
}
/** The school's workbook after the tax of 15 was written, with these changes to the first person. */
const workbook = (name: string, change: (row: Cell[], title: Cell[]) => void = () => {}) => {
  const sheets = salarySheets(inventSchool())
  // The first person is in the fourth row; the two rows between title and person are skipped.
  const [title, , , person] = sheets.公办在职
  person[24] = 15
  person[NET_PAY] = 4370
  change(person, title)
  return write(name, sheets)
}
const taxFile = (name: string, tax: number) =>
  write(name, { 个税: taxRows(inventSchool(), () => tax) })

test('only pay that differs from the valid run keeps a workbook from paper', async () => {
  const salaryWorkbookPath = workbook('三月')
  const taxWorkbookPath = taxFile('个税', 15)
  // The check compares with the registered copies, so without this step it would find no files of
  // the run and let every workbook pass.
  await registerMonthlyPayrollSources(
    { ...MARCH, salaryWorkbookPath, taxWorkbookPath },
    {
      salary: await parseSalaryWorkbook(salaryWorkbookPath),
      tax: await parseTaxWorkbook(taxWorkbookPath),
    },
  )
  // Any other mode ends the check early, and the tax path makes the tax copy a required part of
  // the comparison.
  const run = { source_tax_path: taxWorkbookPath, data_source_mode: 'salary-workbook' }
  insertRow(business.db, 'monthly_payroll_runs', sampleRunRow(run))

  const job = { workbookMonth: MARCH, salaryWorkbookPath, taxWorkbookPath }
  const corrected = workbook('更正', (row) => {
    row[NET_PAY] = 4870
  })
  // Net pay before tax: 4385 - 15 = 4370. Only 实发 is reported, because the tax on paper is taken
  // from the tax file and is 15 on both sides.
  const untaxed = workbook('未写个税', (row) => {
    row[24] = 0
    row[NET_PAY] = 4385
  })
  // The digest differs here but no amount does, so this gets past the comparison of contents and
  // must pass on the amounts.
  const retitled = workbook('新标题', (_, title) => {
    title[0] = '三月工资'
  })
  // The last two rows pass although the net pay is wrong: 遗补 alone leaves the people in service
  // out, and February has no run to compare with.
  const refusals: [changes: object, difference: string | undefined][] = [
    [{}, undefined],
    [{ salaryWorkbookPath: retitled }, undefined],
    [{ salaryWorkbookPath: corrected }, '王文华的实发，工资表是 4,870.00，报账是 4,370.00'],
    [{ salaryWorkbookPath: untaxed }, '王文华的实发，工资表是 4,385.00，报账是 4,370.00'],
    [{ taxWorkbookPath: taxFile('新', 20) }, '王文华的个税，工资表是 20.00，报账是 15.00'],
    [{ salaryWorkbookPath: corrected, onlySheetCandidates: ['遗补'] }, undefined],
    [{ salaryWorkbookPath: corrected, workbookMonth: { year: 2025, month: 2 } }, undefined],
  ]
  for (const [changes, difference] of refusals) {
    const check = assertPaperMatchesRun({ ...job, ...changes })
    if (difference)
      await assert.rejects(check, {
        message: `工资表没有打印，它和2025年3月的报账记录不一致：${difference}。请重新点“工资报账”生成后再打印`,
      })
    else await check
  }

  const [{ archivePath }] = listMonthlyPayrollSourceVersions(business.db, MARCH)
  const wrong = { ...job, salaryWorkbookPath: corrected }
  // An outdated run is not a valid one, so even the wrong workbook goes through.
  updateRow(business.db, 'monthly_payroll_runs', 1, { is_outdated: 1 })
  await assertPaperMatchesRun(wrong)
  // The run has to be valid again, or the next call would pass for the old reason and not because
  // the copy is gone.
  updateRow(business.db, 'monthly_payroll_runs', 1, { is_outdated: 0 })
  rmSync(String(archivePath))
  await assertPaperMatchesRun(wrong)
})
