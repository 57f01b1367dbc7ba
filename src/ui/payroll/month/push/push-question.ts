/** Whether a push must be asked about first, because it may repeat an earlier one. */

import { mayHaveArrived, type PushTarget } from '../../../../shared/payroll/runs/push.ts'
import type { MonthlyPayrollRun } from '../../../../shared/payroll/runs/runs.ts'
import { formatPeriodZh, type Period } from '../../../../shared/periods.ts'
import { PUSH_TARGET_NAMES } from '../../../../shared/portal/push-items.ts'

/**
 * What the portal then has twice. Salaries replace, and back pay never goes a second time. The month is
 * named because last month's run may be pushed while the portal has the records of this one.
 */
const RECORDS: Partial<Record<PushTarget, (month: string) => string>> = {
  insurance: (month) => `「直接支付外部数据」中已有${month}的保险记录`,
  voucher: (month) => `凭证列表中已有${month}的工资凭证`,
}

type PushStatuses = Pick<MonthlyPayrollRun, `${PushTarget}PushStatus`>

export function repeatQuestion(
  run: PushStatuses & Period,
  runsOfMonth: readonly PushStatuses[],
  targets: readonly PushTarget[],
  untracedTargets: readonly PushTarget[] = [],
): string | undefined {
  const wasPushed = (target: PushTarget) =>
    ['success', 'needs-repush'].includes(run[`${target}PushStatus`])
  const found = targets.filter(
    (target) =>
      wasPushed(target) ||
      untracedTargets.includes(target) ||
      [run, ...runsOfMonth].some((some) => mayHaveArrived(target, some[`${target}PushStatus`])),
  )
  if (!found.length) return undefined
  const question = found.every(wasPushed)
    ? `${targetNames(found)}已经推送过或标记为需要重推，继续会重新推送并覆盖原推送状态。`
    : `${targetNames(found)}本月已经推送过或结果未确认，请先到一体化核对，确认没有再推送，避免重复。`
  const records = found.flatMap((target) => RECORDS[target]?.(formatPeriodZh(run)) ?? [])
  if (!records.length) return question
  return `${question}如${records.join('、')}，请先在一体化删除，本次推送会带去现在的金额。`
}

export function targetNames(targets: readonly PushTarget[]): string {
  return targets.map((target) => PUSH_TARGET_NAMES[target]).join('、')
}
