/*
 * Logs four roles into one running app, clicks through the pages each of them is offered, and
 * compares what appears with the rights of the session. The set-up at module level runs once and
 * fills the app with a month, invoices and a backup. Listeners on the page then collect errors in
 * `troubles` and open requests in `unanswered`, which `pageHasLoaded` waits for before a page is
 * judged. The tests share this one page and run in order: the batch test works with the login that
 * the portal test before it leaves behind. The last tests search the source text instead of
 * clicking.
 */
import assert from 'node:assert/strict'
import { globSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, test } from 'node:test'
import type { Locator, Request } from 'playwright-core'
import { fromWire } from '../src/shared/app/wire.ts'
import { groupedRequests, type RequestDefinition, requests } from '../src/shared/requests/index.ts'
import { startTestApp } from './support/app.ts'
import { controlsOf } from './support/controls.ts'
import { askReimbursement, reimburseInvoices, sampleInvoice } from './support/invoices.ts'
import { generateMonth, prepareMonth, SAMPLE_DAY } from './support/month.ts'
import { payments } from './support/portal/areas/payments.ts'
import { logInToPortal } from './support/portal/driving.ts'
import { startTestPortal } from './support/portal/index.ts'
import { inventSchool } from './support/school.ts'
import { withSchoolHiredStaff } from './support/school-hired.ts'
import { sampleRegistration, startTravelService } from './support/travel-service.ts'
import { eventually } from './support/waiting.ts'

/**
 * The portal and the travel service start before the app because their addresses go into its
 * environment.
 */
const portal = await startTestPortal()
const travel = await startTravelService({ applications: [sampleRegistration(1)] })
const app = await startTestApp({
  now: SAMPLE_DAY,
  env: { PAYROLL_PORTAL_HOST: portal.host, ...travel.env },
})
after(async () => {
  await app.stop()
  await portal.stop()
})
const { page } = app
/**
 * Kept because `enterAs` leaves for a blank page and has to find the way back.
 */
const address = page.url()
const modules = page.getByRole('navigation', { name: '模块' }).getByRole('button')
const { button, press, see } = controlsOf(() => page)

await generateMonth(app, await prepareMonth(app, { school: withSchoolHiredStaff() }))
/**
 * The pay amount doubles as the mark by which `amountsOnPage` recognises invoice data.
 */
const invoice = sampleInvoice(1, { total_amount: 731.59, pay_amount: 731.59 })
await askReimbursement(app, 'crud:insert', 'invoice', invoice)
await reimburseInvoices(app, '2025-03-10', [{}])
await app.sql(`UPDATE invoice SET file_path = '发票.ofd' WHERE id = 2`)
await app.queueDialogs(join(app.instance.dataRoot, 'backups', '月底.qhxcbackup'))
await app.request('backup:create-full')
// Diagnostics mode offers the most: it also leads the two area administrators into the settings.
await page.evaluate(() => localStorage.setItem('xinchou.internalTools.enabled', '1'))

/**
 * The walks empty this list after every page; the portal and batch tests let it grow.
 */
const troubles: string[] = []
const unanswered = new Set<Promise<void>>()
page.on('pageerror', (error) => troubles.push(error.message))
page.on('console', (message) => message.type() === 'error' && troubles.push(message.text()))
page.on('request', (request) => {
  // The `finally` callback runs in a later microtask, so even a request that is skipped at once is
  // added to the set before it is removed.
  const answered = noteFailure(request).finally(() => unanswered.delete(answered))
  unanswered.add(answered)
})

/**
 * Names are split at spaces, so a page whose own name contains a space cannot be listed here.
 */
const PAYROLL = '在职工资 校聘工资 工资报账 历史工资信息表 自定义透视 职级简历'
const REIMBURSEMENT = '发票登记 差旅报账 记账科目'
const AMOUNTS = { salary: inventSchool().people[0].pay.应发工资, invoice: invoice.pay_amount }
/** Some of the pages, so that a walk which finds none cannot pass, and all the amounts seen. */
const users: [username: string, pages: string, amounts: string[]][] = [
  ['admin', `一体化系统 ${PAYROLL} ${REIMBURSEMENT} 危险操作`, ['invoice', 'salary']],
  ['payroll', `一体化系统 ${PAYROLL} 备份与恢复 危险操作`, ['salary']],
  ['viewer', `${PAYROLL.replace('校聘工资 ', '')} ${REIMBURSEMENT}`, ['invoice', 'salary']],
  ['reimbursement', `一体化系统 ${REIMBURSEMENT} 采集助手 危险操作`, ['invoice']],
]
/** Buttons in places that several roles reach, each with the request that it cannot do without. */
const GUARDED_BUTTONS: Record<string, RequestDefinition> = {
  初始化工资数据: requests.initializeIntegratedSalaryData,
  同步数据: requests.runUnifiedSync,
  保存规则库: requests.setRuleLibrary,
  全量备份所有数据: requests.createFullBackup,
  选择全量备份恢复: requests.restoreFullBackup,
  恢复: requests.restoreFullBackup,
  岗位工资对照: requests.listWorksheetRecords,
  '开始采集登录 Key 弹窗': requests.collectIntegrationLoginKey,
  清空主要业务数据: requests.wipeAllData,
  外部打开: groupedRequests.invoice.openFile,
  用系统默认程序打开: groupedRequests.invoice.openFile,
}
/**
 * Alternatives without `^` match anywhere in a label, those with it only at the start: 编辑 is found
 * in the middle of a name, 生成 is not.
 */
const CHANGING_BUTTON =
  /^\+ 记录|新增|编辑|修改|删除|作废|清空|保存|^写入|撤销|^导入|^导出|推送报账|月结|^生成|字段结构/

for (const [username, pages, amounts] of users)
  test(`${username} meets no refusal, error, dead button or foreign amount on any page`, async () => {
    const opened: string[] = []
    const seen = new Set<string>()
    const offered = new Set<string>()
    // `splice(0)` hands over the errors and empties the list at once, so an error is reported with
    // the page on which it surfaced and not again on the next.
    await walkPages(username, async (name) => {
      opened.push(name)
      for (const kind of await amountsOnPage()) seen.add(kind)
      for (const text of await offeredButtons()) offered.add(text)
      assert.deepEqual(troubles.splice(0), [], name)
    })
    // The page names are a minimum, while the amounts must match exactly: a foreign amount fails
    // the test, and so does a missing one. The expected kinds are therefore written in sorted
    // order.
    for (const name of pages.split(' ')) assert.ok(opened.includes(name), name)
    assert.deepEqual([...seen].sort(), amounts)

    const mayAsk = await readRights()
    // The administrator must have met every button of the table, which shows that the names still
    // exist. For the others the check goes one way: a button on offer needs the right, but a right
    // needs no button.
    for (const [name, request] of Object.entries(GUARDED_BUTTONS))
      if (username === 'admin') assert.ok(offered.has(name), name)
      else assert.ok(mayAsk(request) || !offered.has(name), name)
    if (username === 'viewer')
      for (const name of offered) assert.doesNotMatch(name, CHANGING_BUTTON)
  })

test('in the portal, reimbursement gets the name of its unit and no tool that needs the salaries', async () => {
  const scripts: string[] = []
  // Attached before `enterAs`, because the scripts are sent while the portal's tools are being
  // installed.
  page.on('request', (request) => {
    const [channel, ...values] = sentIn(request)
    if (channel === requests.execInAllPortalFrames.channel) scripts.push(JSON.stringify(values))
  })
  const scriptWith = (text: string) => scripts.find((script) => script.includes(text))
  await enterAs('reimbursement')
  // The absence checks below mean something only once scripts have arrived, so a script that this
  // role does get is awaited first.
  await eventually(() => scriptWith('人员经费录入弹窗打开失败'))
  assert.ok(scriptWith('__salaryVoucherMerge')?.includes('澄阜县实验小学'))
  assert.ok(!scriptWith('自动额度匹配') && !scriptWith('自动送审前置校验失败'))
})

test('reimbursement, who may not read the unit settings, pushes a batch all the same', async () => {
  await press('报账业务')
  await press('已报发票')
  await press('推送报账')
  await see('一体化推送完成：全部 1 项成功')
  await button('报账业务').dispatchEvent('click')
  await see(/^已推送$/)
  assert.deepEqual(
    portal.of(payments).rows.map((row) => row.pay_sum_amt),
    ['100.00'],
  )
  // Nothing has emptied the list since the last walk, so this covers the portal login of the test
  // before as well.
  assert.deepEqual(troubles, [])
})

/** No walk opens every dialog, menu and row action, so these are held by what their code asks for. */
const areas: [username: string, rooms: string][] = [
  ['payroll', 'worksheets,payroll,temp-payroll,adjustments,print,reports,personnel'],
  ['reimbursement', 'invoices,reimbursement,travel'],
]
for (const [username, rooms] of areas)
  test(`the pages of ${username}'s own area make no request that is refused to it`, async () => {
    // Leaving the app first keeps a page of the previous user from sending requests under the new
    // session.
    await page.goto('about:blank')
    await app.login(username)
    const mayAsk = await readRights()
    // Pages reach ungrouped requests through `salaryApi` and the others through their group. The
    // pattern for `invoice` and `openFile` finds `invoice.openFile`, also with a line break before
    // the dot.
    const calls = Object.entries({ salaryApi: requests, ...groupedRequests }).flatMap(
      ([group, members]) =>
        Object.entries<RequestDefinition>(members).map(([name, request]) => ({
          call: new RegExp(`\\b${group}\\s*\\.${name}\\b`),
          request,
        })),
    )
    const code = globSync(`${import.meta.dirname}/../src/ui/{${rooms}}/**/*.{ts,vue}`)
      .map((file) => readFileSync(file, 'utf8'))
      .join('\n')
    const made = calls.filter(({ call }) => call.test(code)).map(({ request }) => request)
    // A moved folder or another way of calling would leave the list empty, and an empty list would
    // pass the check below.
    assert.ok(made.length > 30)
    assert.deepEqual(
      made.filter((request) => !mayAsk(request)),
      [],
    )
  })

/** Of whoever is logged in. */
async function readRights() {
  // The permissions are fetched once, so the returned function keeps answering for this user after
  // another login. A request whose policy names no permission is open to everybody.
  const { permissions } = await app.request('auth:get-session')
  return ({ policy }: RequestDefinition): boolean =>
    !policy.permission || permissions.includes(policy.permission)
}

async function walkPages(username: string, look: (name: string) => Promise<void>) {
  async function open(entry: Locator) {
    // Dispatching the event skips the checks for visibility and covering that an ordinary click
    // makes.
    await entry.dispatchEvent('click')
    await pageHasLoaded()
    const name = (await entry.innerText()).trim()
    await look(name)
    // `open` and `glanceAt` call each other, but only one level deep, since the detail button does
    // not bear the name of the list.
    if (name === '已报发票') await glanceAt(button('查看').first())
  }

  async function glanceAt(opener: Locator) {
    await open(opener)
    // The dialog must be gone before the walk goes on, or its content would count towards the next
    // page.
    await page.keyboard.press('Escape')
    await page.getByRole('dialog').waitFor({ state: 'hidden' })
  }

  await enterAs(username)
  // `all()` does not wait for elements. It relies on `enterAs` having seen the first module, and
  // further down on `pageHasLoaded`.
  for (const module of await modules.all()) {
    await open(module)
    const entries = page.locator('.side-layout > nav, main .views').getByRole('button')
    for (const entry of await entries.all()) await open(entry)
  }

  for (const sync of await button('同步数据').all()) await glanceAt(sync)
  const settings = page.getByRole('button', { name: /设置 \/ 备份|采集助手/ })
  // A role that has neither button ends its walk here.
  if (!(await settings.count())) return
  await open(settings.last())
  const tabs = page.getByRole('dialog').getByRole('tab').and(page.locator(':not(.is-disabled)'))
  for (const tab of await tabs.all()) await open(tab)
}

async function enterAs(username: string) {
  await page.goto('about:blank')
  await app.login(username)
  // Counted before the page loads, so that the portal login can tell new events from those of
  // earlier users.
  const eventsBefore = app.events.length
  await page.goto(address)
  // Only roles whose first module is the portal log in there; the others have no such view to wait
  // for.
  if ((await modules.first().innerText()) === '一体化系统') await enterPortal(eventsBefore)
}

/** Its tools ask for their inputs when they are installed, which is after the login there. */
async function enterPortal(eventsBefore: number) {
  // The wait is set up before the login and awaited after it. Awaiting it here would never end,
  // because the login is what leads to the installation.
  const installing = page.waitForRequest(
    (request) => !!request.postData()?.includes(requests.execInAllPortalFrames.channel),
  )
  await logInToPortal(app, eventsBefore)
  await installing
}

/** An answer may lead to the next request, but only once it has been drawn. */
async function pageHasLoaded() {
  do {
    // Answers are awaited first, then an idle moment in which the page can draw. If drawing has
    // sent further requests, the set is filled again and another round follows.
    await Promise.all(unanswered)
    await page.evaluate(() => new Promise((done) => requestIdleCallback(done)))
  } while (unanswered.size)
}

async function noteFailure(request: Request) {
  const [channel] = sentIn(request)
  // The portal's view is asked for pictures without end, and to show itself until it has loaded.
  if ([requests.nextWebviewPicture.channel, requests.showWebview.channel].includes(channel)) return
  // A request cut off by leaving the page has no answer; it becomes an empty text and counts as no
  // trouble.
  const answer = await request
    .response()
    .then((response) => response?.text())
    .catch(() => '')
  const { error } = (channel && answer ? fromWire(answer) : {}) as { error?: string }
  if (error) troubles.push(`${channel}: ${error}`)
}

/** The channel, and then the arguments. */
function sentIn(request: Request) {
  return request.url().endsWith('/request') ? (fromWire(request.postData() ?? '') as string[]) : []
}

async function amountsOnPage() {
  // Thousands separators are removed, so 1,234.50 on the page is found as 1234.50. `textContent`
  // also includes text that is hidden.
  const text = await page.evaluate(() => document.body.textContent.replaceAll(',', ''))
  return Object.entries(AMOUNTS)
    .filter(([, amount]) => text.includes(Number(amount).toFixed(2)))
    .map(([kind]) => kind)
}

async function offeredButtons() {
  // Disabled buttons are left out: showing one is not offering it.
  const texts = await page.getByRole('button', { disabled: false }).allInnerTexts()
  return texts.map((text) => text.trim())
}
