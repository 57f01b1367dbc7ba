/** Whether a push must be asked about first, because it may repeat an earlier one. */

import {
  mayHaveArrived,
  type PortalRecords,
  type PushTarget,
} from '../../../../shared/payroll/runs/push.ts'
import type { MonthlyPayrollRun } from '../../../../shared/payroll/runs/runs.ts'
import { PUSH_TARGET_NAMES } from '../../../../shared/portal/push-items.ts'

/** Where the portal then has them twice. Salaries replace, and back pay never goes a second time. */
const LISTS: Record<keyof PortalRecords, string> = {
  insurance: '「直接支付外部数据」',
  voucher: '凭证列表',
}

/**
 * Just the status fields, so a plain object with the three statuses will do in place of a whole
 * run.
 */
type PushStatuses = Pick<MonthlyPayrollRun, `${PushTarget}PushStatus`>

export function findRepeatedTargets(
  run: PushStatuses,
  runsOfMonth: readonly PushStatuses[],
  targets: readonly PushTarget[],
  untracedTargets: readonly PushTarget[] = [],
): PushTarget[] {
  // A target counts as repeated when this run's own status says so, when the caller lists it as
  // untraced, or when mayHaveArrived holds for some run of the month, this one included. The order
  // of `targets` is kept.
  return targets.filter(
    (target) =>
      wasPushed(run, target) ||
      untracedTargets.includes(target) ||
      [run, ...runsOfMonth].some((some) => mayHaveArrived(target, some[`${target}PushStatus`])),
  )
}

export function repeatQuestion(
  run: PushStatuses,
  repeated: readonly PushTarget[],
  records: PortalRecords,
): string {
  // The milder text needs every repeated target to have been pushed by this run itself. With
  // salary at success and insurance at failed, one falls outside, so both are named in the
  // stricter text.
  const question = repeated.every((target) => wasPushed(run, target))
    ? `${targetNames(repeated)}已经推送过或标记为需要重推，继续会重新推送并覆盖原推送状态。`
    : `${targetNames(repeated)}本月已经推送过或结果未确认，请先到一体化核对，确认没有再推送，避免重复。`
  // Salary has no entry in LISTS, so a repeated salary alone ends with the bare question.
  const doubled = repeated.filter((target) => target !== 'salary')
  if (!doubled.length) return question
  const lines = doubled.map((target) => `${LISTS[target]}：${records[target]}`)
  return `${question}如已有下列记录，请先在一体化全部删除，本次推送会带去现在的金额。\n${lines.join('\n')}`
}

export function targetNames(targets: readonly PushTarget[]): string {
  return targets.map((target) => PUSH_TARGET_NAMES[target]).join('、')
}

function wasPushed(run: PushStatuses, target: PushTarget) {
  return ['success', 'needs-repush'].includes(run[`${target}PushStatus`])
}
