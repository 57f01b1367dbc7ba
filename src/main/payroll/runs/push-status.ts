import { explainOtherPayees } from '../../../shared/payroll/outputs/insurance-payments.ts'
import { findReportSheet, isReviewPassing } from '../../../shared/payroll/outputs/report.ts'
import {
  mayHaveArrived,
  type PortalPushStatus,
  PUSH_TARGETS,
  type PushPreconditionResult,
  type PushTarget,
  type SalaryReviewStatus,
} from '../../../shared/payroll/runs/push.ts'
import type { MonthlyPayrollRun } from '../../../shared/payroll/runs/runs.ts'
import type { Period } from '../../../shared/periods.ts'
import { now } from '../../app/clock.ts'
import { type Connection, getDatabaseSync, transact, updateRow } from '../../app/database/index.ts'
import { arePushesKnown, notePush, settleRestoreInFuture } from '../../app/restore-marker/index.ts'
import { readUnitSettings } from '../../app/settings/index.ts'
import { listSentRunsOutsideList } from './deleted-runs.ts'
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
    const db = getDatabaseSync()
    const untracedTargets = listUntracedTargets(run)
    const otherPayeesRemark = remarkOnOtherPayees(db, run)
    const reviewedPayRemark = remarkOnReviewedPay(db, run)
    return {
      ok: true,
      ...(untracedTargets.length && { untracedTargets }),
      ...(otherPayeesRemark && { otherPayeesRemark }),
      ...(reviewedPayRemark && { reviewedPayRemark }),
    }
  }
  const { issues = [], summary } = reconciliation
  const issue = issues.find(({ severity }) => severity === 'error') ?? issues.at(0)
  return { ok: false, reason: issue?.message ?? summary, reconciliation }
}

function remarkOnOtherPayees(db: Connection, { reportSnapshot, archivedAt }: MonthlyPayrollRun) {
  const payments = reportSnapshot && findReportSheet(reportSnapshot, '保险导入')
  return explainOtherPayees(payments?.rows, readUnitSettings(db), Boolean(archivedAt))
}

/**
 * Deleting a run, or restoring a backup, takes nothing out of the portal. A deleted run's statuses
 * are in its snapshot, or in a sync conflict if the other PC has pushed it since; after a restore
 * nothing tells, and back pay is held back by its own rule.
 */
function listUntracedTargets(period: Period): PushTarget[] {
  const wasRestored = !arePushesKnown(period)
  const sent = listSentRunsOutsideList(getDatabaseSync(), period)
  return PUSH_TARGETS.filter(
    (target) =>
      (wasRestored && target !== 'salary') ||
      sent.some((run) => mayHaveArrived(target, run[`${target}PushStatus`])),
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
