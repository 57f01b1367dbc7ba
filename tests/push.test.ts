/** From the buttons of the real window into the test portal, and back to the status tags. */

import assert from 'node:assert/strict'
import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { startTestApp } from './support/app.ts'
import { controlsOf } from './support/controls.ts'
import { salaryExportBytes } from './support/history.ts'
import { reimburseInvoices } from './support/invoices.ts'
import { generateMonth, prepareMonth, SAMPLE_DAY } from './support/month.ts'
import { payments } from './support/portal/areas/payments.ts'
import { salaryImport } from './support/portal/areas/salary-import.ts'
import { salaryReview } from './support/portal/areas/salary-review.ts'
import { voucherImport } from './support/portal/areas/voucher-import.ts'
import { openPortalPage } from './support/portal/driving.ts'
import { startTestPortal } from './support/portal/index.ts'
import { centsOf } from './support/portal/uploads.ts'
import { inventSchool } from './support/school.ts'
import { closeToasts } from './support/toasts.ts'
import { eventually } from './support/waiting.ts'

/**
 * The portal is started first because the app takes its host from the environment.
 */
const portal = await startTestPortal()
const app = await startTestApp({ now: SAMPLE_DAY, env: { PAYROLL_PORTAL_HOST: portal.host } })
after(async () => {
  await app.stop()
  await portal.stop()
})
const input = await prepareMonth(app)
// Only what has changed since last month gets a salary file.
const february = inventSchool(3, { year: 2025, month: 2 })
// Makes the first person's pay in February differ from March, which gives the push a change to
// send.
february.rows.在职工资[0].岗位工资 = 1000
const exported = join(app.root, '二月.xlsx')
writeFileSync(exported, salaryExportBytes(february, '在职工资'))
// The import asks for its files in a dialog, so the answer has to be queued before the request.
await app.queueDialogs([exported])
await app.request('history-salary:import-files')
const { run, report } = await generateMonth(app, input)
const { batchNo } = await reimburseInvoices(app, '2025-03-10', [{}])
await app.request('auth:logout')
await app.page.reload()

const { button, press, see } = controlsOf(() => app.page)
/**
 * Reads the file anew at each call, as lines are still added while a push runs. The date in its
 * name is the app's sample day, not the real one.
 */
const pushLog = () =>
  readFileSync(join(app.instance.userDataRoot, '推送日志', 'push-2025-03-10.log'), 'utf8')
/**
 * A function and not a stored list, since deleteNamedRecords replaces the array of rows.
 */
const pendingPayments = () => portal.of(payments).rows

/** Just what the question names, word by word; answers how many payments are left. */
function deleteNamedRecords(question: string) {
  // Takes the start of the summaries and the kinds, parted by 、, from the question itself. If the
  // wording no longer names them, the test fails with the whole question as its message.
  const [, staff, kinds] = /：(实验小学3月份在职)(.*)/.exec(question) ?? assert.fail(question)
  const isNamed = ({ use_des: summary }: Record<string, string>) =>
    summary.startsWith(staff) && kinds.split('、').some((kind) => summary.includes(kind))
  const payable = portal.of(payments)
  payable.rows = payable.rows.filter((row) => !isNamed(row))

  const [, vouchers] = /凭证列表：2025年3月的(.*)/.exec(question) ?? assert.fail(question)
  const ledger = portal.of(voucherImport)
  // The question quotes summaries, but a voucher has several lines. The quoted ones give the
  // voucher numbers, and then each line with such a number goes, so that no half voucher remains.
  const numbers = ledger.lines
    .filter(({ cells }) => vouchers.includes(`“${cells[7]}”`))
    .map(({ cells }) => cells[2])
  ledger.lines = ledger.lines.filter(({ cells }) => !numbers.includes(cells[2]))
  return payable.rows.length
}

await openPortalPage(app)

test('全部推送 brings each file once and sends the salary to review, while the clerk is elsewhere', async () => {
  await press('工资业务')
  await press('全部推送')
  await see('推送过程')
  // Leaves the portal's page while the push is under way; it has to finish all the same.
  await press('工资业务')
  await see('推送和自动送审完成')
  for (const name of ['凭证', '保险', '工资']) await see(`${name} 已推送`)

  // The empty rest proves a single upload, and the bytes must be those of the generated file.
  const [voucher, ...others] = portal.received('gl_import_file_json')
  assert.deepEqual(
    [await voucher.body.file[0].bytes(), others],
    [new Uint8Array(readFileSync(run.voucherImportPath as string)), []],
  )
  const { rows } = report.sheets.find(({ name }) => name === '保险导入') ?? assert.fail()
  // Compared in cents, so that differences in how the amounts are written do not matter.
  assert.equal(
    centsOf(pendingPayments().map((row) => row.pay_sum_amt)),
    centsOf(rows.map((row) => row[5])),
  )
  const { changes, backpay } = portal.of(salaryImport)
  // Two salary files were uploaded with two changed entries, and back pay for one person.
  assert.deepEqual([portal.received('sal_imp').length, changes.size, backpay.length], [2, 2, 1])
  assert.ok(portal.of(salaryReview).every(({ isSent }) => isSent))
  // The log is written line after line, behind the push.
  await eventually(() => /凭证：完成.*补发工资：完成.*保险：完成/s.test(pushLog()))
  assert.match(
    pushLog(),
    /^\[2025-03-10 [\d:]{8}\] #1 \[上传\]\[后台接口\] INFO .*工资：后台接口推送，无需跳转页面$/m,
  )
})

test('back pay that is in the portal is left out of the next push', async () => {
  await press('推送工资')
  await see('工资已经推送过或标记为需要重推，继续会重新推送并覆盖原推送状态。')
  await press('重新推送')
  await see('补发工资（事业）未自动上传：')
  await see('一体化推送完成：全部 2 项成功')
  // Still the one upload from the first push. The salaries are sent again, but back pay would be
  // paid twice.
  assert.equal(portal.received('imp_jsbfExcel').length, 1)
})

test('推送报账 ends on the card as 推送失败 or 已推送', async () => {
  const countBefore = pendingPayments().length
  // A 502 does not tell whether the portal has stored the payment. The card therefore says 推送失败,
  // with the result unknown, and undoing the batch brings up a question first.
  portal.misbehave('savePayRawData', { answer: 502, times: 1 })
  await press('报账业务')
  await press('已报发票')
  await see(`当前批次：${batchNo}`)
  await press('推送报账')
  await see('推送结果汇总')
  await press('知道了')
  await press('报账业务')
  // Anchored at both ends so that the status itself is meant and not a longer message containing
  // the same words.
  await see(/^推送失败$/)
  await see('报账推送结果不明（savePayRawData HTTP 502）')
  await press('撤销该批')
  await see('该批次推送过但结果未确认')
  await press('取消')

  await press('推送报账')
  await press('继续推送')
  await see('✅ 报账已推送 1 条')
  await press('报账业务')
  await see(/^已推送$/)
  // Leaves out the payments that were there before. The failed attempt and the repeated one
  // together must have added a single payment of 100.00.
  assert.deepEqual(
    pendingPayments()
      .slice(countBefore)
      .map((row) => row.pay_sum_amt),
    ['100.00'],
  )
})

test('after a power cut in the middle of a push, nothing goes again unasked', async () => {
  // Waits until the earlier push has ended in the log, so that the count taken next cannot grow by
  // one of its requests.
  await eventually(() => /报账：完成.*一体化推送完成/s.test(pushLog()))
  const sentCount = portal.received('savePayRawData').length + 1
  // The portal keeps the payment but gives no answer, which is the worst moment for the app to
  // die: the money request exists and the app does not know it.
  portal.misbehave('savePayRawData', { answer: 'hang', isStored: true })
  await press('工资业务')
  await press('推送保险')
  await press('重新推送')
  // Killing the app before the request has arrived would test a push that had not begun.
  await eventually(() => portal.received('savePayRawData').length === sentCount)
  await app.kill()
  await app.restart()
  await press('工资业务')
  await press('全部推送')
  await see('保险本月已经推送过或结果未确认，请先到一体化核对，确认没有再推送，避免重复。')
  await press('取消')
  // After the restart and the cancelled question, the number of requests is the same as before the
  // kill.
  assert.equal(portal.received('savePayRawData').length, sentCount)
})

test('a month that is deleted and generated again is asked about too', async () => {
  // Both are refused for as long as a request of the window is under way.
  await eventually(() => app.request('monthly-payroll:delete-run', run.id).catch(() => false))
  await eventually(() => generateMonth(app, input).catch(() => false))
  await app.page.reload()
  await press('工资业务')
  await press('全部推送')
  // The new run has never been pushed itself, so the warning must come from what is remembered for
  // the month.
  await see('保险、凭证本月已经推送过或结果未确认')
  await press('取消')
})

test('a push without change in anybody’s pay finds the salary in review, and ends well', async () => {
  // Ends the hanging answers, which had lasted through the restart because they belong to the
  // portal.
  portal.behave()
  await press('全部推送')
  await see(/如已有下列记录，请先在一体化全部删除/)
  // Does what the question asks of the clerk and deletes precisely the records it names. Were its
  // list too short, the counts at the end would be too high.
  const otherPayments = deleteNamedRecords(
    await app.page.locator('.el-message-box__message').innerText(),
  )
  await press('重新推送')
  await see('推送完成，工资已送审过')
  const [voucherRows, paymentRows] = ['凭证', '保险导入'].map(
    (name) => report.sheets.find((sheet) => sheet.name === name)?.rows,
  )
  assert.equal(portal.of(voucherImport).lines.length, voucherRows?.length)
  // The payments that the question did not name plus one for each row of 保险导入: nothing is doubled
  // and nothing unrelated was deleted.
  assert.equal(pendingPayments().length, otherPayments + Number(paymentRows?.length))

  await press('工资业务')
  await press('全部推送')
  await see('这条记录的推送和工资送审都已完成')
  const marker = join(app.instance.userDataRoot, 'last-business-restore.json')
  // The restore is dated a day after the push. The local record of a finished push no longer
  // settles the matter, so the text changes from completed to a question.
  writeFileSync(marker, JSON.stringify({ restoredAt: '2025-03-11T08:00:00Z' }))
  await press('全部推送')
  await see(/^本机恢复过备份：.*没有送审的请手工送审/s)
  await press('知道了')
  // The marker would otherwise add its warning to the questions of the next tests.
  rmSync(marker)
})

test('a run without the tax that lies ready, with other pay than was reviewed and an old payee is asked about', async () => {
  const sentCount = portal.received('gl_import_file_json').length
  // The tax workbook is left out of the run but still lies in the folder, which is the first thing
  // the questions must point out.
  const untaxed = { ...input, taxWorkbookPath: undefined }
  await eventually(() => generateMonth(app, untaxed).catch(() => false))
  const unit = await app.request('unit-settings:get')
  // Payments already in the portal have the former account, so the housing fund now differs from
  // what would be sent.
  await app.request('unit-settings:set', { ...unit, housingPayeeAccount: '6200000000000203' })
  await app.page.reload()
  await press('工资业务')
  // The reasons are gathered into one numbered question. Pushing the voucher alone gives three;
  // pushing everything adds the changed payee as the second, since only then do payments go out.
  const questions = {
    推送凭证: /^1\. 这份报表生成时还没有个税文件.*\n2\. 2025年3月工资上次送审.*\n3\. .*凭证本月/,
    全部推送:
      /^1\. .*\n2\. 以下付款.*的不同：实验小学3月份在职住房公积金。.*\n3\. .*送审.*\n4\. .*凭证本月/,
  }
  for (const [name, question] of Object.entries(questions)) {
    // The newest run stands first.
    await button(name).first().click()
    await see(question)
    await press('取消')
  }
  assert.equal(portal.received('gl_import_file_json').length, sentCount)
})

test('back pay that the other PC may have uploaded before its restore waits for the clerk’s word', async () => {
  // Removes the runs, the record of pushed back pay and the change log, so that this PC no longer
  // knows of its earlier uploads.
  for (const table of ['runs', 'backpay_push_ledger'])
    await app.sql(`DELETE FROM monthly_payroll_${table}`)
  await app.sql('DELETE FROM record_change_logs')
  await eventually(() => generateMonth(app, input).catch(() => false))
  const marker = join(app.instance.userDataRoot, 'last-business-restore.json')
  // Marks the restore as made by the other PC, whose uploads cannot be seen from here. That is why
  // the clerk has to decide about the back pay.
  writeFileSync(marker, JSON.stringify({ restoredAt: '2025-03-05T08:00:00Z', isOtherPcs: true }))
  const uploads = () => ['sal_imp', 'imp_jsbfExcel'].map((name) => portal.received(name).length)
  const [salaries, backpay] = uploads()

  await app.page.reload()
  await press('工资业务')
  await press('推送工资')
  await see(/^另一台电脑在 2025-03-05 恢复过备份，.*\n人员：王文华$/s)
  // Escape must count as no answer: nothing is sent, and the next press asks again.
  await app.page.keyboard.press('Escape')
  await press('推送工资')
  await press('不传补发')
  await see(/^一体化推送完成.*\n\n1 人的补发补扣.*\n人员：王文华$/)
  await press('知道了')
  // The two salary files went up once more while the back pay stayed at its former count.
  assert.deepEqual(uploads(), [salaries + 2, backpay])
  rmSync(marker)
})

test('a batch is neither pushed again nor reverted while its push runs', async () => {
  portal.misbehave('savePayRawData', { answer: 'hang' })
  const sentCount = portal.received('savePayRawData').length + 1
  await press('报账业务')
  await press('已报发票')
  await press('推送报账')
  await press('继续推送')
  // The push must have reached the portal before the buttons are tried; it then hangs there for
  // the rest of the test.
  await eventually(() => portal.received('savePayRawData').length === sentCount)
  await press('报账业务')
  for (const button of ['撤销该批', '推送报账']) {
    await press(button)
    await see('正在推送中，请等待当前推送完成后再试')
    // The toast is cleared so that the second button has to bring up its own and cannot pass on
    // that of the first.
    await closeToasts(app.page)
  }
  // Both presses must be turned down at once, without a question that the clerk could confirm.
  assert.equal(await app.page.locator('.el-message-box:visible').count(), 0)
  assert.equal(portal.received('savePayRawData').length, sentCount)
})

test('the push files are read only from the business folders, and the log keeps no token', async () => {
  // The path of this test itself: a file that exists, so the refusal can only come from where it
  // lies.
  const filePath = import.meta.filename
  assert.match(
    (await app.request('insurance-push:parse-xlsx', { filePath })).reason,
    /^保险文件路径不在业务目录内/,
  )
  assert.match(
    (await app.request('voucher-push:read-xlsx', { filePath })).reason,
    /^凭证文件路径不在业务目录内/,
  )
  await app.request('push-log:append', '6200000000000000011 /home?token=abc123')
  // The value of the token becomes three stars, while the long account number before it stays
  // readable in the log.
  assert.match(pushLog(), /6200000000000000011 \/home\?token=\*\*\*$/m)
})
