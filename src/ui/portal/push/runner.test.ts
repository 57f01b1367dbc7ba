/** The runner with the real scripts in a real view, but without its own pauses. */

import assert from 'node:assert/strict'
import { after, beforeEach, test } from 'node:test'
import { bundleScript } from '../../../../scripts/portal-scripts.ts'
import { startTestCore } from '../../../../tests/support/core.ts'
import { page } from '../../../../tests/support/portal/area.ts'
import { framework } from '../../../../tests/support/portal/areas/framework.ts'
import { payments } from '../../../../tests/support/portal/areas/payments.ts'
import { salaryImport } from '../../../../tests/support/portal/areas/salary-import.ts'
import { REVIEW_PAGE, salaryReview } from '../../../../tests/support/portal/areas/salary-review.ts'
import { voucherImport } from '../../../../tests/support/portal/areas/voucher-import.ts'
import { openView } from '../../../../tests/support/portal/driving.ts'
import { type Mishap, startTestPortal } from '../../../../tests/support/portal/index.ts'
import { SCHOOL_UNIT } from '../../../../tests/support/school.ts'
import { workbookBytes } from '../../../../tests/support/workbooks.ts'
import { OTHER_WORK_RUNS, refusalDuring } from '../../../shared/app/busy.ts'
import { VOUCHER_IMPORT_COLUMNS } from '../../../shared/payroll/outputs/voucher-line.ts'
import { insuranceRecordsOf } from '../../../shared/portal/push-files.ts'
import type {
  PortalPushItem,
  PortalPushPipelineRequest,
} from '../../../shared/portal/push-items.ts'
import type { PortalScriptResult } from '../scripts/common/status.ts'
import { runPortalPushQueue } from './runner.ts'
import type { PushBundles } from './scripts.ts'
import type { PushSurroundings } from './surroundings.ts'

/**
 * Runs the real queue runner and the bundled page scripts against a test portal, and checks what
 * the portal holds, what was written back and what the user was told. One portal, one core and one
 * logged-in view serve all tests. The push helper builds the surroundings: its core functions only
 * collect write-backs, its pauses are empty and its time limit ends when a test says so. Most of
 * the portal's behaviour is spoilt per test through misbehave, and a test that changes the login
 * or the review rows has to leave them usable for the next.
 */
const portal = await startTestPortal()
const core = await startTestCore({ env: { PAYROLL_PORTAL_HOST: portal.host } })
after(async () => {
  await core.stop()
  await portal.stop()
})
await core.login()
const view = await openView(core, `${portal.origin}/portal/login`)
await view.logIn()

const bundles = {} as PushBundles
for (const name of [
  'diagnosis',
  'login-check',
  'payments',
  'preflight',
  'salary-import',
  'send-review',
  'voucher',
] as const)
  bundles[name] = await bundleScript(`${import.meta.dirname}/../scripts/${name}/main.ts`)

const { unitImportCode, unitFullName } = SCHOOL_UNIT
const payment = [
  unitImportCode,
  unitFullName,
  '30108',
  '养老保险',
  '',
  1200,
  '社保中心',
  '农商行',
  '62001',
]
/**
 * The four rows give two records, as the number in the message tested for a 502 shows: neither the
 * empty first row nor the blank third one counts.
 */
const records = insuranceRecordsOf([[], payment, [' '], payment])
const label = `2025-03 ${unitFullName}`
const line = ['2025-03-31', '记账', 1, '1002', '银行存款', 5, 5]
const backpayRows = [
  ['证件号码', '月份', '姓名', '工资类别', '业务年度'],
  ['1', 3, '甲', '事业', 2025],
]
const voucher = {
  kind: 'voucher',
  label,
  fileName: '凭证.xlsx',
  fileBase64: workbookBytes({ 凭证: [[...VOUCHER_IMPORT_COLUMNS], line] }).toString('base64'),
  targetUnitFullName: unitFullName,
  targetUnitImportCode: unitImportCode,
} as const
const backpay = {
  kind: 'salary-system-import',
  mode: 'backpay',
  fileKind: 'backpay',
  label,
  runId: 1,
  pushTarget: 'salary',
  fileName: '补发.xls',
  fileBase64: workbookBytes({ 补发工资: backpayRows }, 'xls').toString('base64'),
  fileSize: 1,
  batchCode: '001',
  salaryType: '事业',
} as const
const insurance = { kind: 'insurance', label, runId: 1, pushTarget: 'insurance', records } as const
const batch = {
  batchNo: 'B1',
  importPath: '',
  regenerated: false,
  importFileHash: '',
  recordCount: 2,
}
const fullAuto = { mode: 'full-auto', label, runId: 1, month: 3, skipSendReview: false } as const

/**
 * One push stores two rows, so half the row count is the number of pushes that arrived: 2 rows
 * give 1, and a repeat would give 2.
 */
const heldPayments = () => portal.of(payments).rows.length / 2
/**
 * The voucher file has a single line, so the lines held equal the uploads that were stored.
 */
const heldVouchers = () => portal.of(voucherImport).lines.length
const heldBackpay = () => portal.of(salaryImport).backpay.length

/**
 * Stands in for the clock. It stays pending until a test rejects it, and then ends the wait that
 * races against it. A rejected one would end the later waits too, so each push and each reload
 * puts a new one in its place.
 */
let timeLimit = Promise.withResolvers<never>()

// Resets the planned mishaps and three of the stores, but neither the logins nor the salary review
// rows. Tests about the review set their own rows where the exact sums matter.
beforeEach(() => {
  portal.behave()
  portal.of(payments).rows = []
  portal.of(voucherImport).lines = []
  portal.of(salaryImport).backpay = []
})

interface PushOptions {
  request?: PortalPushPipelineRequest
  actualPayTotal?: number
  reviewedPayRemark?: string
  restoreAdvice?: string
  /** What the core answers to its first write-backs. */
  refusals?: string[]
  /** A write-back that the core can never store. */
  unstorable?: string
  /** What does not open: the portal, or the page in it. */
  closed?: 'portal' | 'page'
  /** What the push will not settle. */
  remarks?: string[]
}

/** Answers what was written back, and the boxes that were shown. */
async function push(items: PortalPushItem[], options: PushOptions = {}) {
  const { request, refusals = [], unstorable, remarks = [] } = options
  const { actualPayTotal, reviewedPayRemark, restoreAdvice } = options
  const written: string[] = []
  const alerts: string[] = []
  async function write(text: string) {
    // Refusals are used up one per attempt, whatever is being written, while the unstorable text
    // fails each time. Both throw before the text is kept, so written lists what was stored and
    // not what was tried.
    if (refusals.length) throw new Error(refusals.shift())
    if (text === unstorable) throw new Error('磁盘已满')
    written.push(text)
    return { success: true } as never
  }
  timeLimit = Promise.withResolvers()
  const around: PushSurroundings = {
    core: {
      getUnitSettings: async () => SCHOOL_UNIT,
      getSalaryQuotaMatchLocalSummary: async () =>
        ({ ok: true, actualPayTotal, reviewedPayRemark, restoreAdvice }) as never,
      listMonthlyPayrollBackpayRemarks: async () => remarks,
      updateMonthlyPayrollPushStatus: (_id, target, status) => write(`${target} ${status}`),
      updateMonthlyPayrollReviewStatus: (_id, status) => write(`review ${status}`),
      // An upload with a clear end therefore leaves one entry, such as 'file success', and one
      // that stays in doubt leaves 'file unknown'. A call with a time but no earlier 'file
      // unknown' breaks the assertion.
      async recordMonthlyPayrollPushFileResult(_id, { outcome, at }) {
        // The answer takes the place of what was kept before the upload.
        if (at) assert.equal(written.pop(), 'file unknown')
        await write(`file ${outcome}`)
        return 'before'
      },
      setTemporaryPayrollVoucherPush: ({ status }) => write(`hired ${status}`),
      // Puts the outcome before the message, so that one pattern can check both. A result without
      // an outcome is written as success.
      markBatchImportPushResult: ({ message, result }) =>
        write(`batch ${(result as PortalScriptResult).outcome ?? 'success'} ${message}`),
    },
    bundles,
    // A closed portal gives no view at all, which stops the runner early. A closed page gives a
    // view whose scripts all answer with a failure, so the run gets as far as its steps.
    waitForView: async () =>
      options.closed === 'portal'
        ? undefined
        : {
            address: '',
            isReady: async () => true,
            run:
              options.closed === 'page'
                ? async () => ({ ok: false, reason: '页面没有打开' }) as never
                : view.run,
            async reload() {
              timeLimit = Promise.withResolvers()
              await view.go('/portal/home')
            },
          },
    wait: async () => {},
    // Ignores the limit in milliseconds that the runner passes; only a rejected timeLimit can end
    // the work early.
    withTimeout: (work) => Promise.race([work, timeLimit.promise]),
    progress: { total: 0, done: 0, label: '' },
    log() {},
    relayedLabels: new Set(),
    toast() {},
    alert: (_kind, _title, message) => void alerts.push(message),
  }
  // The runner catches its own failures, so a push that goes wrong still gets to the return and
  // its boxes can be checked.
  await runPortalPushQueue(around, items, request)
  return { written, said: alerts.join('\n') }
}

/**
 * Each row names an item, the portal address that receives it and a count of what arrived.
 * Insurance and direct pay share the address and the count.
 */
const kinds: [PortalPushItem, path: string, held: () => number][] = [
  [insurance, 'savePayRawData', heldPayments],
  [{ kind: 'direct-pay', label, records, ...batch }, 'savePayRawData', heldPayments],
  [voucher, 'gl_import_file_json', heldVouchers],
  [backpay, 'imp_jsbfExcel', heldBackpay],
]
/**
 * None of these proves that nothing was stored, not even those that speak of failure. The tests
 * below have the portal store the data each time, so a second upload would double it. Ten answers
 * and four kinds make forty tests.
 */
const mishaps: Mishap['answer'][] = [
  'drop',
  'half',
  302,
  408,
  502,
  'login-page',
  { success: false },
  { code: 504, message: '服务调用超时' },
  { status_code: '200', data: '成功 1 条，失败 1 条' },
  'hang',
]
for (const answer of mishaps)
  for (const [item, path, held] of kinds)
    test(`${item.kind} that is stored and answered with ${JSON.stringify(answer)} is held once`, async () => {
      // The browser would send it again on each of these connections.
      await view.run(
        `Promise.all([1, 2, 3, 4].map((n) => fetch('/new-framework-engin2/userAcctSets?time=' + n).then((r) => r.text())))`,
      )
      // Taken before the push and subtracted afterwards, so requests made by earlier tests do not
      // count.
      const sentBefore = portal.received(path).length
      // Serves as the condition of the mishap, so it is called once the request has arrived. It
      // has to read timeLimit at that moment, because push puts in a new one. The timer lets the
      // rejection come after the call, and Boolean turns the timer into the true that lets the
      // mishap apply.
      const runOutOfTime = () => Boolean(setTimeout(timeLimit.reject, 0, new Error('超时')))
      portal.misbehave(path, {
        answer,
        isStored: true,
        when: answer === 'hang' ? runOutOfTime : undefined,
      })
      const { said, written } = await push([item])
      // Both numbers matter: the store alone would not show a second request that the portal
      // turned away.
      assert.deepEqual([held(), portal.received(path).length - sentBefore], [1, 1])
      assert.match(said, /已停止自动重试|为防止重复累加已停止|是否已收到无法确认/)
      // The others may go again once the clerk has looked into the portal.
      assert.equal(said.includes('可对失败项单独重新推送'), item !== backpay)
      if (item === backpay)
        assert.deepEqual(written, ['salary queued', 'file unknown', 'salary failed'])
      if (item.kind === 'direct-pay')
        assert.match(written.join(), /^batch unknown 报账推送结果不明（/)
      if (item === insurance && answer === 502)
        assert.match(
          said,
          /保险推送结果不明（savePayRawData HTTP 502），已停止自动重试。请到一体化「直接支付外部数据」核对是否已有这 2 条，确认没有再手动重推，避免重复支付/,
        )
    })

for (const [item, path, held] of kinds)
  test(`${item.kind} that is clearly refused is tried again`, async () => {
    // Two refusals leave the third attempt to succeed, so there is no box and just one copy is
    // held.
    portal.misbehave(path, { answer: { status_code: '9999', reason: '系统忙' }, times: 2 })
    const { said, written } = await push([item])
    assert.deepEqual([said, held()], ['', 1])
    // The entries are joined with commas, so a pattern that allows none up to the end also proves
    // that there was a single write-back.
    if (item.kind === 'direct-pay')
      assert.match(written.join(), /^batch success 已推送 \d+ 条[^,]*$/)
  })

test('a batch for which the portal did not open counts as refused, not as in doubt', async () => {
  const item: PortalPushItem = { kind: 'direct-pay', label, records, ...batch }
  // With the portal closed the runner itself records the batch as failed; with the page closed the
  // failure comes from the step. Either way the outcome has to be failed and not unknown, or the
  // next push would ask about it.
  for (const [closed, said] of [
    ['portal', /^batch failed 0101 业务操作 webview 尚未就绪[^,]*$/],
    ['page', /^batch failed 页面没有打开$/],
  ] as const)
    assert.match((await push([item], { closed })).written.join(), said)
})

test('back pay answered with 404 goes again under the next field name', async () => {
  portal.misbehave('imp_jsbfExcel', { answer: 404, times: 1 })
  // The 404 leaves no entry of its own: one 'file success' stands for both requests.
  assert.deepEqual((await push([backpay])).written, [
    'salary queued',
    'file success',
    'salary success',
  ])
  // The last request is the repeated one, and it carries the workbook under the name file.
  assert.ok(portal.received('imp_jsbfExcel').at(-1)?.body.file)
})

test('a failed salary file is tried three times, and the back pay after it goes as "queued"', async () => {
  // The dropped connection applies to one request, the refusal after it to the others. A salary
  // file is sent again even after a drop, whereas back pay is not.
  portal.misbehave('sal_imp', { answer: 'drop', times: 1 })
  portal.misbehave('sal_imp', { answer: { status_code: '1001', data: '成功 0 条，失败 4 条' } })
  const { written, said } = await push([
    { ...backpay, mode: 'salary', fileKind: 'salary', month: '3' },
    backpay,
  ])
  // The last entry is 'salary failed' although the back pay file arrived, because the status
  // belongs to the whole run and its salary file is still missing.
  assert.equal(
    written.join(),
    'salary queued,file failed,file failed,file failed,salary failed,salary queued,file success,salary failed',
  )
  assert.match(said, /^成功 1 项：补发工资\n\n失败 1 项：\n· 工资：工资导入失败：/)
})

test('a push that leaves back pay unsettled ends with a box that says so', async () => {
  const remarks = ['补发文件不自动上传', '补发与报表不符']
  // Three ways to end: a plain queue, a full run whose review is skipped, and a review that stops
  // on a difference. The remarks follow the main message each time, set apart by a blank line.
  const ends: [PortalPushItem[], PushOptions, RegExp][] = [
    [[backpay], {}, /^一体化推送完成：全部 1 项成功\n\n补发文件.*\n\n补发与/],
    [[], { request: { ...fullAuto, skipSendReview: true } }, /^工资自动送审完成.*\n\n补发文件/],
    [[], { request: fullAuto, actualPayTotal: 1 }, /差额：.*\n\n补发文件/],
  ]
  for (const [items, options, said] of ends)
    assert.match((await push(items, { ...options, remarks })).said, said)
  // Insurance alone brings no remark, because the runner only asks about back pay for an item that
  // is pushed to the salary target.
  assert.equal((await push([insurance], { remarks })).said, '')
  const advised = { ...insurance, reviewAdvice: '请手工送审' }
  assert.match((await push([advised])).said, /^一体化推送完成：全部 1 项成功\n\n请手工送审$/)
})

test('a step waits for a busy core, and is not sent unless a trace of it is stored', async () => {
  // This refusal does not speak of a busy core, so it is not waited out. The mark 'queued' fails,
  // nothing is sent, and the refusals are used up by the time 'failed' is written.
  assert.deepEqual((await push([insurance], { refusals: ['磁盘已满'] })).written, [
    'insurance failed',
  ])
  assert.equal(heldPayments(), 0)
  const { said } = await push([backpay], { unstorable: 'file unknown' })
  assert.match(said, /补发的上传记录没有保存，为避免重复，本步没有发送：磁盘已满/)
  assert.equal(heldBackpay(), 0)
  // Both refusals say that other work is running, so the same write is repeated until it is taken,
  // and each status is stored once.
  const { written } = await push([insurance], {
    refusals: [refusalDuring('同步数据'), OTHER_WORK_RUNS],
  })
  assert.deepEqual([written, heldPayments()], [['insurance queued', 'insurance success'], 1])
})

test('a school-hired voucher has one attempt, in the unit’s own account set', async () => {
  const hired = {
    ...voucher,
    label: '202503校聘工资',
    schoolHireOutputId: 4,
    schoolHireAttemptId: 'a',
  }
  const login = portal.of(framework)
  // Another unit's account set comes first and is the selected one, so a script that simply took
  // the current set would book there.
  login.accountSets.unshift({ id: 'S-0', agency_code: '101', text: '别的单位' })
  login.accountSetId = 'S-0'
  portal.misbehave('getImportModelList', { answer: 500 })
  // Other kinds are tried again after a clear refusal. Here one 403 is enough to end the push as
  // failed, and only the second push by hand gets through.
  portal.misbehave('gl_import_file_json', { answer: 403, times: 1 })
  assert.deepEqual((await push([hired])).written, ['hired queued', 'hired failed'])
  assert.deepEqual((await push([hired])).written, ['hired queued', 'hired success'])
  // One line in S-1 shows two things: the voucher went to the unit's own set, and the refused push
  // left nothing behind.
  assert.deepEqual(
    portal.of(voucherImport).lines.map(({ setId }) => setId),
    ['S-1'],
  )
})

test('a school-hired voucher that arrived says so, also when its success is not stored', async () => {
  const hired = { ...voucher, schoolHireOutputId: 4, schoolHireAttemptId: 'a' }
  const { said, written } = await push([hired], { unstorable: 'hired success' })
  assert.match(said, /凭证已进入一体化，只是推送状态没有保存（磁盘已满）.*不要重推/)
  // The stored status ends as failed while the portal holds the line, so the box is all that keeps
  // the clerk from pushing it twice.
  assert.deepEqual([written, heldVouchers()], [['hired queued', 'hired failed'], 1])
})

test('a voucher of which the portal took no line is no success, and is not sent again', async () => {
  portal.misbehave('gl_import_file_json', { answer: { reason: '成功数：0' }, times: 1 })
  assert.match((await push([voucher])).said, /凭证导入未真正成功：成功 0.*已停止自动重试/s)
  assert.equal(heldVouchers(), 0)
})

test('the payment page is also reached through the menu', async () => {
  const inputs = { kind: 'insurance', records: [], openOnly: true, menuOnly: true }
  assert.partialDeepStrictEqual(await view.runEntry('payments/main.ts', inputs), {
    ok: true,
    opened: true,
  })
})

test('the salary goes to review only within a cent of the unit’s own total', async () => {
  const rows = portal.of(salaryReview)
  // The rows are replaced inside the array that the portal holds. They add up to 11,200, against
  // which the totals below are measured.
  rows.splice(
    0,
    rows.length,
    { id: 1, batchId: '1', idCard: '', netPay: 10_000 },
    { id: 2, batchId: '2', idCard: '', netPay: 1200 },
  )
  // 11,200 less 11,200.02 is -0.02, more than a cent, so the review stops. Further down, 11,200.01
  // differs by a single cent and passes.
  const stopped = await push([], { request: fullAuto, actualPayTotal: 11_200.02 })
  assert.match(stopped.said, /差额：-0\.02$/)
  const restored = { actualPayTotal: 11_200.02, restoreAdvice: '恢复过备份' }
  assert.match(
    (await push([], { request: fullAuto, ...restored })).said,
    /差额：-0\.02\n\n恢复过备份$/,
  )
  // The portal is not even asked to recalculate while the totals disagree.
  assert.deepEqual(portal.received('reCalculateSalaryNew'), [])
  const sent = await push([], { request: fullAuto, actualPayTotal: 11_200.01 })
  assert.deepEqual(
    [sent.written, rows.map(({ isSent }) => isSent)],
    [['review success'], [true, true]],
  )

  // All rows are sent by now, so the remark decides. Left out, it stops the run; with a text, it
  // stops and adds that text; empty, it means nothing has changed, and the salary counts as
  // reviewed without a box.
  const sendAgain = (reviewedPayRemark?: string) =>
    push([], { request: fullAuto, actualPayTotal: 11_200.01, reviewedPayRemark })
  assert.match((await sendAgain()).said, /没有待送审数据，已停止自动送审。$/)
  assert.match(
    (await sendAgain('实发合计改过')).said,
    /没有待送审数据，已停止自动送审。实发合计改过$/,
  )
  assert.deepEqual(await sendAgain(''), { written: ['review success'], said: '' })
})

test('a review that is cut off between the batches says what is left to do by hand', async () => {
  const rows = [1, 2].map((id) => ({ id, batchId: String(id), idCard: '', netPay: 600 }))
  portal.of(salaryReview).splice(0, Infinity, ...rows)
  portal.misbehave('/sendBatchSalaryHeN', {
    answer: { status_code: '9999', reason: '系统繁忙' },
    // Refuses just the request that contains row 2, so the batch of row 1 goes through and the
    // review ends halfway.
    when: ({ body }) => body.id.includes(2),
  })
  const send = () => push([], { request: fullAuto, actualPayTotal: 1200 })
  assert.match(
    (await send()).said,
    /\[002\]数币 送审没有完成：送审失败：系统繁忙\n\[001\]工资 已送审/,
  )
  portal.behave()
  assert.match(
    (await send()).said,
    /没有待送审数据，已停止自动送审。\[002\]数币 还有 1 条待送审，请核对/,
  )
  // The second run does not send the rest, although the portal would take it by then: row 2 stays
  // unsent and is left to the clerk.
  assert.deepEqual(
    portal.of(salaryReview).map(({ isSent }) => isSent),
    [true, undefined],
  )
})

test('the review page gets its two buttons once', async () => {
  await view.go(REVIEW_PAGE)
  await view.runEntry('send-review/main.ts', {})
  await view.runEntry('send-review/main.ts', {})
  assert.equal(
    await view.run(`document.querySelectorAll('[id^=qinghe-auto-send-review]').length`),
    2,
  )
})

test('without a login nothing is sent or in doubt, and the run says so', async () => {
  const hired = { ...voucher, schoolHireOutputId: 4, schoolHireAttemptId: 'a' }
  const claims = { kind: 'direct-pay', label, records, ...batch } as const
  const login = portal.of(framework)
  // A copy, because clear empties the very set that the portal uses. Putting it back revives the
  // session of the shared view for the tests that follow.
  const logins = new Set(login.logins)
  login.logins.clear()
  for (const request of [undefined, fullAuto]) {
    const { said, written } = await push([insurance, claims, hired], { request })
    assert.match(said, /^一体化没有登录，或者登录已经失效，本次什么都没有发送/)
    // Insurance leaves no entry, as it was never marked as queued. The batch is recorded on the
    // early return, and the school-hired voucher after it, when the runner cleans up.
    assert.match(written.join(), /^batch failed 一体化没有登录[^,]*,hired failed$/)
  }
  login.logins = logins
  const assertPushed = async () =>
    assert.deepEqual((await push([insurance])).written, ['insurance queued', 'insurance success'])
  // An error from the session address does not prove a missing login, so the push goes ahead.
  portal.misbehave('userSession/user', { answer: 502 })
  await assertPushed()
  // An edition that does not know the address leads to its start page.
  portal.behave()
  for (let asked = 0; asked < 2; asked++)
    portal.misbehave('userSession/user', { answer: page('首页', '张三，退出登录'), times: 1 })
  await assertPushed()
})

test('a payment whose page was gone before it set out is not in doubt', async () => {
  await view.go('/portal/home')
  // The page leads to the login once, before any payment is sent, so the step may open it again
  // and the payment arrives a single time.
  portal.misbehave('templateslist.html', {
    answer: page('登录', '<script>top.location = "/portal/login"</script>'),
    times: 1,
  })
  assert.deepEqual([(await push([insurance])).said, heldPayments()], ['', 1])
})

test('a foreign unit stops 全部推送 before any status changes', async () => {
  const foreign = {
    ...insurance,
    records: [{ ...records[0], agency_code: '550202', agency_code_name: '' }],
  }
  // The check comes before the first step, so not even 'queued' has been written when it stops the
  // run.
  const { said, written } = await push([foreign], { request: fullAuto })
  assert.match(said, /^保险导入文件中的单位与一体化匹配单位不一致，已停止推送\n550202\n/)
  assert.deepEqual([written, heldPayments()], [[], 0])
})
