/** Brings each result of a push to where it is kept. */

import { isBusyRefusal } from '../../../shared/app/busy.ts'
import type { PortalPushStatus } from '../../../shared/payroll/runs/push.ts'
import {
  type PortalPushItem,
  type PortalPushOutcome,
  PUSH_TARGET_NAMES,
  type SalaryImportPushItem,
  type VoucherPushItem,
} from '../../../shared/portal/push-items.ts'
import type { BatchPushResultReport } from '../../../shared/reimbursement/batches.ts'
import { messageOf } from '../../../shared/text.ts'
import type { PushSurroundings } from './surroundings.ts'

/** Repeats a request for as long as the core is busy: back pay that went in must reach its ledger. */
export async function askPatiently<Answer>({ wait }: PushSurroundings, ask: () => Promise<Answer>) {
  // Has no limit on the tries: it ends with an answer or with an error that is not a busy refusal.
  for (;;)
    try {
      // The await matters: without it a rejection would pass this try by, and no request would be
      // repeated.
      return await ask()
    } catch (error) {
      // A busy core is recognised by the text of the error, so a change of that wording must reach
      // isBusyRefusal too.
      if (!isBusyRefusal(messageOf(error))) throw error
      await wait(1000)
    }
}

export async function readUnit(run: PushSurroundings) {
  const { unitFullName, unitImportCode } = await askPatiently(run, () => run.core.getUnitSettings())
  return { unitFullName: unitFullName.trim(), unitImportCode: unitImportCode.trim() }
}

/** False when the status could not be stored. */
export async function writeRunStatus(
  run: PushSurroundings,
  { runId, pushTarget }: PortalPushItem,
  status?: PortalPushStatus,
) {
  // With no run, no target or no status there is nothing to store, and that counts as success.
  // Answering false here would make start in steps.ts refuse to send the item.
  if (!runId || !pushTarget || !status) return true
  const name = PUSH_TARGET_NAMES[pushTarget]
  try {
    await askPatiently(run, () =>
      run.core.updateMonthlyPayrollPushStatus(runId, pushTarget, status),
    )
    run.log('info', '状态回写', `${name} → ${status}（记录 ${runId}）`)
    return true
  } catch (error) {
    run.log('warn', '状态回写', `${name} 状态(${status})回写失败：${messageOf(error)}`)
    return false
  }
}

/**
 * Lets a failure through to the caller, unlike writeRunStatus. A voucher whose queued status is
 * not stored is therefore not sent.
 */
export async function writeSchoolHireStatus(
  run: PushSurroundings,
  item: VoucherPushItem & { schoolHireOutputId: number },
  status: 'queued' | 'success' | 'failed',
) {
  const update = { outputId: item.schoolHireOutputId, attemptId: item.schoolHireAttemptId, status }
  await askPatiently(run, () => run.core.setTemporaryPayrollVoucherPush(update))
  run.log('info', '状态回写', `校聘凭证 → ${status}（输出 ${update.outputId}）`)
}

/**
 * Resolves even when the write fails; the warning in the log is then the one sign of it.
 */
export async function writeReviewStatus(run: PushSurroundings, runId: number) {
  try {
    await askPatiently(run, () => run.core.updateMonthlyPayrollReviewStatus(runId, 'success'))
    run.log('info', '状态回写', `工资送审 → success（记录 ${runId}）`)
  } catch (error) {
    run.log('warn', '状态回写', `工资送审状态回写失败：${messageOf(error)}`)
  }
}

/**
 * If the program ended during the upload, nothing else would tell that it may have arrived. Answers the
 * time under which the portal's answer takes the place of this.
 */
export async function recordBackpayBeforeUpload(run: PushSurroundings, item: SalaryImportPushItem) {
  try {
    // Stored as unknown before anything is sent, so an upload that is cut off reads as possibly
    // arrived. The await keeps a failed write inside this try, where it becomes the error that
    // stops the step. An item without a run stores nothing and answers undefined.
    return await storeFileResult(run, item, 'unknown', '上传中断，没有收到一体化的答复')
  } catch (cause) {
    throw new Error(`补发的上传记录没有保存，为避免重复，本步没有发送：${messageOf(cause)}`, {
      cause,
    })
  }
}

/**
 * Takes in begunAt the time that the record before the upload was given, and passes it on so that
 * this outcome replaces that record. A failed save is logged and not thrown, since the upload is
 * already over by then.
 */
export async function recordSalaryImportFileOutcome(
  run: PushSurroundings,
  item: SalaryImportPushItem,
  outcome: PortalPushOutcome,
  message: string,
  begunAt?: string,
) {
  const { runId, fileName } = item
  // storeFileResult would skip such an item as well, but the log line after it would then report a
  // result that was not stored.
  if (!runId) return
  try {
    await storeFileResult(run, item, outcome, message, begunAt)
    run.log(outcome === 'success' ? 'info' : 'warn', '结果回写', `${fileName} → ${outcome}`)
  } catch (error) {
    run.log(
      'err',
      '结果回写',
      `${fileName} 的推送结果（${outcome}）保存失败：${messageOf(error)}，请到一体化核实，避免重复补发`,
    )
  }
}

/**
 * Lets errors through, because its two callers differ: before the upload a failure must stop the
 * step, afterwards it is only logged.
 */
async function storeFileResult(
  run: PushSurroundings,
  { runId, fileKind: kind, fileName, salaryType, rowKeys }: SalaryImportPushItem,
  outcome: PortalPushOutcome,
  message: string,
  at?: string,
) {
  if (!runId) return undefined
  const result = { kind, fileName, salaryType, outcome, message, rowKeys, at }
  return askPatiently(run, () => run.core.recordMonthlyPayrollPushFileResult(runId, result))
}

export async function writeReimbursementBatchPushResult(
  run: PushSurroundings,
  report: BatchPushResultReport,
) {
  const warn = (text: string) => run.log('warn', '状态回写', `报账批次 ${report.batchNo} ${text}`)
  try {
    const answer = await askPatiently(run, () => run.core.markBatchImportPushResult(report))
    // The core can refuse in two ways, by an answer without success or by an error, and both end
    // as a warning. Only a thrown busy refusal is repeated by askPatiently; one that came as an
    // answer would not be.
    if (!answer.success) warn(`推送状态回写失败：${answer.error || '未知错误'}`)
  } catch (error) {
    warn(`推送状态回写异常：${messageOf(error)}`)
  }
}
