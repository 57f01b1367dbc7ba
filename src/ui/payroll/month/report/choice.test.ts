/*
 * Drives the running app with a month that was generated twice, and checks which run is on view
 * and which one reaches the printer while answers are held back. The tests share one app and page,
 * so the run, tab and printer that one leaves behind are where the next begins. A held channel
 * lets a test act in the middle of a load or a print, until it calls the release.
 */
import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import { startTestApp, type TestApp } from '../../../../../tests/support/app.ts'
import { controlsOf, holdRequests, nextAnswer } from '../../../../../tests/support/controls.ts'
import { generateMonth, prepareMonth, SAMPLE_DAY } from '../../../../../tests/support/month.ts'
import { readPdfPages } from '../../../../../tests/support/printers.ts'

const SUMMARY = '工资汇总'

let app: TestApp

/** Two runs of one month: the first pays 5,370 yuan, the second a thousand more. */
before(async () => {
  app = await startTestApp({ now: SAMPLE_DAY })
  const input = await prepareMonth(app)
  await generateMonth(app, input)
  // Raises the pay between the two runs, so the printed total tells them apart: 5370 is run 1, and
  // 5370 + 1000 = 6370 is run 2.
  await app.sql('UPDATE 在职工资 SET 岗位工资 = 岗位工资 + 1000')
  await generateMonth(app, input)
})
after(() => app?.stop())

const { press, see } = controlsOf(() => app.page, { exact: true })
/**
 * `hasText` matches part of a text, so #1 would also find #10; two runs keep it clear.
 */
const run = (id: 1 | 2) => app.page.locator('tbody', { hasText: `#${id}` })
const open = (id: 1 | 2) => run(id).getByRole('button', { name: '查看', exact: true }).click()
const openTab = (name: string) => app.page.getByRole('tab', { name, exact: true }).click()

async function printedText() {
  await see('报表已发送到打印机')
  const [page] = await readPdfPages(app.printed.at(-1)?.pdf as Uint8Array)
  return page.text
}

test('the newest report opens, also for who comes back before the runs have been read', async () => {
  await app.page.reload()
  const release = await holdRequests(app.page, 'monthly-payroll:list-runs')
  for (const page of ['工资业务', '工资数据', '工资业务']) await press(page)
  await release()
  await openTab(SUMMARY)
})

test('what was on view when 打印当前视图 was pressed is printed, whatever is opened meanwhile', async () => {
  await openTab(SUMMARY)
  // Held so that run 1 can be opened while the print of run 2 is still under way. 6370 shows that
  // the print kept to run 2.
  const release = await holdRequests(app.page, 'import-watcher')
  await press('打印当前视图')
  await open(1)
  await see('已打开历史报表视图')
  await release()
  assert.match(await printedText(), /6370/)
})

test('a run is shown as chosen at once, and until its report is there no other can be printed', async () => {
  await openTab(SUMMARY)
  const release = await holdRequests(app.page, 'monthly-payroll:get-run-report')
  await open(2)
  await run(2).and(app.page.locator('[aria-current]')).waitFor()
  // Not awaited here, because the press is meant to be pending while the report of run 2 is still
  // held.
  const printing = press('打印当前视图')
  await release()
  await printing
  assert.match(await printedText(), /6370/)
})

test('全部打印 goes on when the run on view is opened again meanwhile', async () => {
  await open(2)
  await see('已打开历史报表视图')
  await app.page.getByText('打印设置', { exact: true }).click()
  await app.page.getByRole('combobox', { name: '票据打印机' }).click()
  await app.page.getByRole('option', { name: '凭证打印机' }).click()
  // In the order in which printing reaches them: the first holds up the salary sheets, the second
  // the page count for the vouchers. The progress texts below follow the same order.
  const held = ['monthly-payroll:print-salary-html', 'monthly-payroll:salary-print-page-summary']
  const releases = await Promise.all(held.map((channel) => holdRequests(app.page, channel)))
  await press('全部打印')
  for (const [index, release] of releases.entries()) {
    await see([/第 1 项/, /正在打印报销凭证/][index])
    // Set up before the click, or the answer could pass unnoticed.
    const opened = nextAnswer(app.page, 'monthly-payroll:get-run-report')
    await open(2)
    await opened
    await release()
  }
  await see(/已发送 \d 项到打印机/)
})
