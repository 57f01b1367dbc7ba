/** From the tab 规则库 to the two buttons in the test portal, in the real window. */

import assert from 'node:assert/strict'
import { after, afterEach, test } from 'node:test'
import { startTestApp } from './support/app.ts'
import { controlsOf } from './support/controls.ts'
import { reimburseInvoices } from './support/invoices.ts'
import { ledger, VOUCHER_PAGE } from './support/portal/areas/ledger.ts'
import { BILLS_PAGE, inventBills, waitingBills } from './support/portal/areas/waiting-bills.ts'
import { openPortalPage } from './support/portal/driving.ts'
import { startTestPortal } from './support/portal/index.ts'
import { inventSchool } from './support/school.ts'
import { eventually } from './support/waiting.ts'

/**
 * Tests the voucher checker and the voucher generator through their buttons inside the portal's
 * page. The tests share one portal, one app and one page and run in order, so stored rules,
 * invoices and booked vouchers carry over. openWork loads a portal page into the inner frame;
 * check and generate then click the tool's button, wait for its run to end and return the text it
 * shows. Faults come from portal.misbehave, while books and waiting give direct access to the
 * portal's data.
 */
const school = inventSchool()
const portal = await startTestPortal(school)
const app = await startTestApp({
  now: '2025-03-10T09:00',
  env: { PAYROLL_PORTAL_HOST: portal.host },
})
afterEach(() => portal.behave())
after(async () => {
  await app.stop()
  await portal.stop()
})
await app.storeSchool({ ...school, rows: {} })
const view = await openPortalPage(app)
const { page } = app
const books = portal.of(ledger)
const waiting = portal.of(waitingBills)

/**
 * Script text, not a frame: it is evaluated in the portal page at each use and so reaches whatever
 * document the inner frame holds then.
 */
const WORK = 'frames[0].frames[0]'
const CHECK_BUTTON = 'salary-voucher-check-btn'
const GENERATE_BUTTON = 'ruzezav-auto-voucher-generate-btn'
const inWork = (id: string) => `${WORK}.document.getElementById('${id}')`
const { press, see } = controlsOf(() => page)

/** Opens a page in the portal's inner frame, as its menu does, and waits for the tool's button. */
async function openWork(address: string, buttonId: string) {
  await view.go('/portal/home')
  await view.run(`${WORK}.location = '${address}'`)
  await eventually(() => view.run(`Boolean(${inWork(buttonId)})`))
}

async function check(today = '2025-03-10'): Promise<string> {
  // The frame's clock is replaced only for new Date() without arguments; with arguments it works
  // as usual. Date here is the outer page's own, so a second call does not wrap the first call's
  // proxy.
  await view.run(`{
    const work = ${WORK}
    work.Date = new Proxy(Date, { construct: (_, at) => new Date(...(at.length ? at : ['${today}'])) })
    ${inWork(CHECK_BUTTON)}.click()
  }`)
  await eventually(() => view.run(`!${WORK}.__salaryVoucherChecker.state.isRunning`))
  // innerText leaves out what is not displayed, so this is the text of the month tab in front.
  return view.run(`${inWork('salary-voucher-check-panel')}.innerText`)
}

async function generate(): Promise<string> {
  await view.run(`${inWork(GENERATE_BUTTON)}.click()`)
  await eventually(() => view.run(`${inWork(GENERATE_BUTTON)}.dataset.running === '0'`))
  return view.run(`${inWork('ruzezav-auto-voucher-generate-status')}.textContent`)
}

async function openBills() {
  waiting.bills = inventBills()
  await openWork(BILLS_PAGE, GENERATE_BUTTON)
  await gridShows(waiting.bills.length)
}

const gridShows = (count: number) =>
  eventually(() => view.run(`${WORK}.jQuery('#bills').datagrid('getRows').length === ${count}`))

test('sound books have no findings, and January has nothing to check', async () => {
  await openWork(VOUCHER_PAGE, CHECK_BUTTON)
  assert.match(await check(), /1月、2月\s+凭证 5 张\s+异常凭证 0 张\s+余额表 2 个月.*未发现问题/s)
  assert.match(await check('2025-01-20'), /当前月份没有已结束月份可检查。/)
})

test('what cannot be read becomes a finding, and an ended login says so', async () => {
  portal.misbehave('getVoucherById', { answer: 500, when: ({ body }) => body.id === 'V-2-1' })
  // Only the first balance table comes back empty, which is January's; February's is read as
  // usual.
  portal.misbehave('loadNodeBookAllModel', { answer: {}, times: 1 })
  // The lists of the run before stand in.
  portal.misbehave('loadVoucherPageisQuery', { answer: 502 })
  portal.misbehave('loadPayVoucherNote', { answer: 503 })
  assert.match(await check(), /凭证 5 张.*个严重问题，1 个提醒.*1月余额表没有返回数据/s)
  const february = `${WORK}.document.querySelector('[data-check-month-tab="2"]').click()
    ${inWork('salary-voucher-check-panel')}.innerText`
  assert.match(await view.run(february), /2月 记账-1读取失败：HTTP 500.*HTTP 503.*余额表本期发生/s)

  portal.behave()
  portal.misbehave('loadPayVoucherNote', { answer: { status_code: '9999', reason: '无权访问' } })
  assert.match(await check(), /入账通知书接口读取失败：无权访问/)

  portal.misbehave('loadVoucherPageisQuery', { answer: 'login-page' })
  await openWork(VOUCHER_PAGE, CHECK_BUTTON)
  assert.match(await check(), /接口返回了页面，请确认一体化登录状态/)
})

test('a rule typed key by key is stored, and the checker follows it', async () => {
  const openTab = async () => {
    await press('设置 / 备份')
    await page.getByRole('tab', { name: '规则库' }).click()
  }
  const card = page.getByRole('article', { name: '关键词科目组合' })
  await openTab()
  await press('新增科目组合规则')
  // Typing key by key passes through half-finished texts, such as one ending in a comma, which
  // fill would skip.
  await card.getByLabel('摘要关键词').pressSequentially('办公费，纸张')
  await card.getByLabel('应包含科目').pressSequentially('4609 其他收入 贷\n7201 支出 借')
  const security = page.getByRole('article', { name: '保安安保改物业管理费' })
  await security.getByPlaceholder('多个值用逗号或顿号分隔').fill('保安、安保、门卫')
  await press('保存规则库')
  await see('规则库已保存')
  await press('关闭')
  await openTab()
  assert.equal(await card.getByLabel('应包含科目').inputValue(), '4609 其他收入 贷\n7201 支出 借')
  assert.equal(await security.getByPlaceholder('多个值').inputValue(), '保安，安保，门卫')
  assert.equal(await page.getByText('用户已修改').count(), 1)
  await press('关闭')

  const asset = { reimbursement_subject: '办公设备购置', total_amount: 6000, pay_amount: 6000 }
  // Two invoices of 6000 make the 12,000.00 in the report; against 10,000.00 booked as fixed
  // assets, 2,000.00 is missing.
  await reimburseInvoices(app, '2025-02-10', [asset, asset])
  const notice = {
    pay_date: '2025-01-09',
    pay_amt: 5,
    payee_acct_name: '',
    is_confirm: '1',
  } as const
  // The notice to be found stands behind 200 others, so a list cut off at 200 would miss it. Its
  // markup has to reach the report as plain text.
  books.notices = Array.from({ length: 201 }, (_, index) => ({
    ...notice,
    pay_note_no: `N${index}`,
    use_des: index < 200 ? '办公费' : '<img src=x>退票',
  }))
  await openWork(VOUCHER_PAGE, CHECK_BUTTON)
  // A tool that was being installed as the page loaded first holds what was known before.
  const known = `${WORK}.__salaryVoucherChecker.options.accountingCheckData`
  await eventually(() => view.run(`${known}.assetCandidates.length === 2`))
  const report = await check()
  for (const text of [
    '摘要包含“办公费 / 纸张”，凭证应包含指定科目，当前缺少：4609 其他收入、7201 支出。',
    '摘要：<img src=x>退票',
    '固定资产入账核验：未核到（资产发票 2 笔 12,000.00 元，凭证固定资产借方累计 10,000.00 元，差额 2,000.00 元）。',
  ])
    assert.ok(report.includes(text), `${text} in ${report}`)
})

test('an objection stops at its group, and a new run saves only what still waits', async () => {
  await openBills()
  const booked = books.vouchers.length
  waiting.objections.支付物业管理费 = [{ auditMessage: '缺少合同' }]
  assert.equal(await generate(), '自动生成凭证失败：30209 物业管理费 凭证审核未通过：\n缺少合同')
  await gridShows(4)

  waiting.objections = {}
  assert.equal(
    await generate(),
    '自动生成凭证完成：处理 1 条，保存 1 张凭证\n已排除支付退款 1 条，对应直接支付 1 条',
  )
  // The slice covers both runs: the voucher of 500 was saved before the objection stopped the
  // first, the one of 4200 by the second.
  assert.deepEqual(
    books.vouchers.slice(booked).map((v) => [v.summary, v.accessory_num, v.details[0].deb_money]),
    [
      ['支付办公费', 2, 500],
      ['支付物业管理费', 1, 4200],
    ],
  )
  // Of the 4 rows one was processed. The refund and its direct payment are among the 3 that stay,
  // and none of them is due for a voucher.
  await gridShows(3)
  assert.match(await generate(), /^当前列表没有符合规则的待生成单据/)
})

test('a save that gets no answer arrives once', async () => {
  await openBills()
  const sent = portal.received('insertVoucherDTOList').length
  // Requests sent at once can leave several connections open. A browser may repeat a request by
  // itself when a reused connection drops, so the save is tried where that could happen.
  await view.run(
    `Promise.all([1, 2, 3, 4].map((n) => fetch('/new-framework-engin2/userAcctSets?time=' + n))).then(() => {})`,
  )
  // The portal stores the voucher but gives no answer, so sending it again would book it twice.
  portal.misbehave('insertVoucherDTOList', { answer: 'drop', isStored: true })
  assert.match(await generate(), /不能确认是否已保存/)
  assert.equal(portal.received('insertVoucherDTOList').length, sent + 1)
  await gridShows(4)
})

test('a new version of the tool starts no second run, and none without its rules', async () => {
  const start = (ruleLibrary?: object) =>
    view.runEntry('auto-voucher-generate/main.ts', { autoStart: true, ruleLibrary })
  await openBills()
  assert.match((await start()).reason, /没有读取到自动生成凭证规则/)

  // The audit never answers, which keeps the first run going while the second is started.
  portal.misbehave('middleAuditVoucher', { answer: 'hang' })
  await openBills()
  // alert is replaced first: a real one would block the page, and its text could not be read
  // afterwards.
  await view.run(
    `window.alert = (text) => { window.alerted = text }; ${inWork(GENERATE_BUTTON)}.click()`,
  )
  const { autoVoucherGenerateRules } = await app.request('rule-library:get')
  assert.equal((await start({ ...autoVoucherGenerateRules, updatedAt: 'later' })).reason, 'running')
  assert.match(await view.run('alerted'), /正在运行/)
})
