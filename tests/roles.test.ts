import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import type { Locator, Request } from 'playwright-core'
import { fromWire } from '../src/shared/app/wire.ts'
import { requests } from '../src/shared/requests/index.ts'
import { startTestApp } from './support/app.ts'
import { askReimbursement, reimburseInvoices, sampleInvoice } from './support/invoices.ts'
import { generateMonth, prepareMonth, SAMPLE_DAY } from './support/month.ts'
import { logInToPortal } from './support/portal/driving.ts'
import { startTestPortal } from './support/portal/index.ts'
import { inventSchool } from './support/school.ts'
import { withSchoolHiredStaff } from './support/school-hired.ts'
import { sampleRegistration, startTravelService } from './support/travel-service.ts'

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

await generateMonth(app, await prepareMonth(app, { school: withSchoolHiredStaff() }))
const invoice = sampleInvoice(1, { total_amount: 731.59, pay_amount: 731.59 })
await askReimbursement(app, 'crud:insert', 'invoice', invoice)
await reimburseInvoices(app, '2025-03-10', [{}])

const troubles: string[] = []
const unanswered = new Set<Promise<void>>()
page.on('pageerror', (error) => troubles.push(error.message))
page.on('console', (message) => message.type() === 'error' && troubles.push(message.text()))
page.on('request', (request) => {
  const answered = noteFailure(request).finally(() => unanswered.delete(answered))
  unanswered.add(answered)
})

const PAYROLL = '在职工资 校聘工资 工资报账 历史工资信息表 自定义透视 职级简历'
const REIMBURSEMENT = '发票登记 差旅报账 记账科目'
const AMOUNTS = { salary: inventSchool().people[0].pay.应发工资, invoice: invoice.pay_amount }
/** Some of the pages, so that a walk which finds none cannot pass, and all the amounts seen. */
const users: [username: string, pages: string, amounts: string[]][] = [
  ['admin', `一体化系统 ${PAYROLL} ${REIMBURSEMENT} 危险操作`, ['invoice', 'salary']],
  ['payroll', `一体化系统 ${PAYROLL}`, ['salary']],
  ['reimbursement', `一体化系统 ${REIMBURSEMENT}`, ['invoice']],
  ['viewer', `${PAYROLL.replace('校聘工资 ', '')} ${REIMBURSEMENT}`, ['invoice', 'salary']],
]
for (const [username, pages, amounts] of users)
  test(`${username} opens every page without a refusal, an error or a foreign amount`, async () => {
    const opened: string[] = []
    const seen = new Set<string>()
    await walkPages(username, async (name) => {
      opened.push(name)
      for (const kind of await amountsOnPage()) seen.add(kind)
      assert.deepEqual(troubles.splice(0), [], name)
      if (username === 'viewer') assert.deepEqual(await offeredChanges(), [], name)
    })
    for (const name of pages.split(' ')) assert.ok(opened.includes(name), name)
    assert.deepEqual([...seen].sort(), amounts)
  })

async function walkPages(username: string, look: (name: string) => Promise<void>) {
  async function open(entry: Locator) {
    await entry.dispatchEvent('click')
    await pageHasLoaded()
    await look((await entry.innerText()).trim())
  }

  const address = page.url()
  await page.goto('about:blank')
  await app.login(username)
  const eventsBefore = app.events.length
  await page.goto(address)
  const modules = page.getByRole('navigation', { name: '模块' }).getByRole('button')
  if ((await modules.first().innerText()) === '一体化系统') await enterPortal(eventsBefore)
  for (const module of await modules.all()) {
    await open(module)
    const entries = page.locator('.side-layout > nav, main .views').getByRole('button')
    for (const entry of await entries.all()) await open(entry)
  }

  const settings = page.getByRole('button', { name: '设置 / 备份' })
  if (!(await settings.count())) return
  await open(page.getByRole('button', { name: '同步数据' }))
  await page.keyboard.press('Escape')
  await open(settings)
  for (const tab of await page.getByRole('dialog').getByRole('tab').all()) await open(tab)
}

/** Its tools ask for their inputs when they are installed, which is after the login there. */
async function enterPortal(eventsBefore: number) {
  const installing = page.waitForRequest(
    (request) => !!request.postData()?.includes(requests.execInAllPortalFrames.channel),
  )
  await logInToPortal(app, eventsBefore)
  await installing
}

/** An answer may lead to the next request, but only once it has been drawn. */
async function pageHasLoaded() {
  do {
    await Promise.all(unanswered)
    await page.evaluate(() => new Promise((done) => requestIdleCallback(done)))
  } while (unanswered.size)
}

async function noteFailure(request: Request) {
  const [channel] = request.url().endsWith('/request')
    ? (fromWire(request.postData() ?? '') as string[])
    : []
  // The portal's view is asked for pictures without end, and to show itself until it has loaded.
  if ([requests.nextWebviewPicture.channel, requests.showWebview.channel].includes(channel)) return
  const answer = await request
    .response()
    .then((response) => response?.text())
    .catch(() => '')
  const { error } = (channel && answer ? fromWire(answer) : {}) as { error?: string }
  if (error) troubles.push(`${channel}: ${error}`)
}

async function amountsOnPage() {
  const text = await page.evaluate(() => document.body.textContent.replaceAll(',', ''))
  return Object.entries(AMOUNTS)
    .filter(([, amount]) => text.includes(Number(amount).toFixed(2)))
    .map(([kind]) => kind)
}

function offeredChanges() {
  const name =
    /^\+ 记录|新增|编辑|修改|删除|作废|清空|保存|^写入|撤销|^导入|^导出|推送报账|月结|^生成|字段结构/
  return page.getByRole('button', { name, disabled: false }).allInnerTexts()
}
