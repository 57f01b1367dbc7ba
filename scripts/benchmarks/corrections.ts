/** A yearly raise changes everybody: the comparison of the brief, and its drawer. */

import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { previewSalaryBrief } from '../../src/main/adjustments/corrections/salary-brief.ts'
import { transact } from '../../src/main/app/database/index.ts'
import { readExternalWorkbook } from '../../src/main/workbooks/index.ts'
import { startTestApp } from '../../tests/support/app.ts'
import { openBusiness } from '../../tests/support/business.ts'
import { salaryBriefBytes } from '../../tests/support/corrections.ts'
import { inventSchool, storeSchool } from '../../tests/support/school.ts'
import { median, ratioOf, report, timeOf } from '../measure.ts'

/** Of so many people 2,000 and 50 are in service. */
const [LARGE, SMALL] = [2393, 60]

await using business = await openBusiness()
const filePath = join(business.root, '简表.xlsx')
await writeFile(
  filePath,
  salaryBriefBytes(await transact((db) => storeSchool(db, inventSchool(LARGE)))),
)
/**
 * The comparison has to end before the drawer is measured, because drawerMs writes other workbooks
 * to the same path.
 */
const comparison = await ratioOf(
  () => previewSalaryBrief({ filePath }),
  async () => {
    await readExternalWorkbook(filePath)
    // Both tables are read whole, in addition to the workbook.
    for (const table of ['在职工资', '人事信息']) business.db.all(`SELECT * FROM ${table}`)
  },
)
report('comparison ÷ reading workbook and tables', comparison, 2)

await using app = await startTestApp()
await app.login()
// Two differences a person: 2,000 in service give 4,000, and 50 give 100. Forty times the rows may
// take at most three times as long.
report('drawer of 4,000 differences ÷ of 100', (await drawerMs(LARGE)) / (await drawerMs(SMALL)), 3)

async function drawerMs(size: number) {
  const button = (name: string | RegExp) => app.page.getByRole('button', { name, exact: true })
  // The workbook is made from the very school that was just stored in the app, so the people in
  // both are the same.
  await writeFile(filePath, salaryBriefBytes(await app.storeSchool(inventSchool(size))))
  const times: number[] = []
  for (let round = 0; round < 5; round++) {
    // Each round opens one file dialog, so one answer is queued for it.
    await app.queueDialogs(filePath)
    await app.page.reload()
    for (const name of ['工资数据', '调资']) await button(name).click()
    // Hovering waits until the button is visible and at rest without pressing it, which keeps that
    // wait out of the time.
    await button('选择文件').hover()
    times.push(
      await timeOf(async () => {
        await button('选择文件').click()
        await app.page.waitForFunction(() =>
          document.querySelector('.el-drawer .long-table tbody tr'),
        )
      }),
    )
  }
  return median(times)
}
