/*
 * Drives the invoice page of a running app as a user would, and checks both what is shown and what
 * is stored. The tests share one app, one clock and one database and run in the order written, so
 * invoices of earlier tests are still there in later ones. For that reason each scene uses payees
 * of its own. `ask` works on the data behind the page, while holding requests back and clicking at
 * a chosen moment bring about the races that some tests are about.
 */
import assert from 'node:assert/strict'
import { existsSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { after, test } from 'node:test'
import type { Locator } from 'playwright-core'
import { startTestApp } from '../../../tests/support/app.ts'
import {
  controlsOf,
  endAutoSync,
  holdRequests,
  nextAnswer,
} from '../../../tests/support/controls.ts'
import {
  inventInvoice,
  PNG_BYTES,
  pdfBytes,
  registerBytes,
} from '../../../tests/support/invoice-files.ts'
import {
  askReimbursement,
  dropInvoiceFile,
  reimburseInvoices,
  sampleInvoice,
} from '../../../tests/support/invoices.ts'
import type { StoredRow, TableRow } from '../../shared/reimbursement/tables.ts'

/**
 * Expected texts depend on this day, such as the note that begins with 2024-03-20 and the batch
 * 20240320001.
 */
const app = await startTestApp({ now: '2024-03-20T07:00:00' })
after(() => app.stop())
await app.login()
await app.storeSchool()
const { page } = app

const archive = path.join(app.instance.dataRoot, 'invoice_files', '2024-03')
const ask = (action: string, ...values: unknown[]) => askReimbursement(app, action, ...values)
const store = (invoice: TableRow) => ask('crud:insert', 'invoice', invoice)
const invoicesOf = (keyword: string): Promise<StoredRow[]> =>
  ask('crud:search', 'invoice', { keyword })

const { button, press, see } = controlsOf(() => page)
/**
 * Looked up anew at each call, and the last one is taken when a question lies over the form.
 */
const dialog = () => page.getByRole('dialog').last()
const field = (label: string) =>
  dialog().getByLabel(label, { exact: true }).and(page.locator('input'))
const pendingSection = page.getByRole('region', { name: '待入库' })

async function openPage() {
  await page.reload()
  // The waiting starts before the press, since the answer could otherwise come before anyone
  // listens for it.
  const watching = nextAnswer(page, 'startWatch')
  await press('报账业务')
  await watching
}

/**
 * Leaving the field matters as much as filling it: that is when a date is coerced and an account
 * is looked up.
 */
async function enter(box: Locator, text: string) {
  await box.fill(text)
  await box.blur()
}

async function chooseSubject(name: string, box = field('记账科目')) {
  await box.click()
  await box.fill(name)
  // Its second half must not meet another option.
  await page.getByRole('option', { name, exact: true }).last().dblclick()
}

async function fillForm(payee: string) {
  await enter(field('开票日期'), '20240315')
  await enter(field('收款人'), payee)
  await chooseSubject('办公费')
  await enter(field('支付金额'), '100')
}

test('a paper invoice is stored once, and its twin is marked until the user clears it', async () => {
  await openPage()
  await press('新增发票')
  // Saved while still empty, so that the objection has to name all four required fields.
  await press('保存')
  await see('还缺：开票日期、收款人、记账科目、支付金额。这四项都是必填的。')
  await fillForm('甲')
  // The second half of the double click must not store the invoice again; the single row compared
  // below shows that it did not.
  await button('保存').last().dblclick()
  await see('— 缺账号 —')
  const stored = await invoicesOf('甲')
  assert.deepEqual(
    stored.map((it) => [it.invoice_date, it.summary, it.dept_eco_class, it.pay_amount]),
    [['2024-03-15', '支付办公费', '30201', 100]],
  )

  await press('新增发票')
  await fillForm('甲')
  // The database was empty, so the first invoice has the number 1.
  await see('疑似与 #1 重复')
  // Typed before the subject is changed, to show that the change leaves a summary of the user's
  // own alone.
  await enter(field('摘要'), '买粉笔')
  await chooseSubject('差旅费')
  await press('保存')
  await page.getByRole('button', { name: /疑似与记录 #1 重复.*中风险/ }).click()
  await press('不是重复，消除标记')
  await see('已消除疑似重复标记，核对记录写入备注')
  // Of two invoices with the same date the search gives the later one first, so this is the twin.
  const [twin] = await invoicesOf('甲')
  assert.deepEqual(
    [twin.summary, twin.dup_warning_id, twin.notes],
    ['买粉笔', null, '2024-03-20 人工核对：与 #1 不是重复，已消除疑似重复标记'],
  )
})

test('a late bank lookup leaves a typed account alone, which then enters the dictionary', async () => {
  const known = { payee_name: '乙商店', payee_bank: '城东支行', payee_account: '6201' }
  await ask('crud:insert', 'bankAccount', known)
  await openPage()
  await press('新增发票')
  // Holds the lookup back until another account has been typed. If fillBank() did not look at the
  // account again after its answer, 6201 would replace 6202.
  const release = await holdRequests(page, 'bankAccount')
  await fillForm('乙商店')
  await enter(field('收款人账号'), '6202')
  await release()
  await press('保存并新增')
  await see('新增成功')
  // The entry in the dictionary keeps its bank and takes over the typed number.
  const [account] = await ask('crud:search', 'bankAccount', { keyword: '乙商店' })
  assert.deepEqual([account.payee_bank, account.payee_account], ['城东支行', '6202'])

  // The form is open again for a new invoice. 乙商 is only a part of the name, but its single hit is
  // filled in, now with the new number.
  await enter(field('收款人'), '乙商')
  await page.waitForFunction(() =>
    [...document.querySelectorAll('input')].some(({ value }) => value === '6202'),
  )
})

test('an edit writes only what was changed in it, and none into an invoice that was reimbursed', async () => {
  const id = await store(sampleInvoice(8, { invoice_date: '2024-03-08', payee_name: '卯商店' }))
  const stored = async () => (await invoicesOf('卯商店'))[0]
  await openPage()
  const edit = () => page.getByRole('row').filter({ hasText: '卯商店' }).dblclick()
  await edit()
  // Changes two columns behind the open form. Only the summary is edited there too, so only the
  // summary may be reported as a conflict.
  await app.sql(`UPDATE invoice SET payee_account = '7777', summary = '买书' WHERE id = ${id}`)
  await enter(field('摘要'), '买粉笔')
  await press('保存')
  await see(/“摘要”已改为“买书”，所以没有保存/)
  // The second press saves over the summary just reported. The account was not touched in the form
  // and keeps the 7777 written meanwhile.
  await press('保存')
  await see('更新成功')
  assert.deepEqual([(await stored()).payee_account, (await stored()).summary], ['7777', '买粉笔'])

  await edit()
  // An amount that cannot be read keeps the form open, which is why the next line still finds the
  // field. 100。50 is then understood as 100.50.
  await enter(field('支付金额'), '1a50')
  await press('保存')
  await enter(field('支付金额'), '100。50')
  await press('保存')
  await see('¥100.50')
  assert.equal((await stored()).pay_amount, 100.5)

  await edit()
  await enter(field('摘要'), '买纸')
  // The invoice is reimbursed while its form is open; the saving must be refused and the summary
  // stay 买粉笔.
  await app.sql(`UPDATE invoice SET status = '已报销', batch_no = 'B1' WHERE id = ${id}`)
  await press('保存')
  await see(/请先撤销相关批次再修改/)
  assert.equal((await stored()).summary, '买粉笔')
})

/** Presses the button that lies there a quarter of a second after a line has gone. */
const pressOnceGone = (line: string, x: number, y: number) =>
  page.evaluate(`new Promise((done) => {
    const timer = setInterval(() => {
      if (document.querySelector('.invoices').textContent.includes('${line}')) return
      clearInterval(timer)
      setTimeout(() => {
        const button = document.elementFromPoint(${x}, ${y}).closest('button')
        button.focus()
        done(button.click())
      }, 250)
    }, 5)
  })`)

const rowOf = (payee: string) => page.getByRole('row').filter({ hasText: payee })
/**
 * The point lies 9 pixels inside the upper left corner, so that a click there meets the button and
 * not its edge.
 */
const placeOf = async (target: Locator) => {
  const { x, y } = (await target.boundingBox()) ?? assert.fail()
  return [x + 9, y + 9] as const
}

test('删除 takes the invoice that was aimed at, or asks', async () => {
  const payees = ['寅字号', '辰字号', '巳字号', '午字号', '酉字号']
  // The dates run from 1 to 5 February, and the list has the latest on top: 酉, 午, 巳, 辰, 寅.
  for (const [index, payee_name] of payees.entries())
    await store(sampleInvoice(20 + index, { invoice_date: `2024-02-0${index + 1}`, payee_name }))
  await openPage()
  await enter(page.getByPlaceholder('发票号/销方/收款人'), '字号')
  await press('搜索')
  // This invoice of an earlier test does not match the search, so its going shows that the search
  // has taken effect.
  await rowOf('卯商店').waitFor({ state: 'detached' })
  // The list takes no keys before the search has been answered.
  await button('删除', rowOf('寅字号')).click({ trial: true })
  await button('删除', rowOf('寅字号')).focus()
  await page.keyboard.press('Enter')
  await rowOf('寅字号').waitFor({ state: 'detached' })
  // A second Enter without a new aim must not delete a neighbour.
  await page.keyboard.press('Enter')
  // Those above have not moved.
  await button('删除', rowOf('辰字号')).click()
  await rowOf('辰字号').waitFor({ state: 'detached' })

  // The list closes up while the hand is on its way from one to the other.
  const aim = await placeOf(button('删除', rowOf('午字号')))
  // When 酉字号 has gone, 午字号 moves into its place and 巳字号 into that of 午字号. The click aimed at 午字号
  // therefore meets 巳字号 and has to ask.
  const lateClick = pressOnceGone('酉字号', ...aim)
  await button('删除', rowOf('酉字号')).click()
  await lateClick
  await see(/您点到的是：巳字号 ¥/)
  await press('取消')
  // After 取消 the focus is back on the same button, and Enter there must ask again.
  await button('删除', rowOf('巳字号')).and(page.locator(':focus')).waitFor()
  await page.keyboard.press('Enter')
  await see(/您点到的是：巳字号 ¥/)
  await press('取消')

  await store(sampleInvoice(26, { invoice_date: '2024-02-07', payee_name: '未字号' }))
  // With 7 February the newcomer goes to the top. The last button of its row, 删除, is clicked
  // within milliseconds of its appearance, before anyone could have seen the list move.
  const clickOnNewcomer = page.evaluate(`new Promise((done) => {
    const timer = setInterval(() => {
      const row = document.querySelector('.invoices tbody tr')
      if (!row.textContent.includes('未字号')) return
      clearInterval(timer)
      done([...row.querySelectorAll('button')].at(-1).click())
    }, 5)
  })`)
  await press('刷新')
  await clickOnNewcomer
  await see(/您点到的是：未字号 ¥/)
  await press('取消')
  const left = (await invoicesOf('字号')).map(({ payee_name }) => payee_name)
  // sort() without a comparer goes by code units, which gives 午, 巳, 未.
  assert.deepEqual(left.sort(), ['午字号', '巳字号', '未字号'])
})

test('an invoice that moves up while ticked files are being deleted is not taken for another', async () => {
  for (const [index, mark] of [...'子丑寅卯辰巳午'].entries())
    await store(
      sampleInvoice(30 + index, { invoice_date: `2024-02-1${index}`, payee_name: `${mark}书局` }),
    )
  // The content is only the name and no real PDF, so the files are not registered by themselves
  // and stay in the list.
  for (const name of ['甲.pdf', '乙.pdf']) await dropInvoiceFile(app, name, name)
  await openPage()
  await pendingSection.getByRole('listitem').nth(1).waitFor()
  await pendingSection.getByText('全选').click()
  // Holding the deletion back gives time to measure where the button lies before the list moves
  // up.
  const release = await holdRequests(page, 'invoice:deleteFile')
  await press('删除已选 (2)')
  const aim = await placeOf(button('删除', rowOf('午书局')))
  const lateClick = pressOnceGone('甲.pdf', ...aim)
  await release()
  await lateClick
  // Which invoice moves under the pointer depends on the height of the lines above, so the pattern
  // leaves its first character open.
  await see(/您点到的是：.书局/)
  await press('取消')
  assert.equal((await invoicesOf('书局')).length, 7)
})

test('an edit of an older invoice leaves a newer account in the dictionary', async () => {
  const card = { payee_name: '巳先生', payee_bank: '支行', payee_account: '6402' }
  await ask('crud:insert', 'bankAccount', card)
  const notes = '[金额需核对] 请对照发票改正'
  const old = { invoice_date: '2024-03-11', payee_name: '巳先生', payee_account: '6401', notes }
  await store(sampleInvoice(10, old))
  const accountAfterSaving = async () => {
    // Listens before the press. The dialog closes only after saveInvoiceForm() has ended, and by
    // then the account has been offered to the dictionary.
    const saved = nextAnswer(page, 'crud:update')
    await press('保存')
    await saved
    await dialog().waitFor({ state: 'hidden' })
    const [account] = await ask('crud:search', 'bankAccount', { keyword: '巳先生' })
    return account.payee_account
  }
  const edit = () =>
    page.getByRole('row', { name: '巳先生' }).getByRole('button', { name: '编辑' }).click()
  await openPage()
  await edit()
  await enter(field('摘要'), '买粉笔')
  // The corrected amount removes the note from the invoice, but it confirms no account, so the
  // dictionary keeps 6402 and does not go back to 6401.
  await enter(field('支付金额'), '113')
  assert.equal(await accountAfterSaving(), '6402')
  assert.equal((await invoicesOf('巳先生'))[0].notes, '')
  await edit()
  // Only now is the account itself edited, and the dictionary follows.
  await enter(field('收款人账号'), '6403')
  assert.equal(await accountAfterSaving(), '6403')
})

test('another payee never inherits the account that was looked up', async () => {
  const accounts = { 辛商店: '6301', 壬商店: '6302' }
  for (const [payee_name, payee_account] of Object.entries(accounts))
    await ask('crud:insert', 'bankAccount', { payee_name, payee_bank: '支行', payee_account })
  // Waits for the value instead of comparing it once, because the lookup ends some time after the
  // field is left.
  const showsAccount = async (label: string, account: string) =>
    page.waitForFunction(([box, text]) => (box as HTMLInputElement).value === text, [
      await field(label).elementHandle(),
      account,
    ] as const)
  await openPage()
  await press('新增发票')
  // In the second round the form still holds 6301 from the first payee, and it must give way to
  // 6302.
  for (const [name, account] of Object.entries(accounts)) {
    await enter(field('收款人'), name)
    await showsAccount('收款人账号', account)
  }
  await press('批量录入模式')
  // This payee is not in the dictionary, so nothing replaces the account and the field has to
  // become empty.
  await enter(field('收款单位'), '癸商店')
  await showsAccount('银行账号', '')
})

test('a renamed payee loses the account also when 保存 is tapped straight from the name', async () => {
  await store(sampleInvoice(9, { invoice_date: '2024-03-09', payee_name: '子商店' }))
  await openPage()
  await page.getByRole('row', { name: '子商店' }).getByRole('button', { name: '编辑' }).click()
  await field('收款人').fill('丑商店')
  await dialog()
    .getByRole('button', { name: '保存', exact: true })
    .evaluate((save: HTMLElement) => {
      // Both calls run in one step within the page, so that leaving the name and saving follow
      // each other without a pause.
      save.focus()
      save.click()
    })
  await page.getByRole('row', { name: '丑商店' }).waitFor()
  assert.equal((await invoicesOf('丑商店'))[0].payee_account, '')
})

test('a dropped invoice registers itself, and a photo is finished beside its picture', async () => {
  // Takes the number 777, so that the photo is refused under it later on.
  await store(sampleInvoice(1, { invoice_no: '777', invoice_code: 'A' }))
  await openPage()
  await dropInvoiceFile(app, '发票.pdf', pdfBytes(inventInvoice(5, { date: '2024-03-01' })))
  const photo = await dropInvoiceFile(app, '照片.png', PNG_BYTES)
  await see('张需手工处理')
  await page.getByText('发票.pdf', { exact: true }).waitFor({ state: 'detached' })
  await see(inventInvoice(5).seller)
  await press('详情')
  await page.getByRole('dialog', { name: '识别详情 - 照片.png' }).getByText('未调用').waitFor()
  await page.keyboard.press('Escape')
  await press('处理')
  await dialog().getByRole('img', { name: '发票原件' }).waitFor()
  await fillForm('丙')
  await press('完整发票信息 ▼')
  await enter(field('发票号码'), '777')
  await press('保存')
  await see('该发票号码已存在')
  const photosInArchive = () => readdirSync(archive).filter((name) => name.endsWith('.png'))
  // After the refusal the photo must still lie in the import folder, with no copy left in the
  // archive.
  assert.deepEqual([existsSync(photo), photosInArchive()], [true, []])

  await enter(field('发票号码'), '778')
  await press('保存')
  await see('新增成功')
  // Under a free number the photo moves to the archive and is named after the invoice's date and
  // number.
  assert.deepEqual([existsSync(photo), photosInArchive()], [false, ['2024-03-15_778.png']])
  assert.equal((await invoicesOf('丙'))[0].file_path, path.join(archive, '2024-03-15_778.png'))
  await openPage()
  assert.equal(await pendingSection.count(), 0)
})

test('a file that cannot be deleted stays in the list with the reason', async () => {
  await openPage()
  // The added byte makes the content differ from the photo that was registered in the test before.
  await dropInvoiceFile(app, '模糊.png', Buffer.concat([PNG_BYTES, Buffer.from('1')]))
  await see('已识别: 1')
  const trash = path.join(archive, '..', '_trash')
  rmSync(trash, { recursive: true, force: true })
  // A plain file now stands where the trash folder belongs, so that moving anything into it fails.
  writeFileSync(trash, '')
  const remove = pendingSection.getByRole('button', { name: '删除' })
  await remove.click()
  await pendingSection.locator('.el-tag--danger').waitFor()
  // With the obstacle gone the same button succeeds, which shows that the line was still usable
  // after the failure.
  rmSync(trash)
  await remove.click()
  await see('已删除: 模糊.png')
  assert.deepEqual(await ask('invoice:getPendingFiles'), [])
})

test('a replaced file is read anew, and skipped register lines are told', async () => {
  await page.reload()
  const filePath = await dropInvoiceFile(app, '扫描.pdf', '')
  // Stores a result for the file while it is empty. Its content is replaced afterwards, and the
  // page must show the new seller and not 旧.
  await ask('invoice:savePendingFileState', { filePath, parsedData: { seller_name: '旧' } })
  writeFileSync(filePath, pdfBytes(inventInvoice(6)))
  await openPage()
  await see(inventInvoice(6).seller)

  const lines = [
    ['庚', '办公费', 5, 20240301],
    ['庚', '', 6, 20240301],
    ['供货商', '品种', '单价', '金额', '发票日期'],
    ['辛', '纸', 7, 7, 20240301],
  ]
  await dropInvoiceFile(app, '登记.xlsx', registerBytes(lines))
  await see(
    '另有 1 行未导入：缺少收款人、记账科目或应付金额，或标明不用再付。\n第 3 行：缺少记账科目',
  )
  await see(
    '工作表“发票登记”下方还有表头不同或标明不用再付的表，没有读取。其中还要导入的，请另存为单独的工作簿再放进来。\n第 4 行：供货商、品种、单价、金额、发票日期',
  )
})

test('the batch entry stores the rows it can and keeps a refused one', async () => {
  await store(sampleInvoice(2, { invoice_no: '888' }))
  await openPage()
  await press('新增发票')
  await press('批量录入模式')
  await enter(field('收款单位'), '丁')
  for (const [index, number] of ['', '', '888'].entries()) {
    // The entry begins with one empty row, so a row is added only from the second invoice on.
    if (index) await press('添加一张')
    // Gives 10.3, 11.3 and 12.3, together 33.90. The last has the number 888, which is taken, so
    // two are stored and one is left.
    await enter(field('金额').last(), `1${index}.3`)
    await chooseSubject('办公费', field('记账科目').last())
    await enter(field('发票号码').last(), number)
    await enter(field('开票日期').last(), '20240301')
  }
  await press('保存未入库发票')
  await see('本次已保存 2 张，另有 1 张未保存，请查看行内提示')
  await see('该发票号码已存在')
  await see('共 3 张，金额合计 33.90 元；已保存 2 张')
  await press('关闭')
  // The refused row still counts as unsaved, so closing has to ask.
  await see('尚有未保存的发票，关闭将放弃这些录入内容。')
  assert.deepEqual(
    (await invoicesOf('丁')).map(({ pay_amount }) => pay_amount),
    [11.3, 10.3],
  )
})

test('lines of a grown register that resemble reimbursed ones are named before they are paid', async () => {
  const line = { payee_name: '未商店', invoice_date: '2024-03-02', pay_amount: 12 }
  const paid = { ...line, status: '已报销', batch_no: '20240302001' }
  await store(sampleInvoice(300, { ...paid, invoice_no: '' }))
  await store(sampleInvoice(301, { ...line, invoice_no: '' }))
  // These two leave the invoice number to sampleInvoice() instead of emptying it, and they do not
  // appear among the repeats.
  await store(sampleInvoice(302, { ...paid, pay_amount: 13 }))
  await store(sampleInvoice(303, { ...line, pay_amount: 13 }))
  // As on the other PC, which gets the notes of a cleared mark, but no mark.
  await store(sampleInvoice(304, { ...paid, pay_amount: 14, invoice_no: '' }))
  const notes = '2024-03-20 人工核对：与 #7 不是重复，已消除疑似重复标记'
  await store(sampleInvoice(305, { ...line, pay_amount: 14, invoice_no: '', notes }))
  const bill = { ...line, pay_amount: 15, invoice_no: '' }
  const { batchNo } = await reimburseInvoices(app, '2024-03-02', [bill], 5)
  await store(sampleInvoice(306, bill))
  await store(sampleInvoice(307, { ...paid, pay_amount: 200, invoice_no: '' }))
  // Its `amount` of 200 equals what was paid on the invoice before it, although 226 is to be paid.
  // The amounts differ, so the message adds ¥200.00.
  await store(sampleInvoice(308, { ...line, pay_amount: 226, amount: 200, invoice_no: '' }))
  const imported = { ...line, invoice_no: '', import_status: 'EXCEL_IMPORTED' }
  const [first, again] = ['2024-03-04 08:00:00', '2024-03-11 08:00:00']
  await store(sampleInvoice(309, { ...imported, pay_amount: 300, created_at: first }))
  // Two equal lines of the later import do not count as repeats of each other, but both resemble
  // the 300 of the earlier one.
  for (const created_at of [again, again])
    await store(sampleInvoice(310, { ...imported, pay_amount: 339, amount: 300, created_at }))
  // findRepeat() heeds a clearing in the notes only where the invoice has no mark, so all marks
  // are removed here.
  await app.sql('UPDATE invoice SET dup_warning_id = NULL')
  await openPage()
  await page.getByPlaceholder('发票号/销方/收款人').fill('未商店')
  await press('搜索')
  // 全部 would tick the invoices of earlier tests as well if it were pressed before the search is
  // answered.
  await page.getByRole('row', { name: '丙' }).waitFor({ state: 'detached' })
  await page.getByRole('checkbox', { name: '全部' }).click()
  await press('执行报账')
  // The five are those of 12, 15 and 226 and the two of 339. The one of 14 was cleared in its
  // notes.
  await see('所选发票中有 5 张与已报销或同时选中的发票相似')
  await see('· 未商店 ¥12.00（开票日期 2024-03-02）：已在批次 20240302001 报销')
  await see(`· 未商店 ¥15.00（开票日期 2024-03-02）：已在批次 ${batchNo} 报销`)
  await see('· 未商店 ¥226.00（开票日期 2024-03-02）：已在批次 20240302001 报销 ¥200.00')
  await see('· 未商店 ¥339.00（开票日期 2024-03-02）：也选中了上次从登记表导入的 ¥300.00')
  await press('不是重复，继续报账')
  await see('本次选择 9 张')
})

test('执行报账 takes the invoices that were ticked when it was pressed', async () => {
  for (const payee_name of ['酉商店', '戌商店'])
    await store(sampleInvoice(0, { payee_name, invoice_no: '' }))
  await openPage()
  const tick = (payee: string) =>
    page.getByRole('row').filter({ hasText: payee }).getByRole('checkbox').click()
  await tick('酉商店')
  // Keeps the question for repeats unanswered, so that another invoice can be ticked between the
  // press and the dialog.
  const release = await holdRequests(page, 'findSoftDuplicates')
  await press('执行报账')
  await tick('戌商店')
  await release()
  await see('本次选择 1 张')
})

test('a sync keeps the ticks, and what gets the number of a deleted invoice is not taken for it', async () => {
  const storeOf = (payee_name: string, pay_amount: number) =>
    store(sampleInvoice(0, { invoice_date: '2024-03-05', payee_name, pay_amount, invoice_no: '' }))
  /** As the sync does it: the greatest number is free again. */
  const syncInPlaceOf = async (payees: string[], newcomer: string) => {
    for (const payee of payees) await ask('crud:delete', 'invoice', (await invoicesOf(payee))[0].id)
    // Inserted after the deletions, so that it gets the number just set free; the comparisons of
    // the returned id make sure of that.
    const id = await storeOf(newcomer, 4000)
    await endAutoSync(page, { receivedChanges: 2 })
    await rowOf(newcomer).waitFor()
    return id
  }
  const first = await storeOf('子书店', 30)
  const second = await storeOf('丑书店', 50)
  await openPage()
  for (const payee of ['子书店', '丑书店']) await rowOf(payee).getByRole('checkbox').click()
  await page.getByPlaceholder('发票号/销方/收款人').fill('寅')
  // The place is measured before the sync. The click comes when 丑书店 has gone and its successor
  // lies there.
  const lateClick = pressOnceGone('丑书店', ...(await placeOf(button('删除', rowOf('丑书店')))))
  assert.equal(await syncInPlaceOf(['丑书店'], '寅书店'), second)
  await lateClick
  await see(/您点到的是：寅书店 ¥/)
  await press('取消')
  // The tick of 子书店 stays with its ¥30.00. That of the deleted invoice must not pass to the
  // newcomer of 4000 with the same number.
  await see('已选 1 张，合计 ¥30.00')

  await press('执行报账')
  await see('本次选择 1 张')
  // Both numbers are set free, and the newcomer gets the smaller one, which the open dialog still
  // has for 子书店. The batch must not be made with it.
  assert.equal(await syncInPlaceOf(['寅书店', '子书店'], '卯书店'), first)
  await press('生成报账表')
  await see(/部分发票不存在/)
  await press('取消')

  await button('编辑', rowOf('卯书店')).click()
  await enter(field('摘要'), '买粉笔')
  // The form is open on an invoice whose number now belongs to another one, so the saving must be
  // refused.
  assert.equal(await syncInPlaceOf(['卯书店'], '辰书店'), first)
  await press('保存')
  await see(/这条记录已被删除，修改没有保存/)
})

test('the word of a new picture names its invoice', async () => {
  await store(sampleInvoice(0, { payee_name: '巳书店', invoice_no: '' }))
  const receipt = path.join(app.root, '收据.png')
  writeFileSync(receipt, PNG_BYTES)
  await openPage()
  // Two answers wait for the file dialog, one for each of the presses below.
  await app.queueDialogs(receipt, receipt)
  await button('补传图片', rowOf('巳书店')).click()
  await see('发票文件已补传：巳书店 ¥100.00')
  await button('重传图片', rowOf('巳书店')).click()
  await see('发票文件已重传：巳书店 ¥100.00')
})

test('an invoice is reimbursed in part, and a batch has at most 100 lines', async () => {
  await store(sampleInvoice(3, { payee_name: '戊' }))
  await openPage()
  await page.getByRole('checkbox', { name: '选择' }).first().click()
  await see('已选 1 张，合计 ¥100.00')
  await press('执行报账')
  await enter(field('本次报账金额'), '40')
  // The next button appears in the same place, and an impatient second click must not press it.
  const isHeldBack = page.waitForFunction(() => document.querySelector('footer .el-button[inert]'))
  await press('生成报账表')
  await isHeldBack
  await see('批次 20240320001')
  // The pressed button has gone, but the keys stay in the dialog.
  await page.locator('.el-dialog:focus').waitFor()
  await press('确认已生成并入库')
  await see('批次 20240320001 已入库')
  await see('¥60.00')
  const [invoice] = await invoicesOf('戊')
  // 40 of 100 are reimbursed, so the invoice stays open for the remaining 60.
  assert.deepEqual([invoice.reimbursed_amount, invoice.status], [40, '待报销'])

  // From 100 up to 200 makes 101 invoices, one more than a batch may have.
  for (let number = 100; number < 201; number++)
    await store(sampleInvoice(number, { payee_name: '己' }))
  await page.getByPlaceholder('发票号/销方/收款人').fill('己')
  await press('搜索')
  await page.getByText('戊', { exact: true }).first().waitFor({ state: 'detached' })
  await page.getByRole('checkbox', { name: '全部' }).click()
  await see('已选 101 张')
  await press('执行报账')
  await see('单次报账最多100行，请拆分批次')

  // The bar goes with the last tick, and no other row slides under the pointer.
  const list = page.locator('.long-table')
  // Scrolled to the very end, where a change in the height of the list would show at once.
  const end = await list.evaluate((it) => {
    it.scrollTo(0, it.scrollHeight)
    return it.scrollTop
  })
  // A real click would have the test scroll to the fixed heading.
  await page.getByRole('checkbox', { name: '全部' }).dispatchEvent('click')
  await button('执行报账').waitFor({ state: 'hidden' })
  assert.equal(await list.evaluate((it) => it.scrollTop), end)
})
