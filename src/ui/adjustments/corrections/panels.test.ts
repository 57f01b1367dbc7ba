/*
 * Takes the correction panels through a real page and database: compare, tick, write and undo.
 * Each test starts its own app, which await using closes when the test ends, also by a failure.
 * The data is put into the database past the page, hence the reloads before the panels are opened.
 * The counts in the button labels show what a comparison has found and ticked.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { test } from 'node:test'
import { startTestApp } from '../../../../tests/support/app.ts'
import { controlsOf } from '../../../../tests/support/controls.ts'
import { pensionExportBytes, salaryBriefBytes } from '../../../../tests/support/corrections.ts'
import { storeSealedMonths } from '../../../../tests/support/history.ts'
import { SAMPLE_DAY } from '../../../../tests/support/month.ts'
import { inventSchool } from '../../../../tests/support/school.ts'
import { withDatabaseOf } from '../../../../tests/support/ten-years.ts'
import { transact } from '../../../main/app/database/index.ts'

test('调资: choose the brief, say who an unknown name is, write and undo', async () => {
  await using app = await startTestApp({ now: SAMPLE_DAY })
  const { page } = app
  const { button, see } = controlsOf(() => page)
  await app.login()
  const school = await app.storeSchool(inventSchool(4))
  await app.request('monthly-payroll:settings:set', { dataSourceMode: 'integrated' })
  // Renamed after the school was stored, so the brief written below carries a name that the stored
  // staff lack, and the dialog has to ask who it is.
  school.people[0].name = '王文桦'
  const file = join(app.root, '简表.xlsx')
  await writeFile(file, salaryBriefBytes(school))
  await app.queueDialogs(file)
  await page.reload()

  for (const name of ['工资数据', '调资', '选择文件']) await button(name).click()
  await page.getByRole('dialog').getByRole('combobox').click()
  await page.getByRole('option', { name: '王文华（建议）' }).click()
  await button('写入在职工资（4 项）').click()
  await page.getByRole('status').getByText('已按简表更新在职工资 2 人、4 项').waitFor()
  await button('撤销上次写入').click()
  await see('已撤销 4 行')
  // After the undo the same four items are on offer again, which shows that a new comparison has
  // run on the old amounts.
  await button('写入在职工资（4 项）').waitFor()
})

test('乡镇补贴核对 keeps a raise taken off over a look elsewhere, and adds the new year to the list below', async () => {
  await using app = await startTestApp({ now: '2025-12-20T09:00:00' })
  const { page } = app
  const { button, see } = controlsOf(() => page)
  await app.login()
  await app.storeSchool(inventSchool(4, { year: 2025, month: 12 }))
  await app.request('monthly-payroll:settings:set', { dataSourceMode: 'integrated' })
  await app.sql(`
    INSERT INTO 乡镇补贴 (姓名, 身份证号, 新标准, 执行时间, 人员状态)
    SELECT 姓名, 证件号码, 900, '2025.01', '在职' FROM 在职工资`)
  await page.reload()

  for (const name of ['工资业务', '乡镇补贴']) await button(name).click()
  await button('写入在职工资（2 人）').waitFor()
  // nth counts from zero: this unticks the second checkbox on the page, and the two ticked people
  // become one.
  await page.getByRole('checkbox').nth(1).click()
  await button('写入在职工资（1 人）').waitFor()
  // Leaving the module and coming back must not tick the removed person again.
  for (const name of ['工资数据', '工资业务']) await button(name).click()
  await button('写入在职工资（1 人）').waitFor()

  await see('2025.01')
  // The clock passes the turn of the year while the page stays open; the next comparison has to
  // list 2026.01.
  await app.setNow('2026-01-05T09:00:00')
  await button('重新比对').click()
  await see('2026.01')
})

test('调整房补 and 乡镇补贴核对: compare, write and undo', async () => {
  await using app = await startTestApp({ now: SAMPLE_DAY })
  const { button, see } = controlsOf(() => app.page)
  // The app is stopped while the sealed month is stored straight into its database, then started
  // again on the same data.
  await app.stop()
  await withDatabaseOf(app, () =>
    transact((db) => storeSealedMonths(db, 4, [{ year: 2024, month: 12 }])),
  )
  await app.restart()
  await app.login()
  const school = await app.storeSchool(inventSchool(4))
  await app.request('monthly-payroll:settings:set', { dataSourceMode: 'integrated' })
  await app.sql(
    `INSERT INTO 乡镇补贴 (姓名, 身份证号, 新标准) VALUES (?, ?, 500)`,
    school.people[0].name,
    school.people[0].idCard,
  )
  const file = join(app.root, '人员明细导出.xlsx')
  await writeFile(file, pensionExportBytes(school, 3300))
  await app.queueDialogs(file)
  await app.page.reload()

  for (const name of ['工资数据', '退休工资', '调整房补', '选择文件']) await button(name).click()
  await button('写入退休工资（1 人）').click()
  await see('700.00')
  await button('撤销上次写入').click()
  await see('已撤销 1 行')

  await app.page.reload()
  for (const name of ['工资业务', '乡镇补贴']) await button(name).click()
  await button('写入在职工资（1 人）').click()
  await see('已更新在职工资 1 人的其他一（乡镇补贴 + 边远补贴）')
  await button('撤销上次写入').click()
  await see('已撤销 1 行')
})
