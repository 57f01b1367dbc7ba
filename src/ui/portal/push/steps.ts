/** Takes the items of a run through their attempts, with the status written before and after. */

import {
  createPushItemStatusTracker,
  type PortalPushItem,
} from '../../../shared/portal/push-items.ts'
import { messageOf } from '../../../shared/text.ts'
import { runPortalPushStep, stepNameOf } from './attempts.ts'
import { logPortalDiagnosis } from './step-script.ts'
import type { PushRun } from './surroundings.ts'
import { isSchoolHireVoucher, verdictAfterAttempt } from './verdict.ts'
import { writeRunStatus, writeSchoolHireStatus } from './write-back.ts'

const RETRY_SECONDS = 5
const PAUSE_AFTER_STEP_MS = 1200

export interface StepResult {
  name: string
  failure?: string
  /** It may have arrived and would add up, so no push sends it again. */
  isHeldBack?: boolean
}

/**
 * Tells the catch in runSteps that the item may have arrived, which becomes isHeldBack in its
 * result.
 */
class HeldBackError extends Error {}

interface StepOptions {
  stopsAtFailure: boolean
  /** A school-hired voucher is taken out once its last state is stored. */
  unresolved: Set<PortalPushItem>
}

/**
 * Handles one item at a time: start stores the status, pushUntilDone sends, finish stores the end.
 * A failed item becomes a result with a failure instead of a rejection. After a stop, the items
 * behind it have no result, so the list can be shorter than the items.
 */
export async function runSteps(
  run: PushRun,
  items: readonly PortalPushItem[],
  options: StepOptions,
) {
  const tracker = createPushItemStatusTracker(items)

  async function start(item: PortalPushItem) {
    // This write throws by itself when it fails. writeRunStatus answers false instead, which is
    // why only the other branch needs a throw of its own.
    if (isSchoolHireVoucher(item)) return writeSchoolHireStatus(run, item, 'queued')
    // Without it, nothing would tell after a power cut that this step may have arrived.
    if (!(await writeRunStatus(run, item, tracker.start(item))))
      throw new Error('推送状态没有保存，为避免重复，本步没有发送')
  }

  // For an item of a run, the answer of writeRunStatus is dropped, so a lost final status leaves
  // just a warning in the log. The school-hire write throws, which skips the delete and keeps the
  // voucher in unresolved.
  async function finish(item: PortalPushItem, ok: boolean) {
    if (!isSchoolHireVoucher(item))
      return void (await writeRunStatus(run, item, tracker.finish(item, ok)))
    await writeSchoolHireStatus(run, item, ok ? 'success' : 'failed')
    options.unresolved.delete(item)
  }

  const results: StepResult[] = []
  for (const item of items) {
    const name = stepNameOf(item)
    run.progress.label = name
    try {
      await start(item)
      await pushUntilDone(run, item)
      // Only a school-hired voucher can fail here; a bare failure would invite a second booking.
      await finish(item, true).catch((cause) => {
        throw new Error(
          `凭证已进入一体化，只是推送状态没有保存（${messageOf(cause)}）。请到一体化凭证列表核对，不要重推`,
          { cause },
        )
      })
      run.log('ok', '完成', `${name}：完成`)
      results.push({ name })
    } catch (error) {
      // Caught on its own, so that a failing write can neither replace the error of the push nor
      // keep the item out of the results.
      await finish(item, false).catch((error) => run.log('warn', '状态回写', messageOf(error)))
      const isHeldBack = error instanceof HeldBackError
      const result = { name, failure: messageOf(error), isHeldBack }
      results.push(result)
      const skipped = `${name}：推送失败，已跳过并继续推其余：${result.failure}`
      run.log('err', '失败', options.stopsAtFailure ? stopMessageOf(result) : skipped)
      await logPortalDiagnosis(run)
      // Leaves before the count and the pause, so progress.done does not include the item that
      // stopped the run. Without stopsAtFailure, failed items are counted as well.
      if (options.stopsAtFailure) break
    }
    run.progress.done += 1
    await run.wait(PAUSE_AFTER_STEP_MS)
  }
  return results
}

export function stopMessageOf({ name, failure }: StepResult): string {
  return `${name}：推送失败，流水线已停止：${failure}`
}

/**
 * Returns after a success and throws otherwise. An item that keeps failing is sent at attempts 1,
 * 2 and 3 with two waits of 5 seconds between; a school-hired voucher is given up after attempt 1.
 */
async function pushUntilDone(run: PushRun, item: PortalPushItem) {
  const name = stepNameOf(item)
  const detail = 'records' in item ? `${item.records.length} 条` : item.fileName
  if (item.kind === 'salary-system-import')
    run.log('info', '上传', `${name}：后台接口推送，无需跳转页面`, '后台接口')
  else run.log('info', '准备', `${name}：交由页面脚本自行导航到目标页（含 iframe 兜底）`)

  for (let attempt = 1; ; attempt++) {
    run.log(
      'info',
      '上传',
      `${name}：开始执行${attempt > 1 ? `（自动第 ${attempt} 次）` : ''}（${detail}）`,
    )
    const { outcome, message } = await runPortalPushStep(run, item, attempt)
    const verdict = verdictAfterAttempt(item, outcome, attempt)
    if (verdict === 'done') return
    if (verdict === 'stop-as-unknown' && item.kind === 'salary-system-import')
      throw new HeldBackError(message)
    // Takes in give-up and also stop-as-unknown for kinds other than the salary import, which
    // therefore do not count as held back.
    if (verdict !== 'try-again') throw new Error(message)
    run.log(
      'warn',
      '上传',
      `${name}：第 ${attempt} 次未成功（${message}），${RETRY_SECONDS} 秒后自动重试 …`,
    )
    await run.wait(RETRY_SECONDS * 1000)
  }
}
