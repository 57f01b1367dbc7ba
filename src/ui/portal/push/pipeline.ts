/** What 全部推送 does before and after its steps. */

import type {
  PortalPushItem,
  PortalPushPipelineRequest,
} from '../../../shared/portal/push-items.ts'
import { messageOf } from '../../../shared/text.ts'
import { joinCodeAndName } from '../scripts/common/units.ts'
import { buildPushScript } from './scripts.ts'
import { runStepScript } from './step-script.ts'
import type { PushRun } from './surroundings.ts'
import { askPatiently, readUnit, writeReviewStatus } from './write-back.ts'

/**
 * Holds the two stages around the push steps: a check of the portal before them and the salary
 * review after them. Each stage reads the unit settings, builds a page script from the run's
 * bundles, runs it in the view under a time limit and turns the answer into log lines, toasts or a
 * box. They end differently: the check answers a value that its caller must test, while the review
 * throws when it fails, so a caller has to catch that.
 */
const PREFLIGHT_MS = 180_000
const REVIEW_MS = 300_000

/** False once the user is told why. */
export async function checkPortalBeforePush(run: PushRun, items: readonly PortalPushItem[]) {
  // Relies on toast answering nothing: a failed read leaves unit empty, and the test below then
  // ends the check with false.
  const unit = await readUnit(run).catch((error) =>
    run.toast('error', `读取单位设置失败：${messageOf(error)}`),
  )
  if (!unit) return false
  const has = (kind: PortalPushItem['kind']) => items.some((item) => item.kind === kind)
  const script = buildPushScript(run.bundles, 'preflight', {
    ...unit,
    needsSalary: has('salary-system-import'),
    needsInsurance: has('insurance'),
    needsVoucher: has('voucher'),
    insuranceUnits: insuranceUnitsOf(items),
  })
  const { ok, message, details, matchedAgency } = await run.withTimeout(
    run.view.run(script),
    PREFLIGHT_MS,
    '一体化推送前检测超时，请确认一体化页面可以正常访问',
  )
  if (ok && matchedAgency)
    run.toast(
      'success',
      `推送前检测通过：${joinCodeAndName(matchedAgency.agency_code, matchedAgency.agency_name)}`,
    )
  else
    run.alert(
      'error',
      '推送前检测',
      [message || '一体化推送前检测未通过', ...details].filter(Boolean).join('\n'),
    )
  return ok
}

/** Answers whether the portal had the salary in review already. Fails when it has not gone there. */
export async function runFullAutoReviewStage(
  run: PushRun,
  request: PortalPushPipelineRequest,
  hasPushed: boolean,
): Promise<boolean> {
  run.log(
    'info',
    '流水线',
    `${request.label}：${hasPushed ? '推送已全部成功' : '无推送文件'}，继续自动送审工资`,
  )
  run.progress.label = '自动送审'
  if (request.skipSendReview) {
    run.log('ok', '自动送审', '工资送审此前已完成（记录已标记送审成功），本次跳过自动送审')
    run.toast('info', '工资已送审过，本次跳过自动送审')
  }
  // With skipSendReview set the answer is false, although the salary went to review earlier, so a
  // caller has to test that flag as well.
  const isSentBefore = !request.skipSendReview && (await runPortalAutoSendReview(run, request))
  // Also counts a skipped review, since the total includes one step for the request. A review that
  // throws never gets here.
  run.progress.done += 1
  return isSentBefore
}

async function runPortalAutoSendReview(run: PushRun, { runId, month }: PortalPushPipelineRequest) {
  run.log('info', '自动送审', '读取系统设置单位和当月历史报表，准备自动匹配送审单位')
  const [localSummary, { unitImportCode: code, unitFullName: name }] = await Promise.all([
    askPatiently(run, () => run.core.getSalaryQuotaMatchLocalSummary()),
    readUnit(run),
  ])
  if (!code) run.log('warn', '自动送审', '系统设置未配置单位编码，按当前登录单单位继续')
  const script = buildPushScript(run.bundles, 'send-review', {
    localSummary,
    unit: { code, name },
    month,
    autoStart: true,
    headless: true,
    showPageButton: false,
    suppressAlert: true,
  })
  const { outcome, reason, result } = await runStepScript(run, script, '自动送审', REVIEW_MS)
  // With a result the reason came with the script's answer and gets a heading; without one it goes
  // out as it stands.
  if (outcome !== 'success') throw new Error(result ? `自动送审失败：${reason}` : reason)
  run.log('ok', '自动送审', result?.message || '自动送审完成')
  // Written for a skipped review too, so a salary that the portal had already is also recorded as
  // reviewed.
  await writeReviewStatus(run, runId)
  if (!result?.skipped) run.toast('success', '自动送审完成')
  return Boolean(result?.skipped)
}

function insuranceUnitsOf(items: readonly PortalPushItem[]) {
  const units = items
    .flatMap((item) => (item.kind === 'insurance' ? item.records : []))
    .map((record) => ({ code: record.agency_code.trim(), name: record.agency_code_name.trim() }))
    .filter(({ code, name }) => code || name)
  // Keyed by JSON text because a Map compares objects by identity. Records of units A, B and A
  // leave two entries, A and B.
  return [...new Map(units.map((unit) => [JSON.stringify(unit), unit])).values()]
}
