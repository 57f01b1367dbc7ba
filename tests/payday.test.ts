/*
 * Drives a month's payroll work through the app's real window: starting the run from the
 * workbooks, printing, exporting, closing the month, reopening it and looking at it as another
 * user. One app, one page and one database serve the tests, which run in the order written and
 * build on what the earlier ones left behind. The differences confirmed in the third test let the
 * fourth go straight to a run, and the later tests print, close, outdate or hide that run or its
 * successor. A test run alone, or moved, would therefore meet another state. Where timing matters,
 * requests are held back until the test lets them go.
 */
import assert from 'node:assert/strict'
import { copyFileSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { startTestApp } from './support/app.ts'
import { controlsOf, holdRequests } from './support/controls.ts'
import { listRuns, prepareMonth, SAMPLE_DAY } from './support/month.ts'
import { readPdfPages } from './support/printers.ts'
import { inventSchool } from './support/school.ts'
import { toastsOf } from './support/toasts.ts'

/**
 * A name that looks like markup. The waits for it look for the literal text, so a place that put
 * it into the page as HTML would show just 甲 and the wait would time out.
 */
const NAME = '<b>甲</b>'
const app = await startTestApp({ now: SAMPLE_DAY })
after(() => app.stop())
const { page } = app
const school = inventSchool()
school.people[0].name = NAME
// The name stands both among the people and in the salary row. Both are changed before
// prepareMonth takes the school, so that workbook and person agree.
school.rows.在职工资[0].姓名 = NAME
const input = await prepareMonth(app, { school, mode: 'salary-workbook' })
await page.reload()

const { button, press, see } = controlsOf(() => page, { exact: true })
const openTab = (name: string) => page.getByRole('tab', { name, exact: true }).click()
const preview = page.frameLocator('[title="报表打印预览"]')
const pageRange = page.getByPlaceholder('全部，例如 1 或 1-3,5')

/**
 * Stops at the list of differences, before anything is confirmed, so that the caller can cancel or
 * write. It needs the page of the salary work to be open and all three sources to be in the
 * folder, as the text it waits for names 工资、社保、个税.
 */
async function reachDifferences() {
  await press('工资报账')
  await see('权威来源：工资表 Excel 兼容模式；本次将处理：工资、社保、个税')
  await press('确认并开始')
  await see('核对工资回写的完整差异')
}

/** A toast of the notice would come before the page's own, with the step's name in front. */
async function seeToldOnce(text: string) {
  // Attached is enough here: a toast may be covered or on its way out and still count.
  await toastsOf(page, text, { exact: true }).first().waitFor({ state: 'attached' })
  // Without exact, this also counts a toast that has the same text behind a prefix, which is how a
  // second telling by the notice would look.
  assert.equal(await toastsOf(page, text).count(), 1)
}

test('工资报账 goes by what lies in the folder when it is pressed', async () => {
  // Both answers are held so that the order is certain: the button is pressed, the login ends, the
  // tax file goes away, and the fresh look is answered last. The true in the text picks the look
  // that carries that argument.
  const lookAfresh = await holdRequests(page, '"import-watcher:get-status",true')
  const endLogin = await holdRequests(page, 'app:list-workflows')
  await page.reload()
  await press('工资业务')
  await press('工资报账')
  // The login ends with a quick look, which may not know of the newest files.
  await endLogin()
  const tax = input.taxWorkbookPath as string
  const elsewhere = join(app.root, '个税.xlsx')
  // The file leaves after the press but before the fresh look is let through. The confirmation
  // must then name 工资、社保 without 个税; an answer from the earlier look would still list it.
  renameSync(tax, elsewhere)
  await lookAfresh()
  await see('权威来源：工资表 Excel 兼容模式；本次将处理：工资、社保')
  // Put back because reachDifferences waits for a text that includes 个税.
  renameSync(elsewhere, tax)
  await press('返回检查')
})

test('differences are written neither when cancelled nor after a new file has come', async () => {
  await press('工资业务')
  await see('Excel：工资+社保+个税')
  await reachDifferences()
  await see(NAME)
  await press('取消')
  await seeToldOnce('已取消，未写入工资差异')

  await reachDifferences()
  const social = input.socialSecurityWorkbookPath as string
  // Gives a name such as 社保(1).xlsx, as a browser does for a second download. With the old file
  // removed, the source that was previewed is no longer the one in the folder, so the confirmation
  // has to be refused.
  const newer = social.replace('.xlsx', '(1).xlsx')
  copyFileSync(social, newer)
  rmSync(social)
  await press('确认全部差异并写入')
  await see('界面工资期或来源选择已变化，请重新预览')
  // Covers both ways out at once: neither the cancelled attempt nor the refused one has left a
  // run.
  assert.deepEqual(await listRuns(app), [])
})

test('a generation that fails is told once, and stays among the notices', async (t) => {
  // The trigger aborts the insert of the run with a message of its own, which lets the test check
  // that the database's words reach the user.
  await app.sql(`CREATE TRIGGER fail BEFORE INSERT ON monthly_payroll_runs
    BEGIN SELECT RAISE(ABORT, '磁盘不可写'); END`)
  // Runs even if the test fails; with the trigger left in place no later test could make a run.
  t.after(() => app.sql('DROP TRIGGER fail'))
  await reachDifferences()
  await press('确认全部差异并写入')
  await seeToldOnce('月度工资报账汇总生成 执行失败：磁盘不可写')
  await see('2 个提醒')
})

test('工资报账 makes a run, and each of its tabs shows its sheet', async () => {
  // No differences are asked about this time, because the test before has confirmed them and
  // failed only at storing the run.
  await press('工资报账')
  await press('确认并开始')
  await see(/：可发起月结。/)
  // These tabs show a print layout inside the preview frame, so a first table cell there proves
  // that the sheet has been drawn. The three further down are plain tables of the page itself.
  for (const tab of ['自动生成', '五险一金', '工资汇总', '退休房补', '遗属补助', '公办在职']) {
    await openTab(tab)
    await preview.locator('.print-profile-page td').first().waitFor()
  }
  // The loop has ended on 公办在职, so this looks for the name on that sheet.
  await preview.getByText(NAME).waitFor()
  for (const name of ['凭证', '补发工资', '保险导入']) {
    await openTab(name)
    await page.getByRole('table', { name, exact: true }).waitFor()
  }
})

test('全部打印 needs both printers and ignores a page range', async () => {
  await openTab('自动生成')
  // No printer has been chosen for the vouchers yet, and that alone keeps the button disabled.
  assert.ok(await button('全部打印').last().isDisabled())
  await page.getByText('打印设置', { exact: true }).click()
  await page.getByRole('combobox', { name: '票据打印机' }).click()
  await page.getByRole('option', { name: '凭证打印机' }).click()
  // A range of 1 would cut a sheet of two pages to one. The second item is checked below to have
  // kept both.
  await pageRange.fill('1')
  await press('全部打印')
  // Each print has a browser window of its own; a busy machine needs minutes for all of them.
  await see(/第 4 项，共 6 项/)
  await see(/已发送 6 项到打印机/)

  // Two characters tell the printers apart: 报表打印机 gives 报表 and 凭证打印机 gives 凭证. The order matters
  // as well, with the voucher as the fifth of six.
  const printers = app.printed.map(({ printerName }) => printerName.slice(0, 2))
  assert.deepEqual(printers, ['报表', '报表', '报表', '报表', '凭证', '报表'])
  assert.equal((await readPdfPages(app.printed[1].pdf)).length, 2)
  const vouchers = await readPdfPages(app.printed[4].pdf)
  assert.equal(vouchers.length, 2)
  for (const { widthMm, heightMm, text } of vouchers) {
    // Compared with a tolerance of 0.2 mm, since page sizes in a PDF are given in points and
    // seldom come out as whole millimetres.
    assert.ok(Math.abs(widthMm - 230) < 0.2 && Math.abs(heightMm - 132) < 0.2)
    assert.match(text, /元.*合计/)
    // Words of the window around the voucher must not get onto the paper.
    assert.doesNotMatch(text, /工资报账|打印|用途/)
  }
})

test('one voucher is printed alone', async () => {
  // Here the range does count: of the two vouchers printed before, page 2 is wanted.
  await pageRange.fill('2')
  await press('打印报销凭证')
  await see('已发送到打印机')
  // The six items of the test before have the indexes 0 to 5, so this print is number 6. An empty
  // rest proves that one page came out.
  const [voucher, ...others] = await readPdfPages(app.printed[6].pdf)
  assert.match(voucher.text, /退休房补/)
  assert.deepEqual(others, [])
})

test('a layout is previewed, stored for its printer, and exported', async () => {
  await openTab('工资汇总')
  await page.getByRole('spinbutton', { name: '最终缩放 %' }).fill('75')
  await page.keyboard.press('Enter')
  // The style attribute may be written with or without a space after the colon, so both spellings
  // are accepted. The 75 % typed above arrives as a scale of 0.75.
  await preview
    .locator('[style*="--print-scale:0.75"], [style*="--print-scale: 0.75"]')
    .first()
    .waitFor()
  const { reportProfiles } = await app.request('monthly-payroll:print-settings:get')
  // The key is the JSON text of a list that begins with the printer's name, so the same sheet can
  // have another layout on another printer.
  assert.equal(reportProfiles['["报表打印机","summary","small"]'].scalePercent, 75)
  await press('恢复推荐值')
  await see('A4 裁剪版（210×130） · 纵向 · 缩放 91%')
  await press('导出PDF')
  await see(/^工资表 PDF 已导出：/)
})

test('重出导入文件 makes a lost file again', async () => {
  const [run] = await listRuns(app)
  // Just the voucher's file is removed, and the message must name 凭证 as what was made again.
  rmSync(run.voucherImportPath as string)
  await press('重出导入文件')
  await see(/^已重出 凭证/)
})

test('a close that stopped half-way is withdrawn, and the month generated again', async () => {
  // Limited to updates of archived_at, so other changes to the run still pass. The close breaks
  // off when it marks the run, and the window then has to offer 撤销未完成月结.
  await app.sql(`CREATE TRIGGER fail BEFORE UPDATE OF archived_at ON monthly_payroll_runs
    BEGIN SELECT RAISE(ABORT, '磁盘已满'); END`)
  await press('月结')
  await press('确认月结')
  await see(/磁盘已满/)
  await app.sql('DROP TRIGGER fail')
  await press('刷新')
  await press('撤销未完成月结')
  await see(/^撤销 2025年3月 未完成的月结：/)
  await press('确认反月结')
  await see('已撤销未完成月结，请核对并重新生成报表')
  // Withdrawing leaves the run outdated. It has to be deleted and generated again before the month
  // can be closed, which the rest of this test does for the next one.
  await see(/：已过期。/)
  await press('删除')
  // The dialog's button has the same name as the one in the list, so the search is kept to the
  // dialog.
  await page.getByRole('dialog').getByRole('button', { name: '删除' }).click()
  await see('本月暂无报账记录。')

  await press('工资报账')
  await see('权威来源：工资表 Excel 兼容模式；本次将处理：工资、社保、个税')
  await press('确认并开始')
  await see(/：可发起月结。/)
})

test('the month is closed, still shows its workbook, and is opened again', async () => {
  await press('月结')
  await press('确认月结')
  await see(/^已月结 \d+ 个文件；工资数据已前滚至2025年4月/)
  await see('2025年3月已月结')
  assert.ok(await button('已月结').last().isDisabled())
  await press('查看')
  await see('已打开历史报表视图')
  await openTab('公办在职')
  // The closed month's sheet still shows the name, although the salary data has moved on to April.
  await preview.getByText(NAME).waitFor()

  await press('反月结')
  await press('确认反月结')
  await see('已反月结')
  // The button is called 已月结 while the month is closed; its old name shows that the month is open
  // again.
  await button('月结').last().waitFor()
})

test('switching back to a version outdates the run', async () => {
  await press('切回')
  await page.getByRole('dialog').getByRole('button', { name: '切回' }).click()
  await see(/：已过期——工资表源文件已切回历史版本/)
  assert.ok(await button('月结').last().isDisabled())
})

test('a run without snapshot and files leaves the view as it is, and can be deleted', async () => {
  // Written straight into the table with nothing but month and unit, so the run has neither a
  // snapshot nor exported files to show.
  await app.sql(
    `INSERT INTO monthly_payroll_runs (year, month, unit_full_name) VALUES (2025, 3, ?)`,
    school.unit.unitFullName,
  )
  await press('刷新')
  // 未复核 sets this record apart from the generated one, whose buttons have the same names.
  const bare = page.locator('tbody', { hasText: '未复核' })
  await bare.getByRole('button', { name: '查看' }).click()
  await see('这条历史记录没有可查看的报表快照，且导出文件不存在')
  // The report opened earlier must remain on view after the refusal.
  await see('报表视图')
  await bare.getByRole('button', { name: '删除' }).click()
  await page.getByRole('dialog').getByRole('button', { name: '删除' }).click()
  await bare.waitFor({ state: 'detached' })
})

test('the page keeps its month and report behind another item, and when the month turns', async () => {
  await press('绩效工资')
  // The clock passes into April while another page is shown; on return the view must still stand
  // on 2025年03月.
  await app.setNow('2025-04-01T08:00:00')
  await press('工资报账')
  await see('报表视图')
  assert.equal(await page.getByLabel('月份视图').inputValue(), '2025年03月')
  // Nobody has closed March, so it can still be finished.
  await button('工资报账').last().and(page.locator(':enabled')).waitFor()

  const result = page.getByRole('region', { name: '月度工资报账汇总生成' })
  // Waiting for the result first gives the count of 0 below its meaning: it was there for March
  // and is gone for April.
  await result.waitFor()
  await page.getByLabel('月份视图').click()
  await page.getByText('四月', { exact: true }).click()
  await see('2025年4月还没有报账记录')
  assert.equal(await result.count(), 0)
})

test('who may only look sees the report, and no button that would be refused', async () => {
  // Brings the clock back to the sample month, which the test before had left.
  await app.setNow(SAMPLE_DAY)
  await app.login('viewer')
  await page.reload()
  await press('工资业务')
  await preview.locator('.print-profile-page td').first().waitFor()
  // Two kinds of refusal are checked: these buttons remain visible but disabled, while those of
  // the next loop are not there at all.
  for (const name of ['工资报账', '月结', '打印当前视图', '全部打印', '导出PDF'])
    assert.ok(await button(name).last().isDisabled(), name)
  for (const name of ['刷新检测', '全部推送', '重出导入文件', '删除'])
    assert.equal(await button(name).count(), 0, name)
})

test('nothing starts from a workbook before it is read that the salary tables give the amounts', async () => {
  await app.login()
  await app.request('monthly-payroll:settings:set', { dataSourceMode: 'integrated' })
  await page.reload()
  // Collects the bodies of the requests from here on, so that the last check can tell whether a
  // workbook was worked on too early.
  const asked: string[] = []
  page.on('request', (request) => asked.push(request.postData() ?? ''))
  // As long as this answer is held, the page cannot know that the amounts come from the salary
  // tables. The button is pressed in just that gap.
  const answerMode = await holdRequests(page, 'monthly-payroll:settings:get')
  await press('工资业务')
  await see(app.instance.importFolder)
  await press('工资报账')
  await answerMode()
  await see(/权威来源：本地工资数据；/)
  // In this mode the print summary must not be prepared from a workbook, not even before the mode
  // was known.
  assert.doesNotMatch(asked.join(), /prewarm-print-summary/)
})
