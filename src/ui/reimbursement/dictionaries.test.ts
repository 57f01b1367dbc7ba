/*
 * Drives the pages of bank accounts and subjects in one running app and checks the outcome on
 * screen and in the database. The tests share the app, its page and its rows, so they need their
 * order: each starts on the tab and with the data that the former one left. The account renamed to
 * 李思 in the first test is edited in the second, and the export counts the three accounts that
 * remain. From the subject test on, the subject tab stays open.
 */
import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import { startTestApp, type TestApp } from '../../../tests/support/app.ts'
import { controlsOf, holdRequests } from '../../../tests/support/controls.ts'
import { askReimbursement } from '../../../tests/support/invoices.ts'
import { readPdfPages } from '../../../tests/support/printers.ts'
import { closeToasts } from '../../../tests/support/toasts.ts'

let app: TestApp

before(async () => {
  app = await startTestApp()
  await app.login('reimbursement')
  await app.page.reload()
  await press('报账业务')
})
// The app is absent when starting it has failed.
after(() => app?.stop())

/**
 * The page is passed as a function, because `app` is still unset when this line runs.
 */
const { press, see } = controlsOf(() => app.page, { exact: true })
/**
 * Restricted to visible rows, so that a hidden table still in the document is not counted.
 */
const rows = () => app.page.locator('.long-table tbody tr:visible')
const dialog = () => app.page.getByRole('dialog')

async function save(fields: Record<string, string>) {
  // Fields that are not named keep their text, so after a refusal a test passes only what it
  // corrects.
  for (const [label, text] of Object.entries(fields))
    await dialog().getByLabel(label, { exact: true }).fill(text)
  await press('保存')
}

test('bank accounts are added, searched, changed and deleted', async () => {
  await see('新增发票')
  await press('银行账号')
  await see('还没有银行账号')
  // Written behind the page's back: the total of 4 further down, these three and 张三, shows that a
  // save loads the list anew.
  await app.sql(`
    INSERT INTO bank_account (payee_name, payee_bank, payee_account)
    VALUES ('李四', 'ABC 银行', '002'), ('王五', NULL, '003'), ('赵六', NULL, '004')`)
  await press('新增')
  // An account of blanks counts as empty.
  await save({ 收款人: '张三', 账号: ' ' })
  await see('收款人和账号不能为空')
  await save({ 账号: '002' })
  await see('新增失败: 该账号已存在')
  await save({ 账号: '6200000000000000011' })
  await see('共 4 条')
  await press('新增')
  // The space inside does not make it another account than 003 of 王五.
  await save({ 收款人: '王五小店', 账号: '0 03' })
  await see('新增失败: 该账号已存在，收款人是“王五”')
  await press('取消')
  await rows().filter({ hasText: '赵六' }).getByText('删除').click()
  await see('共 3 条')

  // Finds 李四 by the bank “ABC 银行”, whatever the case. The single row at the end shows that the
  // search outlasts the change of tabs and the save.
  await app.page.getByPlaceholder('搜索收款人').fill('abc')
  await press('记账科目')
  await press('银行账号')
  await press('编辑')
  await save({ 收款人: '李思' })
  await see('李思')
  assert.equal(await rows().count(), 1)
})

test('a correction leaves alone what changed meanwhile, unless it was told of it', async () => {
  const accountOfLi = () =>
    app.sql(`SELECT payee_bank, payee_account FROM bank_account WHERE payee_name = '李思'`)
  await press('记账科目')
  // Changed while another tab is open; coming back must show 2222.
  await app.sql(`UPDATE bank_account SET payee_account = '2222' WHERE payee_name = '李思'`)
  await press('银行账号')
  await see('2222')
  await press('编辑')
  // Both columns change behind the open form, but the form then edits only the bank, so only the
  // bank is in conflict.
  await app.sql(`
    UPDATE bank_account
    SET payee_bank = 'ABC 城东支行', payee_account = '3333'
    WHERE payee_name = '李思'`)
  await save({ 开户行: 'ABC 城西支行' })
  await see(/“开户行”已改为“ABC 城东支行”，所以没有保存/)
  assert.deepEqual(await accountOfLi(), [{ payee_bank: 'ABC 城东支行', payee_account: '3333' }])
  // The same press now succeeds, as the newer bank has been shown. The account stays 3333 although
  // the form was opened with 2222, because only changed fields are written.
  await press('保存')
  await see('ABC 城西支行')
  assert.deepEqual(await accountOfLi(), [{ payee_bank: 'ABC 城西支行', payee_account: '3333' }])
})

test('a form that is being saved takes no typing, and afterwards goes on where it was', async () => {
  const { keyboard } = app.page
  await press('新增')
  await dialog().getByLabel('收款人').fill('钱七')
  await dialog().getByLabel('账号').fill('55')
  // Takes the account 55 first, so that the save below is refused and the form stays open.
  await app.sql(`INSERT INTO bank_account (payee_name, payee_account) VALUES ('孙八', '55')`)
  const answer = await holdRequests(app.page, 'bankAccount')
  await keyboard.press('Enter')
  // While the answer is held back, the 9, Escape and the click on 取消 must all be without effect.
  // `force` sends the click without waiting for the button to be ready for it.
  await keyboard.type('9')
  await keyboard.press('Escape')
  await dialog().getByText('取消').click({ force: true })
  await answer()
  await see('新增失败: 该账号已存在')
  // Goes to the field that had the focus: 55 becomes 556, where a 9 let through would have made it
  // 5596.
  await keyboard.type('6')
  await keyboard.press('Enter')
  await see('新增成功')
  // Also clears both rows away, which leaves the three accounts that the export expects.
  const added = await app.sql(`
    DELETE FROM bank_account
    WHERE payee_account LIKE '55%'
    RETURNING payee_account`)
  assert.deepEqual(
    added.map(({ payee_account }) => payee_account),
    ['55', '556'],
  )
})

test('an export maps itself when it is imported again', async () => {
  await press('导出')
  await see('已导出 3 条银行账号')
  await app.page.locator('.is-loading').first().waitFor({ state: 'detached' })
  // The file just exported becomes the answer to the next file dialog.
  await app.queueDialogs(app.opened[0])
  await press('导入')
  await press('选择文件')
  await press('下一步')
  await see('Excel 列名')
  assert.equal(await dialog().getByText('不映射').count(), 0)
  await press('下一步')
  await dialog().getByText('6200000000000000011').waitFor()
  await press('开始导入')
  // All three accounts exist already, so none is written.
  await see('导入成功，共写入 0 条记录，跳过 3 条')
  await dialog().waitFor({ state: 'hidden' })
})

test('a new subject comes last with its own summary, a common one first', async () => {
  await press('记账科目')
  await press('新增')
  await save({ 科目名称: '水费' })
  await see('新增失败: 该科目名称已存在')
  await save({ 科目名称: ' 图书费 ' })
  await see('共 30 条')
  // Found by the name without the blanks typed around it; 30 is the last place among 30 subjects.
  const [stored] = await app.sql(
    `SELECT sort_order, default_summary FROM account_subject WHERE name = '图书费'`,
  )
  assert.deepEqual(Object.values(stored), [30, '支付图书费'])

  const switchOf = (subject: string) =>
    rows()
      .filter({ hasText: `支付${subject}` })
      .locator('.el-switch')
  // Measured before the click, since the row then moves to the top and another takes its place.
  const { x, y } = (await switchOf('电费').boundingBox()) ?? assert.fail()
  await switchOf('电费').click()
  await rows().first().filter({ hasText: '支付电费' }).waitFor()
  // The second half of a double click meets the row that has moved there.
  const { mouse } = app.page
  await mouse.move(x + 9, y + 9)
  await mouse.down({ clickCount: 2 })
  await mouse.up({ clickCount: 2 })
  await switchOf('水费').click()
  await rows().first().filter({ hasText: '支付水费' }).waitFor()
  // Only the two switches aimed at have changed anything; the second half of the double click has
  // not.
  const common = await app.sql('SELECT name FROM account_subject WHERE is_common = 1')
  assert.deepEqual(common.map(({ name }) => name).sort(), ['水费', '电费'])
})

test('after a click on 保存 the focus is back on 编辑, wherever its row has gone', async () => {
  const row = rows().filter({ hasText: '手续费' })
  await row.getByText('编辑').click()
  await dialog().getByRole('spinbutton').fill('9')
  await press('保存')
  await row.getByText(/^9$/).waitFor()
  await row.locator('button:focus').waitFor()
})

test('the toast of a save begins where it stays, though the form is still fading', async () => {
  await closeToasts(app.page)
  await rows().filter({ hasText: '手续费' }).getByText('编辑').click()
  // Starts looking before the save and checks at every frame, so it catches the toast where it
  // first appears. An older toast would answer at once, hence `closeToasts`.
  const firstPlace = app.page.evaluate<number>(`new Promise((done) => {
    const look = () => {
      const toast = document.querySelector('.el-message')
      if (toast) done(toast.getBoundingClientRect().left)
      else requestAnimationFrame(look)
    }
    look()
  })`)
  await press('保存')
  assert.equal(await firstPlace, 8)
})

test('a button of the form pressed once more hits no row behind it, but an aimed press does', async () => {
  const { mouse } = app.page
  const chosen = app.page.locator('.long-table .current:visible')
  await rows().filter({ hasText: '手续费' }).getByText('编辑').click()
  const { x, y } = (await dialog().getByText('取消').boundingBox()) ?? assert.fail()
  await mouse.click(x + 9, y + 9)
  await dialog().waitFor({ state: 'hidden' })
  // Two more clicks, 4 and 8 pixels beside the first, as from a hand that slips a little.
  for (const slipped of [13, 17]) await mouse.click(x + slipped, y + 9)
  assert.match(await chosen.innerText(), /手续费/)
  // Moving away and back makes the next press an aimed one, which may choose the row behind.
  await mouse.move(x, y + 99)
  await mouse.click(x + 9, y + 9)
  assert.doesNotMatch(await chosen.innerText(), /手续费/)
})

test('the page is printed on the paper that the travel forms ask for', async () => {
  const [{ name }] = await askReimbursement(app, 'print:listPrinters')
  await app.page.evaluate(`document.body.insertAdjacentHTML('beforeend',
    '<p id="travel-print-page" hidden>@page { size: 240mm 140.5mm }</p>')`)
  // The blanks around the name must be dropped; without a name, as in the last line, printing is
  // refused.
  await askReimbursement(app, 'print:currentView', { printerName: ` ${name} ` })
  const [{ printerName, paper, pdf }] = app.printed
  assert.deepEqual([printerName, Math.round(paper.widthMm)], [name, 240])
  assert.match((await readPdfPages(pdf))[0].text, /记账科目/)
  await assert.rejects(askReimbursement(app, 'print:currentView', {}), /已取消打印/)
})
