import { isReviewPassing } from '../../../shared/payroll/outputs/report.ts'
import {
  mayHaveArrived,
  normalizePushStatus,
  type PortalPushStatus,
  PUSH_TARGETS,
  type PushPreconditionResult,
  type PushTarget,
  type SalaryReviewStatus,
} from '../../../shared/payroll/runs/push.ts'
import type { MonthlyPayrollRun } from '../../../shared/payroll/runs/runs.ts'
import type { Period } from '../../../shared/periods.ts'
import { now } from '../../app/clock.ts'
import { getDatabaseSync, transact, updateRow } from '../../app/database/index.ts'
import { arePushesKnown, notePush, settleRestoreInFuture } from '../../app/restore-marker/index.ts'
import { readRivalVersions } from '../../app/rival-versions.ts'
import { remarkOnReviewedPay } from './reviewed-pay.ts'
import { getMonthlyPayrollRunById } from './store.ts'

const RUN_NOT_FOUND = '未找到工资报账记录'

export async function updateMonthlyPayrollPushStatus(
  id: number,
  target: PushTarget,
  status: PortalPushStatus,
): Promise<MonthlyPayrollRun> {
  if (!PUSH_TARGETS.includes(target))
    throw new Error(`无法识别的推送目标：${target}，推送状态未保存`)
  return updateStatus(id, `${target}_push_status`, `${target}_pushed_at`, status)
}

export function updateMonthlyPayrollReviewStatus(
  id: number,
  status: SalaryReviewStatus,
): Promise<MonthlyPayrollRun> {
  return updateStatus(id, 'salary_review_status', 'salary_reviewed_at', status)
}

/** Answers a refusal with its reason, and throws none. A closed month may still be pushed. */
export function assertMonthlyPayrollRunPushable(id: number): PushPreconditionResult {
  const run = getMonthlyPayrollRunById(id)
  if (!run) return { ok: false, reason: RUN_NOT_FOUND }
  settleRestoreInFuture(run)
  if (run.isOutdated)
    return { ok: false, reason: '这条报账记录已过期，请使用最新生成的记录重新推送' }
  const reconciliation = run.reportSnapshot?.reconciliation ?? null
  if (!reconciliation)
    return {
      ok: false,
      reason: '这条报账记录没有自动复核结果，请重新生成报表后再推送。',
      reconciliation,
    }
  if (isReviewPassing(reconciliation.status)) {
    const untracedTargets = listUntracedTargets(run)
    const reviewedPayRemark = remarkOnReviewedPay(getDatabaseSync(), run)
    return {
      ok: true,
      ...(untracedTargets.length && { untracedTargets }),
      ...(reviewedPayRemark && { reviewedPayRemark }),
    }
  }
  const { issues = [], summary } = reconciliation
  const issue = issues.find(({ severity }) => severity === 'error') ?? issues.at(0)
  return { ok: false, reason: issue?.message ?? summary, reconciliation }
}

/**
 * Deleting a run, or restoring a backup, takes nothing out of the portal. A deleted run's statuses
 * are in its snapshot, or in a sync conflict if the other PC has pushed it since; after a restore
 * nothing tells, and back pay is held back by its own rule.
 */
function listUntracedTargets(period: Period): PushTarget[] {
  const db = getDatabaseSync()
  const wasRestored = !arePushesKnown(period)
  const rivals = [...readRivalVersions(db, 'monthly_payroll_runs').values()]
    .filter(({ year, month }) => year === period.year && month === period.month)
    .map((run) => ({
      insurance: run.insurance_push_status,
      voucher: run.voucher_push_status,
      salary: run.salary_push_status,
    }))
  const deletedRuns = db.all(
    `
    SELECT before_values ->> 'insurance_push_status' AS insurance,
      before_values ->> 'voucher_push_status' AS voucher,
      before_values ->> 'salary_push_status' AS salary
    FROM record_change_logs
    WHERE table_name = 'monthly_payroll_runs' AND action IN ('delete', 'wipe')
      AND json_valid(before_values)
      AND before_values ->> 'year' = ? AND before_values ->> 'month' = ?`,
    [period.year, period.month],
  )
  return PUSH_TARGETS.filter(
    (target) =>
      (wasRestored && target !== 'salary') ||
      [...deletedRuns, ...rivals].some((run) =>
        mayHaveArrived(target, normalizePushStatus(run[target])),
      ),
  )
}

/** The time is that of the last success, whatever came after it. */
function updateStatus(id: number, statusColumn: string, timeColumn: string, status: string) {
  notePush()
  return transact((db) => {
    updateRow(db, 'monthly_payroll_runs', id, {
      [statusColumn]: status,
      ...(status === 'success' && { [timeColumn]: now().toISOString() }),
    })
    const run = getMonthlyPayrollRunById(id)
    if (!run) throw new Error(RUN_NOT_FOUND)
    return run
  })
}
