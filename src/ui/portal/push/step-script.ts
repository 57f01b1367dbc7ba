/** Runs a script in the portal and keeps what it did in the log. */

import type { PortalPushOutcome } from '../../../shared/portal/push-items.ts'
import { messageOf } from '../../../shared/text.ts'
import type { ScriptText } from '../script-text.ts'
import { UNSENT_MARK } from '../scripts/common/sending.ts'
import type { PortalScriptResult } from '../scripts/common/status.ts'
import { buildPushScript } from './scripts.ts'
import type { PushRun } from './surroundings.ts'

const READY_MS = 60_000
const SCRIPT_MS = 180_000
const CHECK_MS = 15_000

export interface ScriptEnd {
  outcome: PortalPushOutcome
  /** Empty after a success. */
  reason: string
  /** Nothing when the script did not run to its end. */
  result?: PortalScriptResult
}

/** Never fails. Without the script's own word, the outcome is unknown once it may have sent anything. */
export async function runStepScript(
  run: PushRun,
  script: ScriptText<PortalScriptResult | undefined>,
  label: string,
  timeoutMs = SCRIPT_MS,
): Promise<ScriptEnd> {
  if (!(await run.view.isReady(READY_MS)))
    return {
      outcome: 'failed',
      reason: `${label}：一体化页面未就绪（webview 仍在加载/跳转），已停止本步`,
    }
  try {
    const tooSlow = `${label}脚本执行超时（${timeoutMs / 1000}s，可能页面发生跳转导致上下文丢失），已停止本步`
    const marked: typeof script = `sessionStorage.setItem('${UNSENT_MARK}', '1');${script}`
    const result = await run.withTimeout(run.view.run(marked), timeoutMs, tooSlow)
    if (!result) throw new Error('推送失败，未返回成功结果')
    logScriptTrace(run, label, result)
    if (result.ok) return { outcome: 'success', reason: '', result }
    const outcome = result.outcome === 'unknown' ? 'unknown' : 'failed'
    return { outcome, reason: result.reason || result.message || '未知错误', result }
  } catch (error) {
    // The script may still be at work, and would send beside the next one.
    const isUnsent = await run.view
      .reload()
      .then(() => run.view.run<boolean>(`sessionStorage.getItem('${UNSENT_MARK}') === '1'`))
      .catch(console.warn)
    return { outcome: isUnsent ? 'failed' : 'unknown', reason: messageOf(error) }
  }
}

/** Whether the portal shows its login page. A check that fails or takes long says no. */
export async function isLoggedOut({ view, bundles, withTimeout }: PushRun): Promise<boolean> {
  if (!(await view.isReady(CHECK_MS))) return false
  const script = buildPushScript(bundles, 'login-check', undefined)
  const answer = await withTimeout(view.run(script), CHECK_MS, '登录检查超时').catch(() => false)
  return answer === true
}

export async function logPortalDiagnosis({ view, bundles, withTimeout, log }: PushRun) {
  try {
    if (!(await view.isReady(CHECK_MS)))
      return log('warn', '诊断', '页面未就绪，未能抓取门户结构（webview 仍在加载/跳转）')
    const script = buildPushScript(bundles, 'diagnosis', null)
    const lines = await withTimeout(view.run(script), CHECK_MS, '门户结构诊断超时')
    for (const line of [lines].flat()) log('info', '脚本', `诊断｜${line}`)
  } catch (error) {
    log('warn', '诊断', `抓取门户结构失败：${messageOf(error)}`)
  }
}

function logScriptTrace(
  { log, relayedLabels }: PushRun,
  label: string,
  { trace }: PortalScriptResult,
) {
  if (relayedLabels.has(label)) return
  if (!trace) return log('warn', '脚本', `${label}｜未取到脚本内部 trace（返回值缺少 trace 字段）`)
  for (const line of trace) log('info', '脚本', `${label}｜${line.trim()}`)
}
