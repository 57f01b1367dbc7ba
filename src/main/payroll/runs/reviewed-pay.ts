import { describeReviewedPay } from '../../../shared/payroll/runs/reviewed-pay.ts'
import type { MonthlyPayrollRun } from '../../../shared/payroll/runs/runs.ts'
import type { Period } from '../../../shared/periods.ts'
import type { Connection, Row } from '../../app/database/index.ts'
import { readRivalVersions } from '../../app/rival-versions.ts'
import { listDeletedRuns } from './deleted-runs.ts'
import { mapMonthlyPayrollRunRow } from './run-row.ts'
import { listRunsOfMonth } from './store.ts'

/** As `describeReviewedPay` gives it; nothing before the month's salary has gone to review. */
export function remarkOnReviewedPay(db: Connection, run: MonthlyPayrollRun): string | undefined {
  const reviewed = findLastReviewedRun(db, run)
  return reviewed && describeReviewedPay(run, reviewed)
}

/** Mostly an outdated one: the next generation makes a run that has not been reviewed yet. */
function findLastReviewedRun(db: Connection, period: Period): MonthlyPayrollRun | undefined {
  const rivals = [...readRivalVersions(db, 'monthly_payroll_runs').values()].filter(
    ({ year, month }) => year === period.year && month === period.month,
  )
  const elsewhere = [
    ...listDeletedRuns(db, period, `before_values ->> 'salary_review_status' = 'success'`),
    ...(rivals as Row[]),
  ]
  return [...listRunsOfMonth(db, period), ...elsewhere.map(mapMonthlyPayrollRunRow)]
    .filter(({ salaryReviewStatus }) => salaryReviewStatus === 'success')
    .sort((a, b) => `${a.salaryReviewedAt}`.localeCompare(`${b.salaryReviewedAt}`))
    .at(-1)
}
