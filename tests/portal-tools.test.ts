/** The portal's buttons, the recorder and the helper's page in the real window. */

import assert from 'node:assert/strict'
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import {
  defaultExternalSiteUrls,
  EXTERNAL_SITES,
  externalSitePartition,
} from '../src/shared/app/external-sites.ts'
import { startTestApp, type TestApp } from './support/app.ts'
import { controlsOf } from './support/controls.ts'
import { NOTICE_PAGE } from './support/portal/areas/notice-registration.ts'
import { PAYMENT_LIST } from './support/portal/areas/payments.ts'
import { PLAN_LIST } from './support/portal/areas/plans.ts'
import { SALARY_PAYMENT_PAGE } from './support/portal/areas/salary-payment.ts'
import { type DrivenView, openPortalPage, openView } from './support/portal/driving.ts'
import { startTestPortal, type TestPortal } from './support/portal/index.ts'
import { eventually } from './support/waiting.ts'

const folder = mkdtempSync(join(tmpdir(), 'portal-tools-'))
/**
 * Nothing lies at this path at first. The last test needs that for its first answer and writes the
 * script afterwards.
 */
const helper = join(folder, 'helper')
const [site] = EXTERNAL_SITES
const siteAddress = defaultExternalSiteUrls()[site.key]
let portal: TestPortal
let app: TestApp
let view: DrivenView

// The portal has to run first, because the app gets its host through the environment at start.
before(async () => {
  portal = await startTestPortal()
  app = await startTestApp({
    env: { PAYROLL_PORTAL_HOST: portal.host, PAYROLL_AUTOMATION_HELPER: helper },
    outsidePages: { [siteAddress]: '<title>外部网站</title>' },
  })
  // The switch is stored in the page's own storage, and the reload lets the page start with it
  // set.
  await app.page.evaluate(() => localStorage.setItem('xinchou.internalTools.enabled', '1'))
  await app.page.reload()
  view = await openPortalPage(app)
})
after(async () => {
  // If the start above fails half-way, one of the two is still undefined; the question marks let
  // the rest be cleaned up.
  await app?.stop()
  await portal?.stop()
  rmSync(folder, { recursive: true })
})

const { see } = controlsOf(() => app.page)
/**
 * Matches part of a name as well, so a button whose name is contained in another's needs an exact
 * search, as 开始采集 does below.
 */
const button = (name: string) => app.page.getByRole('button', { name })

test('after a dozen frame loads each page has its buttons once', async () => {
  const pages = [NOTICE_PAGE, PAYMENT_LIST, SALARY_PAYMENT_PAGE, PLAN_LIST]
  // Loads the four pages three times over, one after the other, which makes twelve loads. Each
  // frame is reused, so tools that were added without looking for earlier ones would show up
  // twice.
  await view.run(`(async () => {
    const frames = ${JSON.stringify(pages)}.map((src) => [src, document.createElement('iframe')])
    document.body.replaceChildren(...frames.map(([, frame]) => frame))
    for (const [src, frame] of [...frames, ...frames, ...frames])
      await new Promise((onload) => Object.assign(frame, { onload, src }))
  })()`)
  // The semicolon parts the frames and the comma the buttons within one, since joining a list of
  // lists writes the inner ones with commas. The first page has two buttons, the others one each;
  // a doubled button would repeat its label.
  const expected = '自动合并,已登记合并;自动录入;自动额度匹配;人员经费录入'
  const labels = `Array.from(frames, ({ document }) =>
    Array.from(document.querySelectorAll('[data-tool-button]'), (button) => button.textContent)).join(';')`
  await eventually(async () => (await view.run(labels)) === expected)
})

test('a recording holds neither the password nor the identity number that were sent', async () => {
  const [password, idCard] = ['qzjx-kv', '11010119900307851X']
  const file = join(folder, '录制.json')
  await view.go('/portal/home')
  // The password field is made 300 by 200 pixels so that the click at 60, 60 on the drawn picture
  // surely meets it.
  await view.run(`document.body.innerHTML = '<form><input type="password" name="mm"><input name="who"></form>'
    document.forms[0].mm.style.cssText = 'width: 300px; height: 200px'`)
  await button('开始录制').click()
  // The button changes its name once the recording runs. Keys typed before that would not be in
  // it, and the test would prove nothing.
  await button('停止录制').waitFor()
  await app.page.locator('canvas:visible').click({ position: { x: 60, y: 60 } })
  await app.page.keyboard.type(password)
  await app.page.keyboard.press('Tab')
  await app.page.keyboard.type(idCard)
  // The keys take a while to reach the page; sending the form before then would send half a
  // number.
  await eventually(async () => (await view.run('document.forms[0].who.value')) === idCard)
  // Sends both values in a request too, so that the recorded network traffic has to be masked as
  // well as the keys.
  await view.run(`fetch('/notices/list', { method: 'POST', headers: { 'content-type': 'application/json' },
    body: JSON.stringify(Object.fromEntries(new FormData(document.forms[0]))) }).then((answer) => answer.text())`)
  await app.queueDialogs(file)
  await button('停止录制').click()
  await see('录制已保存')
  await app.page.getByRole('dialog').getByRole('button', { name: '关闭', exact: true }).click()

  const text = readFileSync(file, 'utf8')
  const { byKind, screenshots } = JSON.parse(text)
  for (const kind of ['click', 'input', 'fetch', 'native-input', 'net-request'])
    assert.ok(byKind[kind], kind)
  assert.ok(existsSync(screenshots.final.path))
  // The first six and the last two characters remain with eight stars between them:
  // 110101********1X.
  assert.match(text, /110101\*{8}1X/)
  // Looks for the traces in other shapes too: KeyQ and Digit would be the codes of the keys
  // pressed, 1010119 a piece of the number, and *0307 a mask that covers too little.
  assert.doesNotMatch(text, /qzjx|KeyQ|Digit\d|1010119|\*0307/)
})

test('two recordings leave each other alone, and neither sees an outside site', async () => {
  const record = (order: string, sessionId: string, webContentsIds?: number[]) =>
    app.request(`integration:native-recorder-${order}`, { sessionId, webContentsIds })
  // Both recordings take the same view, so stopping 甲 would silence 乙 if they shared what is
  // attached to it.
  await record('start', '甲', [view.id])
  await record('start', '乙', [view.id])
  await record('stop', '甲')
  const outside = await openView(app, siteAddress, externalSitePartition(site.key))
  await openView(app, `${portal.origin}/portal/home`)
  // Asking for the outside view attaches nothing. The two that are tracked are the first view and
  // the portal page opened just before, which nobody named in a request.
  assert.deepEqual(await record('start', '乙', [outside.id]), { ok: true, attached: 0, tracked: 2 })
  const picture = await app.request('integration:capture-recording-screenshot', {
    webContentsId: outside.id,
  })
  assert.equal(picture.ok, false)

  const { events } = await record('stop', '乙')
  const kinds = new Set(events.map(({ kind }: { kind: string }) => kind))
  for (const kind of ['native-navigation', 'native-frame-navigation', 'net-response'])
    assert.ok(kinds.has(kind), kind)
})

test('pressing the business tab again, or coming back to the portal, brings the tools the newer totals', async () => {
  // Asks the portal's page itself for the total its tools hold, and repeats until the new amount
  // has arrived.
  const hasTotal = (total: number) =>
    eventually(() => view.run(`__salaryQuotaMatchLocalSummary.otherActualPayTotal === ${total}`))
  await app.sql(`INSERT INTO 其他工资 (证件号码, 姓名, 实发合计) VALUES ('1', '甲', 123)`)
  // The tab is already in front, so this press changes nothing but the totals.
  await app.page.getByLabel('网页标签').getByRole('button').first().click()
  await hasTotal(123)

  const modules = app.page.getByRole('navigation', { name: '模块' })
  await modules.getByRole('button', { name: '工资业务' }).click()
  // Changed while the portal is out of sight; coming back must replace 123 by 456.
  await app.sql(`UPDATE 其他工资 SET 实发合计 = 456`)
  await modules.getByRole('button', { name: '一体化系统' }).click()
  await hasTotal(456)
})

test('the helper’s answer is shown, whatever it logs before it and however it ends', {
  skip: process.platform === 'win32',
}, async () => {
  const collect = () => app.request('automation:collect-login-key')
  // The helper is a shell script, which is why the test is skipped on Windows. The mode makes it
  // executable when the file is first created, and later writes keep it.
  const writeHelper = (script: string) =>
    writeFileSync(helper, `#!/bin/sh\n${script}`, { mode: 0o755 })
  assert.equal((await collect()).phase, 'helper-missing')
  writeHelper('echo 没有找到窗口')
  assert.equal((await collect()).reason, '采集助手没有返回 JSON')

  // Prints its arguments before the JSON and ends with code 1, yet the answer has to be taken. Of
  // its three items, one differs just by spaces and one is empty, so a single candidate remains.
  writeHelper(
    `echo "$@"; echo '{"ok":true,"combos":[{"name":"经办甲","items":["经办甲"," 经办甲 ",""]}]}'; exit 1`,
  )
  await button('采集助手').click()
  await button('开始采集登录 Key 弹窗').click()
  await app.page.getByRole('button', { name: '开始采集', exact: true }).click()
  await see('采集完成，读取到 1 个候选 Key')
  await app.page.getByRole('cell', { name: '经办甲' }).waitFor()
})
