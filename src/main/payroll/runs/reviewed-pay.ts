import { describeReviewedPay } from '../../../shared/payroll/runs/reviewed-pay.ts'
import type { MonthlyPayrollRun } from '../../../shared/payroll/runs/runs.ts'
import type { Period } from '../../../shared/periods.ts'
import type { Connection } from '../../app/database/index.ts'
import { listSentRunsOutsideList } from './deleted-runs.ts'
import { listRunsOfMonth } from './store.ts'

/** As `describeReviewedPay` gives it; nothing before the month's salary has gone to review. */
export function remarkOnReviewedPay(db: Connection, run: MonthlyPayrollRun): string | undefined {
  const reviewed = findLastReviewedRun(db, run)
  return reviewed && describeReviewedPay(run, reviewed)
}

/** Mostly an outdated one: the next generation makes a run that has not been reviewed yet. */
export function findLastReviewedRun(db: Connection, period: Period): MonthlyPayrollRun | undefined {
  return [...listRunsOfMonth(db, period), ...listSentRunsOutsideList(db, period)]
    .filter(({ salaryReviewStatus }) => salaryReviewStatus === 'success')
    .sort((a, b) => `${a.salaryReviewedAt}`.localeCompare(`${b.salaryReviewedAt}`))
    .at(-1)
}
