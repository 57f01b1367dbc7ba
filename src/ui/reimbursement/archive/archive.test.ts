/*
 * Drives the archive of reimbursed invoices through a real page and checks what reaches the
 * printer, the screen and the stored data. One app and four batches are set up on load and shared,
 * so the tests depend on their order: a later one sees the settings, push results and reverted
 * batches that earlier ones left. Most tests start with `openArchive`, which reloads the page, and
 * printing is judged by the PDF the app recorded.
 */
import assert from 'node:assert/strict'
import { rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { after, test } from 'node:test'
import { startTestApp } from '../../../../tests/support/app.ts'
import { controlsOf, holdRequests, nextAnswer } from '../../../../tests/support/controls.ts'
import { askReimbursement, reimburseInvoices } from '../../../../tests/support/invoices.ts'
import { SAMPLE_DAY } from '../../../../tests/support/month.ts'
import { readPdfPages } from '../../../../tests/support/printers.ts'
import { closeToasts, readToast } from '../../../../tests/support/toasts.ts'
import type { PortalPayRecord } from '../../../shared/reimbursement/portal-records.ts'

const PROFILES = 'reimbursement.print.layoutProfiles'

const app = await startTestApp({ now: SAMPLE_DAY })
after(() => app.stop())
await app.login()
await app.storeSchool()
const { page } = app

/**
 * Nothing is written at this path, so opening the original outside the app must fail.
 */
const original = path.join(app.instance.dataRoot, 'invoice_files', '原件.ofd')
const priced = (amount: number) => ({ total_amount: amount, pay_amount: amount })
/**
 * A hundred rows force the papers onto several pages; unlike names let a test find a lost or
 * repeated row.
 */
const long = await reimburseInvoices(
  app,
  '2024-03-04',
  Array.from({ length: 100 }, (_, index) => ({ payee_name: `第${index + 1}商店`, notes: '内部' })),
)
/**
 * Two subjects, so the voucher has two lines and a total of 1234.50.
 */
const short = await reimburseInvoices(app, '2024-03-05', [
  priced(1000),
  { ...priced(234.5), reimbursement_subject: '差旅费' },
])
const earlier = await reimburseInvoices(app, '2024-02-05', [{}])
/**
 * Pays an installment of 30, so the invoice is not finished and the batch counts none as fully
 * reimbursed.
 */
const partial = await reimburseInvoices(app, '2024-03-06', [{}], 30)

const { button, press, see } = controlsOf(() => page)
const showTab = (name: string) => page.getByRole('tab', { name }).click()

async function select(batchNo: string) {
  await page.getByRole('button', { name: batchNo }).click()
  await see(`当前批次：${batchNo}`)
}

/**
 * March has three batches, the fourth being in February. A test that runs after one was reverted
 * must pass its own count.
 */
async function openArchive(count = '3 批') {
  await page.reload()
  await press('报账业务')
  await press('已报发票')
  await see('暂无已报销批次')
  // Waiting for the empty text first makes sure that the count below comes from the chosen month.
  await enter(page.getByPlaceholder('选择年月'), '2024-03')
  await see(count)
}

async function openPapers(batchNo: string) {
  await openArchive()
  await select(batchNo)
  await press('查看报表')
}

/**
 * Leaving the box with Tab commits the value; filling alone does not end the editing.
 */
async function enter(box: ReturnType<typeof page.locator>, text: string) {
  await box.fill(text)
  await box.press('Tab')
}

const calibrate = (name: string, text: string) =>
  enter(page.getByRole('spinbutton', { name }), text)

async function choose(label: string, option: string) {
  await page.locator('.el-select', { has: page.getByRole('combobox', { name: label }) }).click()
  await page.getByRole('option', { name: option }).click()
}

/** Presses the print button, and answers the toast that tells how it went. */
async function pressPrint() {
  // Otherwise the toast of an earlier print could be taken for the answer to this one.
  await closeToasts(page)
  await page.getByRole('button', { name: '打印当前表' }).last().click()
  return readToast(page)
}

async function print() {
  assert.equal(await pressPrint(), '已发送到打印机')
  // The app records every print, so the last entry is the one just confirmed.
  const [{ printerName, pdf }] = app.printed.slice(-1)
  return { printerName, pages: await readPdfPages(pdf) }
}

/**
 * Changes the stored reports of all batches, so a test must put the name back for those after it.
 * A page shows it only after loading again.
 */
const renameUnit = (name: string) =>
  app.sql(
    `UPDATE reimbursement_batch SET report_json = json_set(report_json, '$.unitName', ?)`,
    name,
  )

test('the voucher is one page of nothing but its fields, also when it is shown smaller', async () => {
  await page.setViewportSize({ width: 1100, height: 720 })
  await renameUnit('澄阜县青禾镇第二中心实验小学')
  await openPapers(short.batchNo)
  await showTab('报销凭证')
  await choose('票据打印机', '凭证打印机')
  const { printerName, pages } = await print()
  // One size in the list also proves that there is just one page.
  assert.deepEqual(
    [printerName, ...pages.map(({ widthMm, heightMm }) => [widthMm, heightMm].map(Math.round))],
    ['凭证打印机', [230, 132]],
  )
  // The total stands on the voucher three times, in words and in figures.
  const amounts = '壹仟贰佰叁拾肆元伍角整¥1,234.50'.repeat(3)
  // The fields follow each other without gaps: “202435” is 2024, 3 and 5, the day of the batch.
  assert.equal(
    pages[0].text,
    `澄阜县青禾镇第二中心实验小学202435${amounts}办公费1000差旅费234.5汇总1234.5`,
  )
  // The long name is set in a smaller size to stay within its field.
  assert.match(`${await page.locator('[data-field=unit]').getAttribute('style')}`, /7\.5pt/)

  // Moves the fields 30 mm sideways, so that text leaves the paper and the print is refused.
  await calibrate('横向偏移 mm', '30')
  assert.match(await pressPrint(), /凭证有文字超出固定栏位或纸张/)
  await press('恢复本项推荐值')
  // Eighteen characters are too many even for the smaller size, so with the offset restored the
  // name alone causes the refusal.
  await renameUnit('校'.repeat(18))
  await openPapers(short.batchNo)
  await showTab('报销凭证')
  assert.match(await pressPrint(), /凭证有文字超出固定栏位或纸张/)
  // Both refused prints stopped before the printer: only the first one was recorded.
  assert.equal(app.printed.length, 1)
  await renameUnit('青禾小学')
})

// The scale of 65 set for the short batch is saved, which is why the long one prints afterwards
// without another calibration.
test('the import table is refused until it is scaled down', async () => {
  await openPapers(short.batchNo)
  await showTab('导入用')
  assert.match(await pressPrint(), /报表内容超出纸张宽度或上边界/)
  await calibrate('最终缩放 %', '65')
  assert.match((await print()).pages[0].text, /^导入用电子表格.*234\.50/)

  await openPapers(long.batchNo)
  await showTab('导入用')
  // Pages are joined first, so a row counts wherever it was placed; the filter names the lost
  // payees if there are any.
  const printed = (await print()).pages.map(({ text }) => text).join('')
  const isPrinted = ({ payeeName }: { payeeName: string }) => printed.includes(payeeName)
  assert.deepEqual(
    long.detailRows.filter((row) => !isPrinted(row)),
    [],
  )
})

test('every detail row is printed once, and each paper keeps its calibration', async () => {
  await openPapers(long.batchNo)
  await calibrate('最终缩放 %', '50')
  // At half size the hundred rows fit on two pages of the full sheet.
  assert.equal((await print()).pages.length, 2)
  await choose('纸张', '顶部')
  // Ten rows to a page: the total would be alone on the eleventh.
  await calibrate('上下边距 mm', '16')
  const texts = (await print()).pages.map(({ text }) => text)
  // Each page has to repeat the title and the column heads, whatever rows it holds.
  for (const text of texts)
    assert.match(text, /^青禾小学3月份报账明细表序号收款人记账科目金额\d+第/)
  const rows = long.detailRows.map(({ seq, payeeName }) => `${seq}${payeeName}办公费100.00`)
  // With the heads cut off, the joined pages must equal the rows in order and one total, 100 ×
  // 100.00 = 10000.00. A lost, doubled or swapped row breaks the equality.
  assert.equal(
    texts.map((text) => text.replace(/^.*?金额/, '')).join(''),
    `${rows.join('')}合计10000.00`,
  )

  await openPapers(long.batchNo)
  // Loading again shows the smaller paper with its own 100%, and the full sheet below still has
  // its 50%: neither calibration overwrote the other.
  await see('第 1 / 11 页 · 顶部 210×130 mm 裁剪 · 100%')
  // The next test writes over what this saves.
  await Promise.all([nextAnswer(page, 'settings:set'), choose('纸张', '整张')])
  await see('第 1 / 2 页 · A4 · 50%')
})

test('damaged print settings refuse every print and stay as they are', async () => {
  // The text is cut off in the middle, so it cannot be parsed. It stays in the store, and no later
  // test prints.
  await askReimbursement(app, 'settings:set', PROFILES, '{"version":')
  await openPapers(short.batchNo)
  await see('重新读取设置')
  assert.ok(await page.getByRole('spinbutton', { name: '最终缩放 %' }).isDisabled())
  assert.match(await pressPrint(), /报账打印设置无效/)
  // Showing the papers and trying to print must not replace the damaged text with defaults.
  assert.equal(await askReimbursement(app, 'settings:get', PROFILES), '{"version":')
})

test('an original is previewed, and one that cannot be opened says so', async () => {
  // Only the invoice of 1000 gets a path, so the batch has one row with an original and one
  // without.
  await app.sql('UPDATE invoice SET file_path = ? WHERE pay_amount = 1000', original)
  await openArchive()
  await select(short.batchNo)
  const rows = page.locator('.long-table tbody tr:visible')
  await rows.first().getByText(short.batchNo).click()
  await see('该发票没有原件')
  await rows.last().getByText(short.batchNo).click()
  await see('OFD 文件暂不支持内置预览')
  await press('外部打开')
  await see('打开文件失败: ')
})

test('only the batch or month that was chosen last can be acted on', async () => {
  const asksAbout = (batchNo: string) => see(`确认要撤销批次 ${batchNo} 吗`)
  await openArchive()
  await see(`当前批次：${partial.batchNo}`)
  // Keeps the invoices of the next batch waiting until `showInvoices` is called, so the button is
  // pressed while the list is still out.
  const showInvoices = await holdRequests(page, 'listArchived')
  await page.getByRole('button', { name: short.batchNo }).click()
  await press('撤销该批')
  // The question must name the batch just chosen, not the one whose invoices were shown before.
  await asksAbout(short.batchNo)
  await press('取消')
  await showInvoices()

  // The place is measured beforehand because a mouse click at coordinates does not wait for the
  // button to be usable, as a locator's click would. It lands while the new month is still being
  // loaded.
  const { x, y } = (await button('撤销该批').boundingBox()) ?? assert.fail()
  const showMonth = await holdRequests(page, 'listBatches')
  await enter(page.getByPlaceholder('选择年月'), '2024-02')
  await page.mouse.click(x + 9, y + 9)
  await showMonth()
  // Once the month has arrived, the question is about the February batch; the click made in
  // between must not have led to one about a March batch.
  await press('撤销该批')
  await asksAbout(earlier.batchNo)
})

test('a batch that may be in the portal is not pushed again unasked', async () => {
  await openArchive()
  await select(short.batchNo)
  // `success: false` is not proof that nothing arrived, so the page has to ask before it sends
  // again.
  const unknown = { batchNo: short.batchNo, success: false, message: '结果不明' }
  await askReimbursement(app, 'reimbursement:markBatchImportPushResult', unknown)
  await press('推送报账')
  await see('本批次已经推送过或结果未确认')
  // Cancelling leaves the earlier result and its message on display.
  await press('取消')
  await see('推送失败')
  await see('结果不明')
})

test('after a restore, a batch that knows of no push is asked about too', async (t) => {
  const marker = path.join(app.instance.userDataRoot, 'last-business-restore.json')
  // The marker alone makes the page doubtful: the batch opened here was never marked as pushed,
  // and both pushing and reverting must ask.
  writeFileSync(marker, JSON.stringify({ restoredAt: '2024-03-20T08:00:00.000Z' }))
  // Without this, the tests that follow would be asked about the restore as well.
  t.after(() => rmSync(marker))
  await openArchive()
  await press('推送报账')
  await see('恢复过备份，无法确定本批次是否推送过')
  await press('取消')
  await press('撤销该批')
  await see('恢复过备份，无法确定该批次是否推送过')
})

test('a batch of one installment lists no invoice, and is reverted', async () => {
  await openArchive()
  await see(`当前批次：${partial.batchNo}`)
  await see('已报完 0 张发票')
  await press('撤销该批')
  // The confirming word is accepted with spaces around it.
  await page.locator('.el-message-box input').fill(' OK ')
  await press('确认撤销')
  await see('已撤销 1 条报账记录')
  // What remains of March is the long and the short batch: 100 + 2 invoices, and 10000 + 1234.50 =
  // 11234.50.
  await see('已报完 102 张发票，支付总额 ¥11234.50')
})

test('a wipe empties the panels that are kept, and the recycle bin brings the batches back', async () => {
  await askReimbursement(app, 'crud:insert', 'bankAccount', { payee_name: '顾明山' })
  // Two batches, since the test before reverted the one with the installment.
  await openArchive('2 批')
  // Visiting the panel first gives it an account to show, so the later check can tell whether the
  // wipe emptied it.
  await press('银行账号')
  await see('顾明山')
  await press('已报发票')
  await press('设置 / 备份')
  await showTab('危险操作')
  await press('清空主要业务数据')
  await press('执行清空')
  await page.locator('.el-message-box input:visible').fill('确认清空')
  await press('执行')
  await see('暂无已报销批次')
  // The settings still lie over the tabs.
  await page.getByText('银行账号', { exact: true }).first().dispatchEvent('click')
  // Waits for the text to be in the page, not to be visible, because the settings cover it.
  await page.getByText('还没有银行账号').waitFor({ state: 'attached' })
  // With the business data gone, the unit settings may be changed again.
  assert.equal((await app.request('unit-settings:lock-state')).locked, false)

  const [wipe] = await app.request('recycle-bin:list-batches')
  await app.request('recycle-bin:restore-batch', wipe.id)
  // Preparing a push reads the batch back from the store, so the two amounts show that its
  // invoices returned along with it.
  const { records } = await askReimbursement(
    app,
    'reimbursement:prepareBatchImportPush',
    short.batchNo,
  )
  assert.deepEqual(
    records.map(({ pay_sum_amt }: PortalPayRecord) => pay_sum_amt),
    ['1000.00', '234.50'],
  )
})
