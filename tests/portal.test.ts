/** The portal page in the real window, against the test portal. */

import assert from 'node:assert/strict'
import { readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { refusalDuring, SYNC_LABEL } from '../src/shared/app/busy.ts'
import { toWire } from '../src/shared/app/wire.ts'
import { startTestApp, type TestApp } from './support/app.ts'
import { controlsOf } from './support/controls.ts'
import { SAMPLE_DAY } from './support/month.ts'
import { baseData } from './support/portal/areas/base-data.ts'
import { framework } from './support/portal/areas/framework.ts'
import { CONTROL_WIDTH, placeOfControl } from './support/portal/areas/samples.ts'
import { type DrivenView, openPortalPage, viewInWindow } from './support/portal/driving.ts'
import { startTestPortal, type TestPortal } from './support/portal/index.ts'
import { inventSchool } from './support/school.ts'
import { eventually } from './support/waiting.ts'

const school = inventSchool()
const FUND_ADDRESS = 'https://fund.example.invalid/'
const outsidePages = { [FUND_ADDRESS]: '公积金' }
let portal: TestPortal
let app: TestApp
let view: DrivenView

before(async () => {
  portal = await startTestPortal(school)
  app = await startTestApp({
    now: SAMPLE_DAY,
    env: { PAYROLL_PORTAL_HOST: portal.host },
    outsidePages,
  })
  // The school is stored without salary rows, so that the later test can tell an untouched table
  // from a filled one.
  await app.storeSchool({ ...school, rows: {} })
  view = await openPortalPage(app)
})
after(async () => {
  await app?.stop()
  await portal?.stop()
})

const { button, see } = controlsOf(() => app.page)
const tab = (name: string) => app.page.getByLabel('网页标签').getByRole('button', { name })
const picture = () => app.page.locator('canvas:visible')
/**
 * The portal's page is drawn on a canvas and has no elements to look up here, so a control is
 * clicked by its position.
 */
const clickControl = (name: Parameters<typeof placeOfControl>[0]) =>
  picture().click({ position: placeOfControl(name) })

/**
 * Two animation frames are awaited because the first callback still runs before its frame is
 * painted; by the second, one has been.
 */
async function showControls() {
  await view.go('/samples/controls')
  // The view takes clicks only once it is drawn.
  await view.run(
    'new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn)))',
  )
}

test('what the user types, pastes, chooses and confirms reaches the portal', async () => {
  const { page } = app
  const file = join(app.root, '附件.txt')
  writeFileSync(file, '附件内容')
  // Queued ahead, since the click on the file control further down opens the dialog at once.
  await app.queueDialogs(file)
  await tab('业务操作 440101-0101').waitFor()
  await showControls()

  await clickControl('text')
  // Playwright's keyboard cannot compose, so an input method is imitated over the DevTools
  // protocol: gong is the unfinished composition, and 工资 replaces it.
  const keys = await page.context().newCDPSession(page)
  await keys.send('Input.imeSetComposition', { text: 'gong', selectionStart: 4, selectionEnd: 4 })
  await keys.send('Input.insertText', { text: '工资' })
  await page.keyboard.type('3A!')
  // Backspace takes the exclamation mark away again, so 工资 and 3A! end as 工资3A, which is then
  // selected and copied.
  for (const key of ['Backspace', 'Control+a', 'Control+c']) await page.keyboard.press(key)
  await eventually(async () => (await page.evaluate('navigator.clipboard.readText()')) === '工资3A')
  assert.equal(await picture().getAttribute('title'), '摘要')
  // The focus moves to the next field, where the copied text is pasted. The fields text and pasted
  // must therefore arrive alike.
  await page.keyboard.press('Tab')
  await page.keyboard.press('Control+v')

  await clickControl('batch')
  await page.getByRole('option', { name: '补发' }).click()
  const day = placeOfControl('day')
  // Moves the click towards the right end of the field, where a date input has its picker button;
  // a click elsewhere would just set the focus.
  await picture().click({ position: { ...day, x: day.x + CONTROL_WIDTH / 2 - 12 } })
  await page.getByLabel('网页的日期').fill('2025-03-10')
  await page.getByLabel('网页的日期').waitFor({ state: 'detached' })
  await clickControl('file')
  // The form must not be sent before the chosen file has reached it.
  await eventually(() => view.run('document.forms[0].file.files.length'))

  // The form is sent for 确定 alone, so the two rounds must leave one request, which the last line
  // counts.
  for (const answer of ['取消', '确定']) {
    await clickControl('send')
    await see('确定提交吗？')
    await button(answer).click()
  }
  // The file is taken out of the body first, as its content has to be read by itself, while the
  // other fields can be compared whole.
  const { file: upload, ...fields } = (await eventually(() => portal.received('/send')[0])).body
  assert.deepEqual(fields, { text: '工资3A', pasted: '工资3A', batch: '补发', day: '2025-03-10' })
  assert.equal(await upload.text(), '附件内容')
  assert.equal(portal.received('/send').length, 1)
})

test('a pop-up becomes a tab with the same login; the 预算 Key tab has none', async () => {
  await showControls()
  await clickControl('popup')
  await tab('通知').waitFor()
  assert.equal(portal.received('/notice').length, 1)

  await app.page.getByTitle('用预算 Key 新开独立页').click()
  await tab('预算 Key（临时）').waitFor()
  const keyTab = await viewInWindow(app, 3)
  // A question that meets the page's way to the login form is lost with the page.
  const title = () => keyTab.run('document.title').catch(() => undefined)
  // Landing on the login form shows that this tab does not share the login of the others.
  await eventually(async () => (await title()) === '登录')
  await app.page.getByTitle('关闭标签').last().click()
  assert.equal(await tab('通知').getAttribute('aria-current'), 'true')
  // The search fails if it finds more than one match, so this line also requires that a single
  // closable tab is left.
  await app.page.getByTitle('关闭标签').click()
})

test('a portal that is out of reach says so, and 刷新 brings it back', async () => {
  portal.misbehave('/controls', { answer: 'drop' })
  await button('刷新').click()
  await see('暂时打不开一体化系统')
  portal.behave()
  // The page that reports the trouble has its own 刷新 beside the one of the toolbar; the last one
  // is meant.
  await button('刷新').last().click()
  await picture().waitFor()
})

test('刷新 opens an outside site at the address that was set meanwhile', async () => {
  // Nothing answers at the address the site has so far. Only FUND_ADDRESS is given a page, so the
  // tab can open just if 刷新 reads the address anew.
  await button('公积金').click()
  await see('暂时打不开公积金')
  await app.request('external-sites:set', { gongjijin: FUND_ADDRESS })
  await button('刷新').last().click()
  await app.page.getByTitle(FUND_ADDRESS).waitFor()
  await app.page.getByTitle('关闭标签').click()
})

test('the salary tables are filled from the exports, but never from a part of them', async () => {
  const names = () => app.sql('SELECT 姓名 FROM 在职工资')
  const reloaded = Promise.withResolvers<void>()
  // Holds the reload back, so that the initialisation is pressed while the old page is still about
  // to be replaced.
  portal.misbehave('/controls', { until: reloaded.promise })
  await button('刷新').click()
  await tab('业务操作 440101-0101').locator('.is-loading').waitFor()
  // One refused export is enough to stop the whole: the message counts 1 failed combination and
  // the table stays empty.
  portal.misbehave('expExcelPost', { answer: 403, times: 1 })
  await button('初始化工资数据').click()
  // Time enough to begin in the old page, and to be lost with it.
  setTimeout(reloaded.resolve, 1000)
  await see('一体化工资导出不完整：1 个组合失败；为避免覆盖本地数据，未执行重新初始化。')
  assert.deepEqual(await names(), [])

  // From here on the portal fails for single combinations, type 2 with batch 2 and, below, type 1
  // altogether. These are skipped as having no data and named to the user, unlike the 403 above,
  // which stops everything.
  portal.misbehave('expExcelPost', {
    answer: 502,
    when: ({ body }) => body.saltypeid === '2' && body.salbatch_id === '2',
  })
  portal.misbehave('loadSalaryCollection', {
    answer: 500,
    when: ({ body }) => body.saltype_id === '1',
  })
  await button('工资数据').click()
  await button('更多操作').click()
  await app.page.getByRole('menuitem', { name: '从一体化重新初始化' }).click()
  // One row from each of the three tables makes the 3 rows of the message.
  await see('已初始化工资数据：导入 3 行（在职工资 1 行；退休工资 1 行；其他工资 1 行）')
  await see(/一体化没有给出 002事业 批次002、001行政 各批次 的工资，已按无数据跳过/)
  await app.page.getByText(school.people[0].name).waitFor()
  assert.match(await app.log(), /\[salary-export\] 💾 2 个文件待入库/)
})

test('自动填入 stores the budget codes of the unit’s own account set', async () => {
  const dialog = app.page.getByRole('dialog', { name: '系统设置' })
  const fill = () => dialog.getByRole('button', { name: '自动填入' }).first().click()
  const login = portal.of(framework)
  // Another unit's account set is put first and made the current one. Taking the first or the
  // current set would fill in the wrong codes; those wanted are in S-1.
  login.accountSets.unshift({ id: 'S-0', text: '澄阜县第二小学' })
  login.accountSetId = 'S-0'
  const [, active, retired] = portal.of(baseData)['S-1']
  active.code = '3301'
  await button('设置 / 备份').click()

  // The first attempt gets the login page in place of data and must ask for the login. The rule
  // holds for one request, so the second attempt goes through.
  portal.misbehave('getBaseInfoListInside', { answer: 'login-page', times: 1 })
  await fill()
  await see('请先登录 0101 业务账号后再点自动填入')
  await fill()
  await see(`已填入并保存：事业人员工资 3301；退休提租补贴 ${retired.code}`)
  // Reads the setting back from the app, as the message alone does not prove that it was stored.
  assert.equal((await app.request('unit-settings:get')).budgetActiveCode, '3301')
  await dialog.getByRole('button', { name: '关闭', exact: true }).click()
  // Leaves the portal for another page, so that its tab is hidden when the next test asks its
  // question.
  await button('工资数据').click()
})

test('a hidden tab can ask its question', async () => {
  // Not awaited here: confirm returns when somebody answers, and waiting at this point would block
  // the test before it could press the button.
  const answer = view.run(`confirm('继续吗？')`)
  await see('继续吗？')
  await button('确定').click()
  assert.equal(await answer, true)
})

test('a downloaded workbook goes to the import folder; one that is cut off leaves nothing', async () => {
  await button('一体化系统').click()
  await showControls()
  portal.misbehave('/download', { answer: 'half' })
  await clickControl('download')
  await see(/^一体化下载未完成（\w+）：工资\.xlsx$/)
  // Neither the cut-off workbook nor a temporary piece of it may remain in the folder.
  assert.deepEqual(readdirSync(join(app.instance.importFolder, '下载待识别')), [])

  portal.behave()
  await clickControl('download')
  await see(/^已自动入库：工资\.xlsx → .*一体化_工资_\d{8}_\d{6}_\d\.xlsx/)
})

test('the business tab waits for the unit while a sync keeps its settings back', async () => {
  const refusal = toWire({ error: refusalDuring(SYNC_LABEL) })
  // The body is looked at first, so just requests for the unit's settings use up the count. Four
  // are refused, and from the fifth on they go through to the app; the tab must appear without any
  // further press.
  let refusals = 4
  await app.page.route('**/request', (route) =>
    route.request().postData()?.includes('unit-settings:get') && refusals-- > 0
      ? route.fulfill({ body: refusal })
      : route.fallback(),
  )
  await app.page.reload()
  await tab('业务操作 440101-0101').waitFor()
})
