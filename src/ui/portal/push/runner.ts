/** One run of the push queue, from the wait for the portal to the summary. */

import type {
  PortalPushItem,
  PortalPushPipelineRequest,
} from '../../../shared/portal/push-items.ts'
import { messageOf } from '../../../shared/text.ts'
import { LOOKS_LIKE_LOGIN } from '../scripts/common/login.ts'
import { checkPortalBeforePush, runFullAutoReviewStage } from './pipeline.ts'
import { isLoggedOut } from './step-script.ts'
import { runSteps, type StepResult, stopMessageOf } from './steps.ts'
import type { PushRun, PushSurroundings } from './surroundings.ts'
import { isSchoolHireVoucher } from './verdict.ts'
import {
  askPatiently,
  writeReimbursementBatchPushResult,
  writeSchoolHireStatus,
} from './write-back.ts'

/**
 * Takes one queue from the wait for the portal to the closing message. After the login check there
 * are two routes: without a request all steps run and a summary lists successes and failures; with
 * one, the portal is checked first, the first failure stops the steps, and the salary goes to
 * review last. The set of unresolved items is shared with the steps, and school-hired vouchers
 * left in it are marked as failed on the way out. Remarks on back pay are added to the closing box
 * on both routes.
 */
const VIEW_MS = 45_000
const NO_VIEW = '0101 业务操作 webview 尚未就绪，推送任务已停止，请重新触发'
const NOT_LOGGED_IN =
  '一体化没有登录，或者登录已经失效，本次什么都没有发送。请在“一体化系统”里登录，再重新推送'

/** Never fails: whatever goes wrong is logged and shown. */
export async function runPortalPushQueue(
  around: PushSurroundings,
  items: readonly PortalPushItem[],
  request?: PortalPushPipelineRequest,
) {
  // Starts with all items, so a voucher that was never reached is still in it after an early
  // return or an error.
  const unresolved = new Set(items)
  try {
    announce(around, items.length, request)
    const run = await reachPortal(around)
    // The await keeps a failed write-back inside this try; without it the error would pass by the
    // catch and reach the caller.
    if (!run) return await recordUnsentBatches(around, items, NO_VIEW)
    // Asked before anything is marked as queued, so the status of salary and insurance items stays
    // as it was.
    if (await isLoggedOut(run)) {
      run.log('err', '停止', NOT_LOGGED_IN)
      run.alert('error', '没有推送', NOT_LOGGED_IN)
      return await recordUnsentBatches(around, items, NOT_LOGGED_IN)
    }
    if (request) await runPipeline(run, items, request, unresolved)
    else {
      const results = await runSteps(run, items, { stopsAtFailure: false, unresolved })
      const salary = items.find(({ pushTarget }) => pushTarget === 'salary')
      const remark = await readBackpayRemark(run, salary?.runId)
      summarize(run, results, joinParts(remark, adviceOf(items)))
    }
  } catch (error) {
    around.log('err', '停止', `全自动流水线停止：${messageOf(error)}`)
    await alertStop(around, messageOf(error), request)
  } finally {
    for (const item of [...unresolved].filter(isSchoolHireVoucher))
      await writeSchoolHireStatus(around, item, 'failed').catch((error) =>
        around.log('warn', '状态核实', messageOf(error)),
      )
  }
}

function announce(
  { progress, log, toast }: PushSurroundings,
  count: number,
  request?: PortalPushPipelineRequest,
) {
  // Fills the existing object, because the push log shows the same one. Three items with a request
  // give a total of 4, the review being the fourth.
  Object.assign(progress, { total: count + (request ? 1 : 0), done: 0, label: '启动中…' })
  const say = (line: string, message: string) => {
    log('info', '准备', line)
    toast('info', message)
  }
  if (!request) say(`推送开始：共 ${count} 步`, `一体化推送开始：共 ${count} 步`)
  else if (count)
    say(
      `全自动流水线开始：推送 ${count} 步 + 自动送审`,
      `全自动流水线开始：推送 ${count} 步后自动送审`,
    )
  else say('全自动流水线开始：无推送文件，直接自动送审工资', '无推送文件，开始自动送审工资')
}

async function reachPortal(around: PushSurroundings): Promise<PushRun | undefined> {
  const { log, toast } = around
  log('info', '等待页面', '等待 0101 业务操作 webview 就绪 …')
  const view = await around.waitForView(VIEW_MS)
  if (!view) {
    log('err', '等待页面', NO_VIEW)
    return void toast('error', NO_VIEW)
  }
  // Only a warning, as the address proves nothing; the login check that follows decides.
  if (LOOKS_LIKE_LOGIN.test(view.address))
    log(
      'warn',
      '等待页面',
      `当前页面疑似登录页，可能无法跳转，请先登录一体化系统后再推送：${view.address}`,
    )
  else log('info', '等待页面', `当前页面：${view.address || '未知'}`)
  // A shallow copy: progress and the relayed labels remain the objects that the surroundings hold.
  return { ...around, view }
}

/** Else the next push would ask about one that never set out. */
async function recordUnsentBatches(
  around: PushSurroundings,
  items: readonly PortalPushItem[],
  message: string,
) {
  // The outcome has to be failed and not unknown, as nothing was sent and the batch may go again
  // without a question.
  const refusal = { success: false, message, result: { ok: false, outcome: 'failed' } }
  for (const item of items.filter((it) => it.kind === 'direct-pay'))
    await writeReimbursementBatchPushResult(around, { ...refusal, batchNo: item.batchNo })
}

async function runPipeline(
  run: PushRun,
  items: readonly PortalPushItem[],
  request: PortalPushPipelineRequest,
  unresolved: Set<PortalPushItem>,
) {
  // Without files there is nothing to compare with the portal, so the run goes straight on to the
  // review.
  if (items.length && !(await checkPortalBeforePush(run, items))) {
    run.log('err', '停止', '推送前检测未通过，流水线已停止')
    return run.toast('error', '推送前检测未通过，流水线已停止')
  }
  const results = await runSteps(run, items, { stopsAtFailure: true, unresolved })
  const failed = results.find(hasFailed)
  // Returns before the review, so a salary is not sent there while one of its files has failed.
  if (failed) return alertStop(run, stopMessageOf(failed), request)

  const isSentBefore = await runFullAutoReviewStage(run, request, items.length > 0)
  // The advice matters only if this run did not send the salary to review itself.
  const advice = request.skipSendReview || isSentBefore ? adviceOf(items) : ''
  const remark = joinParts(await readBackpayRemark(run, request.runId), advice)
  const say = (line: string, message: string) => {
    run.log('ok', '完成', line)
    announceEnd(run, message, remark)
  }
  if (!items.length && isSentBefore)
    say('全自动流水线完成：工资已送审过', '工资已送审过，此后没有变化，无需再送审')
  else if (!items.length)
    say('全自动流水线完成：无推送文件，工资自动送审成功', '工资自动送审完成（无推送文件）')
  else if (request.skipSendReview || isSentBefore)
    say(
      '全自动流水线完成：推送成功（工资已送审过，跳过自动送审）',
      '推送完成，工资已送审过（跳过自动送审）',
    )
  else say('全自动流水线完成：推送、自动送审成功', '推送和自动送审完成')
}

function summarize(run: PushRun, results: readonly StepResult[], remark: string) {
  const { log, alert } = run
  const failed = results.filter(hasFailed)
  const succeeded = results.filter((result) => !hasFailed(result))
  if (!failed.length) {
    const message = `一体化推送完成：全部 ${results.length} 项成功`
    log('ok', '完成', message)
    return announceEnd(run, message, remark)
  }
  const names = (some: StepResult[]) => some.map(({ name }) => name).join('、') || '无'
  log(
    'warn',
    '完成',
    `推送结束：成功 ${succeeded.length} 项（${names(succeeded)}），失败 ${failed.length} 项（${names(failed)}）`,
  )
  const lines = [
    `成功 ${succeeded.length} 项：${names(succeeded)}`,
    '',
    `失败 ${failed.length} 项：`,
    ...failed.map(({ name, failure }) => `· ${name}：${failure}`),
  ]
  const message = joinParts(lines.join('\n'), adviseOnRepeat(failed), remark)
  alert(succeeded.length ? 'warning' : 'error', '推送结果汇总', message)
}

function adviseOnRepeat(failed: readonly StepResult[]): string {
  const heldBack = failed.filter(({ isHeldBack }) => isHeldBack)
  // If every failure is held back, there is nothing to advise. With two failures of which one is
  // held back, the advice appears with the exception for back pay.
  if (heldBack.length === failed.length) return ''
  const exception = heldBack.length ? '，结果不明的补发除外' : ''
  return `可对失败项单独重新推送${exception}（失败原因见右下角面板/推送日志）。`
}

function announceEnd({ toast, alert }: PushRun, message: string, remark: string) {
  // A remark asks the user to do something, so it gets a box instead of a toast that goes away.
  if (remark) alert('warning', '推送已结束，工资还要处理', joinParts(message, remark))
  else toast('success', message)
}

/** The review stops just when the portal pays other sums, so the box names those people too. */
async function alertStop(
  around: PushSurroundings,
  message: string,
  request?: PortalPushPipelineRequest,
) {
  // This is also called from the runner's catch, so reading the remark must not throw; it answers
  // an empty text instead.
  const remark = await readBackpayRemark(around, request?.runId)
  around.alert('error', '全自动流水线停止', joinParts(message, remark))
}

/** What no push will settle of the run's back pay; mostly empty. */
async function readBackpayRemark(around: PushSurroundings, runId?: number): Promise<string> {
  if (!runId) return ''
  try {
    const ask = () => around.core.listMonthlyPayrollBackpayRemarks(runId)
    return joinParts(...(await askPatiently(around, ask)))
  } catch (error) {
    around.log('warn', '状态核实', `未能核对补发工资：${messageOf(error)}`)
    return ''
  }
}

function adviceOf(items: readonly PortalPushItem[]): string {
  // Takes the first advice that is not empty; further ones are not shown.
  return items.find(({ reviewAdvice }) => reviewAdvice)?.reviewAdvice ?? ''
}

function joinParts(...parts: string[]) {
  // Empty parts vanish together with their blank line: 'a', '' and 'b' give two paragraphs.
  return parts.filter(Boolean).join('\n\n')
}

function hasFailed({ failure }: StepResult): boolean {
  // Compared with undefined because a failure with an empty text is still a failure.
  return failure !== undefined
}
