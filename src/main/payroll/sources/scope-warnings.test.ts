/*
 * Checks the warnings that come with inspecting a month's sources, using real workbook files and a
 * database that both tests share. Each test sets the clock, writes a workbook for some month and
 * compares the messages for March 2025. The second test builds up state step by step, so its
 * statements can't be reordered.
 */
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import path from 'node:path'
import { after, beforeEach, test } from 'node:test'
import { openBusiness } from '../../../../tests/support/business.ts'
import { inventSchool, storeSchool } from '../../../../tests/support/school.ts'
import { salarySheets } from '../../../../tests/support/source-files.ts'
import { workbookBytes } from '../../../../tests/support/workbooks.ts'
import { setNow } from '../../app/clock.ts'
import { insertRow } from '../../app/database/index.ts'
import { inspectMonthlyPayrollSourcePeriods } from './periods.ts'
import { parseSalaryWorkbook } from './salary-workbook.ts'
import { registerMonthlyPayrollSources } from './versions.ts'

const MARCH = { year: 2025, month: 3 }
/**
 * Date counts months from 0, so 2 is March and 3 is April.
 */
const [MARCH_10, APRIL_2] = [new Date(2025, 2, 10), new Date(2025, 3, 2)]

const business = await openBusiness()
const { db } = business
after(() => business.close())
storeSchool(db)
// The second test moves the clock to April, so every test has to start from March again.
beforeEach(() => setNow(MARCH_10))

function workbookOf(month: number, ...titles: string[]) {
  // Named by month alone: a second call for the same month overwrites the earlier file.
  const file = path.join(business.root, `${month}月.xlsx`)
  const sheets = salarySheets(inventSchool(3, { year: 2025, month }))
  // Replaces just the first row of the sheet; without titles the generated one stays.
  if (titles.length) sheets.公办在职[0] = titles
  writeFileSync(file, workbookBytes(sheets))
  return file
}
const warningsFor = async (salaryWorkbookPath?: string) =>
  (await inspectMonthlyPayrollSourcePeriods({ ...MARCH, salaryWorkbookPath })).warnings ?? []

test("another month's salary workbook is told by its title", async () => {
  assert.deepEqual(await warningsFor(workbookOf(3)), [])
  const [warning, ...others] = await warningsFor(workbookOf(2))
  assert.match(warning, /^工资表“2月\.xlsx”.*标题写的是2025年2月，本次处理的是2025年3月/)
  assert.deepEqual(others, [])

  // The month of a pay standard in a note of its own raises no warning, but written into the
  // title's cell it is listed beside the title's month.
  const note = '按2024年9月工资标准执行'
  assert.deepEqual(await warningsFor(workbookOf(3, '教职工工资表', note, `（${note}）`)), [])
  const [old] = await warningsFor(workbookOf(3, `2025年2月工资表（${note}）`, note))
  assert.match(old, /标题写的是2025年2月、2024年9月，/)
})

test('a month that was left open can be processed later, with what differs then', async () => {
  setNow(APRIL_2)
  await assert.rejects(warningsFor(), /只能处理当月业务，请切回2025年4月/)
  // An outdated run that is not archived is what makes March count as left open.
  insertRow(db, 'monthly_payroll_runs', { ...MARCH, is_outdated: 1 })
  const salaryWorkbookPath = workbookOf(3)
  const salary = await parseSalaryWorkbook(salaryWorkbookPath)
  // Makes this workbook the current version of March, which the April file is then compared with.
  await registerMonthlyPayrollSources({ ...MARCH, salaryWorkbookPath }, { salary })
  const late = /^2025年3月还没有月结.*日期是3月31日/
  assert.match((await warningsFor(salaryWorkbookPath)).join('\n'), late)
  const [title, other, last] = await warningsFor(workbookOf(4))
  assert.match(title, /标题写的是2025年4月/)
  assert.match(other, /^工资表“4月\.xlsx”不是2025年3月上次生成时用的那一份/)
  assert.match(last, late)

  // Archiving the run closes March, so the same request is refused again.
  db.exec(`UPDATE monthly_payroll_runs SET archived_at = '2025-04-02'`)
  await assert.rejects(warningsFor(), /只能处理当月业务/)
})
