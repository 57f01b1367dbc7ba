/*
 * Drives the running app through its page, from typing and importing to removal and sync. One app
 * instance and its stored data serve all tests, which run in order and build on each other: the
 * person saved for 2025-02 and those imported for 2025-01 are what the third test edits and
 * clears. The later tests hold back requests or announce a sync, to bring about overlaps that
 * would otherwise depend on timing.
 */
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { startTestApp, type TestApp } from '../../../tests/support/app.ts'
import { controlsOf, endAutoSync, holdRequests } from '../../../tests/support/controls.ts'
import {
  inventSchoolHiredStaff,
  saveLedger,
  schoolHiredSheet,
  withSchoolHiredStaff,
} from '../../../tests/support/school-hired.ts'
import { type Cell, workbookBytes } from '../../../tests/support/workbooks.ts'

let app: TestApp

before(async () => {
  // The fixed clock decides the month the page suggests: in March 2025 the first save goes to
  // 2025-02.
  app = await startTestApp({ now: '2025-03-10T09:00:00' })
  await app.login()
  await app.storeSchool(withSchoolHiredStaff())
  await app.page.setViewportSize({ width: 1100, height: 720 })
  // The school was stored behind the page's back, so the page has to read it anew.
  await app.page.reload()
  await press('工资数据')
  await press('校聘工资')
  await see('点击＋记录录入')
})
// `app` is still undefined when starting it has failed.
after(() => app?.stop())

/**
 * Takes a function because `app` is assigned later, in `before`.
 */
const { button, press, see } = controlsOf(() => app.page)
const field = (label: string) => app.page.getByRole('dialog').getByLabel(label, { exact: true })

async function importSheet(rows: Cell[][]) {
  const path = join(app.root, '校聘.xlsx')
  writeFileSync(path, workbookBytes({ 临时人员工资: rows }))
  // Queued before the press, so that the file dialog finds its answer waiting.
  await app.queueDialogs(path)
  await press('导入')
}

test('what is typed is not lost without a question, nor saved with a net pay left behind', async () => {
  await press('+ 记录')
  // The spaces are meant: the third test expects the stored name without them.
  await field('姓名').fill(' 李四 ')
  await app.page.getByText('补充资料与旧字段').click()
  // The allowance comes first on purpose. With it present, 基本工资 no longer fills the amount after
  // insurance, which stays at 0.00 against earnings of 500 + 3,000 = 3,500.
  await field('津贴补贴').fill('500')
  await field('基本工资').fill('3,000')

  await app.page.close({ runBeforeUnload: true })
  await see('请先保存或取消，再关闭窗口')
  for (const name of ['人事管理', '设置 / 备份']) {
    // Sends the event straight to the button, since an ordinary click would wait for as long as a
    // dialog covers it.
    await button(name).dispatchEvent('click')
    await see('离开前请确认')
    await press('继续编辑')
    // Without this wait, the next round could take the old question for its own.
    await app.page.getByText('离开前请确认').waitFor({ state: 'detached' })
  }

  await press('保存')
  await see('应发 3,500.00，而扣五险后个税前金额是 0.00')
  await press('返回修改')
  const note = app.page.getByText('基本工资和其他工资填扣除个人五险一金后的金额')
  await note.waitFor()
  // Once empty, the amount is derived from the earnings again, so the net pay becomes 3,500.00.
  await field('扣五险后个税前金额').fill('')
  await note.waitFor({ state: 'detached' })
  await see('实发 3,500.00')
  await press('保存')
  await see('已保存 2025-02 第 1 版校聘工资')
  // The page's own save must not be reported to it as an update from elsewhere.
  assert.equal(await app.page.getByText('收到数据更新').count(), 0)
})

test('an import names its faults in Chinese, and adds its month to the table', async () => {
  const sheet = schoolHiredSheet('2025-01', inventSchoolHiredStaff(3))
  // Index 3 is the fourth row, the one that the message names; index 5 is its 基本工资.
  await importSheet(sheet.with(3, sheet[3].with(5, '三千')))
  await see('源表第 4 行：基本工资 不是有效金额')
  // Three small Latin letters in a row would mean that an internal field name got through.
  assert.doesNotMatch(await app.page.locator('.import-preview').innerText(), /[a-z]{3}/)
  await press('返回核对')

  await importSheet(sheet)
  await see(/新增人员：韩小禾（\d{18}）/)
  // 9,630.00 − 1,455.00 = 8,175.00.
  await see('工资金额 9,630.00；本次扣款 1,455.00；实发 8,175.00')
  await press('确认导入')
  await see('已导入 2025-01 第 1 版校聘工资。')
  await see('韩小禾')
})

test('a record is changed and removed in its own month; clearing takes all months', async () => {
  // The newest month stands first, so the first button belongs to 2025-02 and the last 删除 below to
  // 2025-01.
  await button('编辑').first().click()
  assert.equal(await field('姓名').inputValue(), '李四')
  await field('个税').fill('10')
  await press('保存')
  await see('已保存 2025-02 第 2 版校聘工资')
  // Its 编辑 was drawn anew.
  await app.page.locator('tr:focus').filter({ hasText: '李四' }).waitFor()
  await button('删除').last().click()
  await press('移除')
  await see('已保存 2025-01 第 2 版校聘工资')
  await press('清空本表')
  // Three people were imported for 2025-01 and one has just been removed, which leaves two.
  await see('202502：1行；202501：2行。清空校聘工资全表')
  await press('确认移除')
  await see('点击＋记录录入')
})

test('what a sync brings while the page is still reading is shown too', async () => {
  const listMonths = 'temporary-payroll:list-ledger-periods'
  await app.page.reload()
  const release = await holdRequests(app.page, listMonths)
  // Set up before the presses, as a request sent earlier than the wait would be missed.
  const hasReadMonth = app.page.waitForRequest((one) => !!one.postData()?.includes(listMonths))
  await press('工资数据')
  await press('校聘工资')
  await hasReadMonth
  // The month itself has been read by now and the list of months is held, so this save falls in
  // the middle of loading.
  await saveLedger(app, '2025-02')
  await endAutoSync(app.page, { receivedChanges: 1 })
  await release()
  await see('韩小禾')
})

test('a form that is opened before the worksheets are known stays open', async () => {
  // Held before the reload, so that even the first summary request is caught.
  const answerSummary = await holdRequests(app.page, 'app:get-summary')
  await app.page.reload()
  await press('工资数据')
  await press('校聘工资')
  await press('+ 记录')
  await field('姓名').fill('赵六')
  await answerSummary()
  // This button shows that the worksheets have arrived; only then does the check below prove
  // anything.
  await button('在职工资').waitFor()
  assert.equal(await field('姓名').inputValue(), '赵六')
  // Back to the empty name it opened with, so that cancelling leaves no edit behind for the next
  // test.
  await field('姓名').fill('')
  await press('取消')
})

test('an edit outlasts the other PC turning school-hired staff off and on', async () => {
  // Stores the switch outside the page and then announces a sync, as if the change had come from
  // another PC.
  async function receiveSwitch(hasTemporaryStaff: boolean) {
    const unit = await app.request('unit-settings:get')
    await app.request('unit-settings:set', { ...unit, hasTemporaryStaff })
    await endAutoSync(app.page, { receivedChanges: 1 })
  }
  await press('+ 记录')
  await field('姓名').fill('王五')
  await receiveSwitch(false)
  await see('校聘人员开关已关闭，未保存的编辑仍保留')
  await receiveSwitch(true)
  await press('校聘工资')
  assert.equal(await field('姓名').inputValue(), '王五')
})
