import {
  describeForgottenPushes,
  describeReviewedPay,
  REVIEW_BY_HAND,
} from '../../../shared/payroll/runs/reviewed-pay.ts'
import type { MonthlyPayrollRun } from '../../../shared/payroll/runs/runs.ts'
import { formatPeriodZh, type Period, periodOfDate, samePeriod } from '../../../shared/periods.ts'
import { now } from '../../app/clock.ts'
import { type Connection, getDatabaseSync } from '../../app/database/index.ts'
import { arePushesKnown, nameRestoredPc, readRestoredAt } from '../../app/restore-marker/index.ts'
import { listSentRunsOutsideList } from './deleted-runs.ts'
import { getMonthlyPayrollRunById, listRunsOfMonth } from './store.ts'

/** As `describeReviewedPay` gives it; nothing before the month's salary has gone to review. */
export function remarkOnReviewedPay(db: Connection, run: MonthlyPayrollRun): string | undefined {
  const reviewed = findLastReviewedRun(db, run)
  return reviewed && describeReviewedPay(run, reviewed)
}

/** Nothing where all that was pushed in the month is known here. */
export function adviseAfterRestore(month: Period): string | undefined {
  if (arePushesKnown(month)) return undefined
  return `${describeForgottenPushes(nameRestoredPc())}。金额都对以后，没有送审的请手工送审，已送审的无需再送审。`
}

/** What 全部推送 leaves to the clerk: another month's review, and one that a restore has put in doubt. */
export function adviseOnReviewLeftOut(runId: number): string | null {
  const run = getMonthlyPayrollRunById(runId)
  if (!run) return null
  const reviewed = findLastReviewedRun(getDatabaseSync(), run)
  if (reviewed && !describeReviewedPay(run, reviewed)) {
    const isInDoubt = `${reviewed.salaryReviewedAt}` < (readRestoredAt() ?? '')
    return (isInDoubt && adviseAfterRestore(run)) || null
  }
  if (samePeriod(run, periodOfDate(now()))) return null
  return `${formatPeriodZh(run)}不是本月，程序不会自动送审该月工资。${adviseAfterRestore(run) ?? REVIEW_BY_HAND}`
}

/** Mostly an outdated one: the next generation makes a run that has not been reviewed yet. */
export function findLastReviewedRun(db: Connection, period: Period): MonthlyPayrollRun | undefined {
  return [...listRunsOfMonth(db, period), ...listSentRunsOutsideList(db, period)]
    .filter(({ salaryReviewStatus }) => salaryReviewStatus === 'success')
    .sort((a, b) => `${a.salaryReviewedAt}`.localeCompare(`${b.salaryReviewedAt}`))
    .at(-1)
}
