/*
 * Sends requests to a running core and checks the answers, the folders it opens and the lines it
 * logs. The core's clock starts at half past eleven at night on 10 March 2025, which fixes the
 * dates expected in names and entries.
 */
import assert from 'node:assert/strict'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { startTestCore } from '../../../tests/support/core.ts'
import type { AppSummary } from '../../shared/worksheets/worksheets.ts'

const core = await startTestCore({ now: '2025-03-10T23:30:00' })
after(() => core.stop())
await core.login()

test('the summary lists the views that people choose between', async () => {
  const summary: AppSummary = await core.request('app:get-summary')
  const viewsOf = (name: string) =>
    summary.worksheets.find((worksheet) => worksheet.name === name)?.views.map((view) => view.name)
  assert.deepEqual(viewsOf('在职工资'), ['全部', '工资(001)', '数币(002)'])
  assert.deepEqual(viewsOf('人事信息'), ['在职', '退休', '其他', '调出', '全部'])
  assert.equal(summary.tableCount, summary.worksheets.length)
})

test("a month's salary folder is made when it is first opened", async () => {
  assert.equal(await core.request('salary-output:open-period-folder', 2025, 2), '')
  assert.equal(core.opened.at(-1), join(core.instance.salaryOutputRoot, '2025-02'))
  // A month that is no number has to be refused before it can become part of a path.
  await assert.rejects(core.request('salary-output:open-period-folder', 2025, '../..'))
})

test('what pages report is cut and masked, a push is logged in the order it happened', async () => {
  const source = 'webview'.repeat(7)
  await core.request('app-log:append', source, `账号6222020200112233445。${'x'.repeat(3000)}`)
  const line = (await core.log()).split('\n').find((text) => text.includes('[renderer:'))
  // The source has 49 characters and is cut to 40: five times "webview" and then "webvi". Of the
  // 19 digits the first and last four remain, with eight stars between them whatever the number
  // hidden.
  assert.match(line ?? '', /\[renderer:(webview){5}webvi\] 账号6222\*{8}3445。x+$/)
  assert.ok((line ?? '').length < 2100)

  // The three are sent without waiting for one another, yet must be written in the order sent.
  await Promise.all(['一', '二', '三'].map((text) => core.request('push-log:append', text)))
  await core.request('push-log:open-folder')
  const folder = core.opened.at(-1) ?? ''
  assert.deepEqual(readdirSync(folder), ['push-2025-03-10.log'])
  const pushes = readFileSync(join(folder, 'push-2025-03-10.log'), 'utf8')
  assert.match(pushes, /^\[2025-03-10 23:3\d:\d\d\] 一\n\[.*\] 二\n\[.*\] 三\n$/)
})
