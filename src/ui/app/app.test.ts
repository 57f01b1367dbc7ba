/*
 * Tests the frame around the pages in a running app: login and logout, the module tabs, notices
 * and the end of the program. The tests share one app and run in order, and several rely on the
 * login that an earlier one left behind. Requests are held back where the order of a logout and an
 * answer matters. The last test closes the window, so nothing can follow it.
 */
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { startTestApp, type TestApp } from '../../../tests/support/app.ts'
import {
  controlsOf,
  endAutoSync,
  holdRequests,
  nextAnswer,
} from '../../../tests/support/controls.ts'
import { workbookBytes } from '../../../tests/support/workbooks.ts'

const PASSWORD = '135790'
let app: TestApp

before(async () => {
  app = await startTestApp({ password: PASSWORD })
  await app.page.setViewportSize({ width: 1100, height: 720 })
})
// The ?. covers a start that failed in before, where app is still undefined.
after(() => app?.stop())

/**
 * Returns after the click without waiting for the outcome, as callers expect either the tabs or an
 * error.
 */
async function logIn(username: string, password = PASSWORD) {
  await app.page.getByLabel('用户名').fill(username)
  await app.page.getByLabel('密码', { exact: true }).fill(password)
  await loginButton().click()
}

/**
 * A function, not a locator, because app is assigned only in before and app.page is to be read at
 * the time of use.
 */
const loginButton = () => app.page.getByRole('button', { name: '立即登录' })

async function pressLogOut() {
  await app.page.locator('.user').click()
  await app.page.getByRole('menuitem', { name: '退出登录' }).click()
}

async function logOut() {
  await pressLogOut()
  await loginButton().waitFor()
}

const { see } = controlsOf(() => app.page)
const tabs = () => app.page.getByRole('navigation', { name: '模块' }).getByRole('button')

test('a failed login says why and keeps what was typed', async () => {
  await logIn('   ')
  await see('请输入用户名和密码')
  // Spaces alone are refused before any request is sent. This check on the log holds only while no
  // login has been tried, so it comes first.
  assert.doesNotMatch(await app.log(), /auth:login/)

  await logIn('admin', '13579')
  await see('用户名或密码错误')
  assert.equal(await app.page.getByLabel('密码', { exact: true }).inputValue(), '13579')
})

const users: [username: string, tabs: string, tools: string[]][] = [
  ['viewer', '工资数据 工资业务 报账业务 统计分析 人事管理', []],
  ['reimbursement', '一体化系统 报账业务', []],
  ['admin', '一体化系统 工资数据 工资业务 报账业务 统计分析 人事管理', ['同步数据', '设置 / 备份']],
]
for (const [username, labels, tools] of users)
  test(`what ${username} can open`, async () => {
    await logIn(username)
    await tabs().first().waitFor()
    assert.equal((await tabs().allInnerTexts()).join(' '), labels)
    for (const tool of ['同步数据', '设置 / 备份']) {
      const button = app.page.getByRole('button', { name: tool })
      // Number turns the expected presence into a count: for admin includes gives true and the
      // count must be 1, for viewer 0.
      assert.equal(await button.count(), Number(tools.includes(tool)), tool)
    }
    for (const tab of await tabs().all()) {
      await tab.click()
      // The tab that was clicked must itself become the current one; and narrows the locator to
      // that.
      await tab.and(app.page.locator('[aria-current=page]')).waitFor()
    }
    assert.equal(await app.page.locator('.el-message--error').count(), 0)
    await logOut()
    assert.equal(await app.page.getByLabel('用户名').inputValue(), username)
  })

for (const held of ['app:get-summary', 'stat-report:run'])
  test(`whoever logs out before ${held} is answered sees so, and is told of no refusal`, async () => {
    // The wait is set up before the login, since the request may go out before a later line could
    // watch for it.
    const asked = app.page.waitForRequest((request) => !!request.postData()?.includes(held))
    const answer = await holdRequests(app.page, held)
    await logIn('admin')
    await tabs().filter({ hasText: '统计分析' }).click()
    await asked
    await pressLogOut()
    await see('正在退出登录…')
    // The answer arrives while the logout is under way, and must not bring up an error message.
    await answer()
    await loginButton().waitFor()
    assert.deepEqual(await app.page.locator('.el-message--error').allInnerTexts(), [])
  })

test('everything in the bar fits the smallest window', async () => {
  await logIn('admin')
  await tabs().first().waitFor()
  // Content wider than the bar makes scrollWidth exceed clientWidth. No logout follows, and the
  // next tests go on as admin.
  const overflow = await app.page
    .locator('header')
    .first()
    .evaluate((bar) => bar.scrollWidth - bar.clientWidth)
  assert.equal(overflow, 0)
})

test('a module is found again as it was left', async () => {
  await app.sql(`INSERT INTO 在职工资 (业务年度, 月份, 姓名) VALUES (2025, 3, '张三')`)
  await tabs().filter({ hasText: '工资数据' }).click()
  await app.page.getByText('张三').click()
  const details = app.page.getByText('最后更新时间')
  await details.waitFor()
  await tabs().filter({ hasText: '报账业务' }).click()
  await details.waitFor({ state: 'hidden' })
  await tabs().filter({ hasText: '工资数据' }).click()
  await details.waitFor()
})

test('one notice stays: what the last sync has left to do', async () => {
  const { page } = app
  const notice = page.locator('#toasts .el-alert')
  const conflicts = { ok: false, conflicts: 3 }
  await endAutoSync(page, conflicts)
  assert.match(await notice.innerText(), /^自动同步需要处理\s+3 条冲突，请打开「同步数据」处理$/)
  await endAutoSync(page, { receivedChanges: 2, warnings: ['磁盘已满'] })
  assert.match(await notice.innerText(), /^已自动同步，收到 2 条变更\s+磁盘已满$/)
  await endAutoSync(page, {})
  assert.equal(await notice.count(), 0)
  await endAutoSync(page, conflicts)
  // Focus is put on a tab so that the check after Escape can tell whether closing the dialog gives
  // it back.
  await tabs().first().focus()
  await notice.click()
  await page.getByRole('dialog', { name: '自动同步需要处理' }).waitFor()
  await page.keyboard.press('Escape')
  await page.locator('nav button:focus').waitFor()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  // The close button lies inside the notice, whose click opens the dialog; closing must not open
  // it too.
  await notice.locator('.el-alert__close-btn').click()
  await notice.waitFor({ state: 'detached' })
  assert.equal(await page.getByRole('dialog').count(), 0)
})

test('the window tells what became of a dropped workbook', async () => {
  const { page } = app
  const notices = page.locator('header').getByRole('button', { name: '系统通知' })
  await notices.waitFor()

  const rows = [
    ['<b>车牌</b>', '颜色'],
    ['A1', '白'],
  ]
  writeFileSync(join(app.instance.importFolder, 'a.xlsx'), workbookBytes({ Sheet1: rows }))
  const toast = page.locator('.el-message--error')
  const { text, rightEdge } = await toast.evaluate((shown) => ({
    text: shown.textContent,
    rightEdge: shown.getBoundingClientRect().right,
  }))
  assert.equal(
    text,
    '导入失败：a.xlsx：no matching header row found\n没有找到工作表的表头，请核对列名',
  )
  // The pages' buttons lie at the right of the menu, behind a gap.
  const menu = (await page.locator('main nav:visible').first().boundingBox()) ?? assert.fail()
  assert.ok(rightEdge < menu.width + 16)

  // All clicks pass through the toasts of a test window, except such a one.
  await toast.dispatchEvent('click')
  await page.getByRole('dialog', { name: '提示' }).getByText('没有找到工作表的表头').waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('dialog', { name: '提示' }).waitFor({ state: 'detached' })
  assert.equal(await toast.count(), 1)

  await page.getByRole('button', { name: '1 个提醒' }).click()
  await page.getByRole('button', { name: '导入失败 · a.xlsx' }).click()
  await page.getByRole('dialog', { name: '导入失败：a.xlsx' }).getByText('关闭').click()
  // The click outside also closes the list, a moment later.
  const clear = page.getByRole('button', { name: '清空', exact: true })
  // Without this wait the next click could meet the list that is still about to close.
  await clear.waitFor({ state: 'hidden' })
  await page.getByRole('button', { name: '1 个提醒' }).click()
  await clear.click()
  await see('暂无系统通知')
  await notices.waitFor()
})

test('pages that cannot be read are told of, also when the login is remembered', async () => {
  await app.page.route('**/assets/pages-*.js', (route) => route.fulfill({ status: 404 }))
  await app.page.reload()
  await see('程序的页面文件无法读取，请关闭程序后重新打开')
})

test('a remembered login lasts until 退出登录 is pressed, even if the window is closed at once', async () => {
  await app.restart()
  await tabs().first().waitFor()
  // The logout is left unanswered, so what makes the next start ask for a login is
  // auth:forget-login alone.
  await holdRequests(app.page, 'auth:logout')
  const forgotten = nextAnswer(app.page, 'auth:forget-login')
  await pressLogOut()
  await forgotten
  await app.restart()
  await loginButton().waitFor()
})

test('a question that is raised during a logout goes with its page', async () => {
  await app.sql(`INSERT INTO 在职工资 (姓名, 证件号码) VALUES ('李四', '110101198001010015')`)
  const answer = await holdRequests(app.page, 'preview-active-retirement')
  await logIn('admin')
  await tabs().filter({ hasText: '工资数据' }).click()
  await app.page.getByText('李四').click()
  await app.page.getByRole('button', { name: '退休', exact: true }).click()
  await pressLogOut()
  // The answer that would raise the question comes after the logout was pressed.
  await answer()
  await loginButton().waitFor()
  await app.page.getByText('确定将 李四').waitFor({ state: 'detached' })
})

test('the program ends with its window', async () => {
  await app.page.close()
  await assert.rejects(async () => {
    // The core may still answer for a while after the window closes, so requests repeat until one
    // is refused.
    while (true) await app.request('app:get-version')
  }, /The core has ended/)
})
