/*
 * Runs the history sync against an invented portal on a local server and a real test database. The
 * portal is renewed before each test, but the database is not: the first test stores December, and
 * the later ones compare with it or replace it. The order of the tests therefore matters. Failures
 * are listed in a table, and each must leave the stored month untouched.
 */
import assert from 'node:assert/strict'
import type { ServerResponse } from 'node:http'
import { after, beforeEach, test } from 'node:test'
import { openBusiness } from '../../../../tests/support/business.ts'
import {
  inventHistoryPortal,
  startHistoryPortal,
} from '../../../../tests/support/history-portal.ts'
import { inventSchool, storeSchool } from '../../../../tests/support/school.ts'
import {
  listHistorySalaryRecordsForPeriod,
  saveAutomaticMonthCloseHistory,
} from '../history/index.ts'
import { requestPortalApi } from './portal-api.ts'
import { listMissingPortalHistoryPeriods, resyncHistorySalaryPeriod } from './sync.ts'

const december = { year: 2024, month: 12 }
const march = { year: 2025, month: 3 }
const invent = () => inventHistoryPortal([inventSchool(3, march), inventSchool(3, december)])
const portal = invent()
const server = await startHistoryPortal(portal)
// Set before anything here sends a request, so that the sync reaches the local server.
process.env.PAYROLL_PORTAL_HOST = server.host
const business = await openBusiness()
const { db } = business
const { people } = storeSchool(db)
// March is stored as a closed month: the portal offers it, but it is not missing, and a resync of
// it must be refused.
saveAutomaticMonthCloseHistory(db, march)

beforeEach(() => {
  // The server holds this very object, so it is refilled in place rather than replaced. `page` is
  // named because a test may have set it.
  Object.assign(portal, invent(), { page: undefined })
  server.answerAll = undefined
})
after(async () => {
  server.stop()
  await business.shell.views.closeAll()
  await business.close()
})

const stored = () => listHistorySalaryRecordsForPeriod(db, december)
/**
 * Names count on from `first`, so pages with different starts differ in their first row, while two
 * calls with 0 look like a repeated page.
 */
const fullPage = (first: number, length = 500) =>
  Array.from({ length }, (_, index) => ({ name: `某${first + index}`, ic_id: '1' }))

test('the missing months are read for the agency of exactly our name', async () => {
  // One blank number makes the row incomplete, yet it is stored: three rows synced, one of them
  // invalid.
  portal.months[1].rows[5][0].ic_id = ''
  assert.deepEqual(await listMissingPortalHistoryPeriods(), {
    availablePeriods: 2,
    existingPeriods: 1,
    syncedPeriods: [december],
    syncedRows: 3,
    invalidRows: 1,
    warnings: ['2024年12月 有 1 条原始记录缺少姓名或证件号码，已保留并标记为人员信息不完整'],
  })
  const [{ salaryCategory, name, idCard, unitCode, values }] = stored()
  assert.deepEqual(
    [salaryCategory, name, idCard, unitCode, values.应发工资],
    ['002事业', people[0].name, people[0].idCard, '440101', 5710],
  )
  // December is now in the archive, so a second run finds nothing to read.
  assert.deepEqual((await listMissingPortalHistoryPeriods()).syncedPeriods, [])
})

const answering = (status: number, text: string) => () => {
  server.answerAll = (response: ServerResponse) => response.writeHead(status).end(text)
}
const paging = (page: typeof portal.page) => () => Object.assign(portal, { page })
/**
 * Each `arrange` runs after the portal has been renewed, so its change lasts for one test. The
 * second agency of the foreign pair has no name, and the message must end without it.
 */
const failures: [what: string, arrange: () => unknown, message: RegExp][] = [
  [
    'missing rows',
    paging((_, index) => ({ total: 1200, pageData: fullPage(index * 500, index ? 100 : 500) })),
    /2024年12月 002事业 明细未读取完整：接口报告 1200 行，实际读取 600 行/,
  ],
  ['a repeated page', paging(() => ({ pageData: fullPage(0) })), /分页接口重复返回同一页/],
  [
    'a foreign agency',
    () => Object.assign(portal, { agencies: [{ id: 1, NAME: '二中' }, { id: 2 }] }),
    /可用单位：二中$/,
  ],
  ['no audited month', () => Object.assign(portal, { months: [] }), /没有解析出可同步月份/],
  ['a month not offered', () => portal.months.pop(), /2024年12月 不在一体化可同步/],
  ['the login page', answering(200, '<html>登录</html>'), /请先在“一体化系统”登录/],
  ['a refusal', answering(200, '{"status_code":"9","reason":"无权限"}'), /接口返回异常：无权限/],
  ['a server error', answering(502, ''), /接口请求失败：.*getAllAgencyHN.* HTTP 502/],
]
for (const [what, arrange, message] of failures)
  test(`the stored month stays as it was after ${what}`, async () => {
    const before = stored()
    arrange()
    await assert.rejects(resyncHistorySalaryPeriod(december), message)
    assert.deepEqual(stored(), before)
  })

test('a sealed month is refused, and an empty answer replaces nothing', async () => {
  await assert.rejects(resyncHistorySalaryPeriod(march), /2025年3月 历史工资已封存/)
  // Without rows for any type the month has no records, so the sync warns and goes past the
  // saving.
  portal.months[1].rows = {}
  const { warnings } = await resyncHistorySalaryPeriod(december)
  assert.deepEqual(warnings, ['2024年12月 未读取到任何工资明细，未覆盖本地数据'])
})

test('reading ends at the reported total, and the month is replaced', async () => {
  // The 1000 rows belong to one type and fill two pages exactly. Only the reported total spares a
  // third request, which would make the count below 4.
  portal.months[1].rows = { 2: fullPage(0, 1000) }
  await resyncHistorySalaryPeriod(december)
  assert.equal(stored().length, 1000)
  // Two pages of those in service, one of the retired.
  assert.equal(portal.asked.filter((name) => name === 'loadSalaryAll').length, 3)
})

test('a silent portal and a lost connection each say what to do', async () => {
  const ask = (timeoutMs: number) => requestPortalApi({ partition: 'persist:test', timeoutMs }, '/')
  // The request is never answered, so the 200 ms run out.
  server.answerAll = () => {}
  await assert.rejects(ask(200), /一体化.*没有及时回答，请检查网络后重试/)
  // The long limit makes sure that the dropped connection is what fails, not the clock.
  server.answerAll = (response) => response.destroy()
  await assert.rejects(ask(30_000), /一体化.*连接不上，请检查网络后重试/)
})

test('a cookie that the portal sets goes with the next request', async () => {
  const cookies: unknown[] = []
  server.answerAll = (response) => {
    cookies.push(response.req.headers.cookie)
    response.writeHead(200, { 'set-cookie': 'SESSION=s1; Path=/' }).end('{}')
  }
  await assert.rejects(listMissingPortalHistoryPeriods(), /没有返回可访问单位/)
  // Three requests are made: two to warm up and one for the agencies. The first has no cookie yet;
  // the `{}` passes as a reply and fails only for want of agencies.
  assert.deepEqual(cookies, [undefined, 'SESSION=s1', 'SESSION=s1'])
})
