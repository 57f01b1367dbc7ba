/** The push buttons of a run: their checks and questions, up to the hand-off. */

import type { PushTarget } from '../../../../shared/payroll/runs/push.ts'
import type {
  MonthlyPayrollRun,
  MonthlyPayrollRunListItem,
} from '../../../../shared/payroll/runs/runs.ts'
import { periodOfDate, samePeriod } from '../../../../shared/periods.ts'
import { PUSH_TARGET_NAMES } from '../../../../shared/portal/push-items.ts'
import { numberedLines } from '../../../../shared/text.ts'
import { salaryApi } from '../../../bridge.ts'
import { confirmDeed, showNotice, showToast } from '../../../kit/index.ts'
import { pushLoggerAppend } from '../../../portal/index.ts'
import { refreshImportFilesBeforePush, useRunDeed } from '../runs/run-actions.ts'
import { enqueuePortalPush, refusesWhilePushing, whilePreparingPush } from './push-hand-off.ts'
import { findRepeatedTargets, repeatQuestion, targetNames } from './push-question.ts'
import { buildPushSteps, hasPushFiles, runPushLabel } from './push-steps.ts'

const MOST_ISSUES_SHOWN = 6
/** In the order in which targets are named. */
const NO_FILE_WARNINGS: Record<PushTarget, string> = {
  salary: '该记录没有工资导入/补发工资/退休回传文件可推送',
  insurance: '该记录没有保险导入文件可推送',
  voucher: '该记录没有凭证文件可推送',
}
const ALL_DONE =
  '这条记录的推送和工资送审都已完成，无需再全部推送；要重推某一项请用对应的单项推送按钮。工资已撤回或被退回的，请到一体化重新送审'
const REPEAT_SINGLY = '补发工资也请核对；保险、凭证不对的，请用对应的单项推送按钮重推。'

/**
 * A preparation returns the arguments for enqueuePortalPush. With undefined the push ends without
 * a hand-off.
 */
type HandOff = Parameters<typeof enqueuePortalPush>
type Preparation = (
  run: MonthlyPayrollRun,
  runsOfMonth: MonthlyPayrollRun[],
) => Promise<HandOff | undefined>

export function usePushActions() {
  return {
    all: usePush(prepareFullPush),
    salary: usePush((...runs) => prepareSinglePush('salary', ...runs)),
    insurance: usePush((...runs) => prepareSinglePush('insurance', ...runs)),
    voucher: usePush((...runs) => prepareSinglePush('voucher', ...runs)),
  }
}

/**
 * Gives the four buttons a common course: read the run again, refresh its import files, prepare,
 * and enqueue. Only the preparation differs between them.
 */
function usePush(prepare: Preparation) {
  async function prepareAfresh(shown: MonthlyPayrollRunListItem) {
    // Read anew: the row on screen may be older than the last push, or than the last sync.
    const runs = await salaryApi.listMonthlyPayrollRuns({ year: shown.year, month: shown.month })
    // A run that is gone by now throws here, before anything is refreshed or asked.
    const run = runs.find(({ id }) => id === shown.id)
    if (!run) throw new Error('未找到工资报账记录')
    await refreshImportFilesBeforePush(run)
    return prepare(run, runs)
  }

  return useRunDeed('推送失败', async (run) => {
    // Before any question: its answer would no longer hold once the running push has ended.
    if (refusesWhilePushing()) return
    const handOff = await whilePreparingPush(() => prepareAfresh(run))
    if (handOff) await enqueuePortalPush(...handOff)
  })
}

async function prepareFullPush(
  run: MonthlyPayrollRun,
  runsOfMonth: MonthlyPayrollRun[],
): Promise<HandOff | undefined> {
  const label = runPushLabel(run)
  const log = (text: string) => pushLoggerAppend(`==== 全部推送：${label} ${text} ====`)
  // The key order of NO_FILE_WARNINGS sets the order of the targets. One without files is neither
  // pending nor reported as skipped.
  const targets = (Object.keys(NO_FILE_WARNINGS) as PushTarget[]).filter((target) =>
    hasPushFiles(run, target),
  )
  // With salary already successful and insurance failed, salary is skipped and only insurance
  // stays pending. A single push does not look at this status; there, repeating is a matter for
  // the question.
  const skipped = targets.filter((target) => run[`${target}PushStatus`] === 'success')
  const pending = targets.filter((target) => !skipped.includes(target))
  const skipSendReview = run.salaryReviewStatus === 'success'
  const reviewAdvice = (await salaryApi.adviseOnMonthlyPayrollReview(run.id)) ?? ''
  // Nothing is left to push or to send for review. Newer source amounts are explained first,
  // otherwise the review advice with the hint on single pushes; only if both are empty does the
  // user read that all is done.
  if (!pending.length && skipSendReview) {
    const oldAmounts = await salaryApi.explainNewerMonthlyPayrollSources(run.id)
    const toDo = oldAmounts || (reviewAdvice && `${reviewAdvice}\n${REPEAT_SINGLY}`)
    if (toDo) return void (await showNotice('warning', '没有推送', toDo, '知道了'))
    return void showToast('info', ALL_DONE)
  }
  if (!(await confirmRunPushable(run, runsOfMonth, pending))) return undefined
  if (skipped.length) log(`${targetNames(skipped)}已推送成功，本次自动跳过（重推请用单项推送按钮）`)
  if (skipSendReview) log('工资送审已完成，本次将跳过自动送审')

  const steps = await buildPushSteps(run, pending)
  if (!steps) return undefined
  const { hints } = steps
  const items = steps.items.map((item) => ({ ...item, reviewAdvice }))
  hints.push(...skipped.map((target) => `${PUSH_TARGET_NAMES[target]}已推送-跳过`))
  // Another month than today's gets its files pushed but no review, so the returned arguments lack
  // the fourth member. If there are no items either, the advice is shown and nothing is handed
  // off.
  if (!samePeriod(run, periodOfDate(new Date()))) {
    log('不是当月，只推送文件，不自动送审工资')
    if (!items.length && reviewAdvice)
      return void (await showNotice('warning', '没有推送', reviewAdvice, '知道了'))
    return [items, hints, '全部推送']
  }
  // A missing insurance file does not stop the push; the user is told that it covers only the
  // salary stage.
  if (!run.insuranceImportPath) {
    showToast('warning', '社保未补齐，本次全部推送只做工资送审（工资阶段结果），不能月结')
    log('社保未补齐，只做工资送审（工资阶段结果），不能月结')
  }
  return [
    items,
    hints,
    '全部推送',
    { mode: 'full-auto', label, runId: run.id, month: run.month, skipSendReview },
  ]
}

async function prepareSinglePush(
  target: PushTarget,
  run: MonthlyPayrollRun,
  runsOfMonth: MonthlyPayrollRun[],
): Promise<HandOff | undefined> {
  if (!hasPushFiles(run, target)) {
    showToast('warning', NO_FILE_WARNINGS[target])
    return void (await showBackpayRemarks(run, target))
  }
  if (!(await confirmRunPushable(run, runsOfMonth, [target]))) return undefined
  const steps = await buildPushSteps(run, [target])
  if (!steps) return undefined
  const { items, hints } = steps
  // An empty list is still handed off, because the hints have to reach the user; the remarks are
  // shown here beforehand.
  if (!items.length) await showBackpayRemarks(run, target)
  return [items, hints, `${PUSH_TARGET_NAMES[target]}推送`]
}

/** For a push without any step: the others end with this box on the portal page. */
async function showBackpayRemarks(run: MonthlyPayrollRun, target: PushTarget) {
  if (target !== 'salary') return
  const remarks = await salaryApi.listMonthlyPayrollBackpayRemarks(run.id)
  if (remarks.length) void showNotice('warning', '补发工资还要处理', remarks.join('\n\n'), '知道了')
}

/**
 * Goes from hard refusals to doubts: an outdated run and a failed check end the push, while
 * anything else is left to the user in one box. Without doubts it returns true and no box appears.
 */
async function confirmRunPushable(
  run: MonthlyPayrollRun,
  runsOfMonth: MonthlyPayrollRun[],
  targets: PushTarget[],
) {
  if (run.isOutdated) {
    showToast('warning', '这条报账记录已过期，请使用最新生成的记录重新推送')
    return false
  }
  const answer = await salaryApi.assertMonthlyPayrollRunPushable(run.id)
  if (!answer.ok) {
    const issues = answer.reconciliation?.issues ?? []
    // With 8 issues the box lists 6 and adds a line saying that 2 more exist.
    const lines = issues.slice(0, MOST_ISSUES_SHOWN).map(({ message }) => `· ${message}`)
    if (issues.length > lines.length)
      lines.push(`· 还有 ${issues.length - lines.length} 条差异，请打开报表复核详情查看`)
    await showNotice('error', '自动复核未通过', [answer.reason, ...lines].join('\n'), '知道了')
    return false
  }
  const wrongPay = [
    await salaryApi.explainNewerMonthlyPayrollSources(run.id),
    targets.includes('insurance') && answer.otherPayeesRemark,
    answer.reviewedPayRemark,
  ]
  // Without a repeated target `repeat` is 0, and the portal records are not asked for.
  const repeated = findRepeatedTargets(run, runsOfMonth, targets, answer.untracedTargets)
  const repeat =
    repeated.length &&
    repeatQuestion(run, repeated, await salaryApi.describeMonthlyPayrollPortalRecords(run.id))
  // Empty texts, false, 0 and undefined drop out, so only real doubts are numbered.
  const doubts = [...wrongPay, repeat].flatMap((doubt) => doubt || [])
  // A doubt about the amounts decides the title and the button, even if a repeat is asked about as
  // well. The wording for a repeat is used only when that is the sole doubt.
  const box = wrongPay.some(Boolean)
    ? { title: '推送前请核对', deed: '继续推送' }
    : { title: '确认重新推送', deed: '重新推送' }
  return !doubts.length || confirmDeed({ ...box, message: numberedLines(doubts) })
}
