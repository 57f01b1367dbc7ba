import { parseJsonRecord } from '../../../shared/json.ts'
import type { MonthlyPayrollRun } from '../../../shared/payroll/runs/runs.ts'
import { type Period, samePeriod } from '../../../shared/periods.ts'
import type { Connection, Row } from '../../app/database/index.ts'
import { readRivalVersions } from '../../app/rival-versions.ts'
import { mapMonthlyPayrollRunRow } from './run-row.ts'

const WAS_SENT = `before_values ->> 'insurance_push_status' <> 'not-pushed'
  OR before_values ->> 'voucher_push_status' <> 'not-pushed'
  OR before_values ->> 'salary_push_status' <> 'not-pushed'
  OR before_values ->> 'salary_review_status' = 'success'`

/** The rows as they were. Snapshots are large, so the condition, on `before_values`, spares the others. */
export function listDeletedRuns(
  db: Connection,
  { year, month }: Period,
  conditionSql = '1 = 1',
): Row[] {
  return db
    .all<{ run: string }>(
      `
      SELECT before_values AS run
      FROM record_change_logs
      WHERE table_name = 'monthly_payroll_runs' AND action IN ('delete', 'wipe')
        AND json_valid(before_values)
        AND before_values ->> 'year' = ? AND before_values ->> 'month' = ?
        AND (${conditionSql})`,
      [year, month],
    )
    .map(({ run }) => (parseJsonRecord(run) ?? {}) as Row)
}

/**
 * What may have left traces in the portal though no run of the month's list says so: deleted runs, and the
 * other PC's versions of those between which a user has yet to choose.
 */
export function listSentRunsOutsideList(db: Connection, period: Period): MonthlyPayrollRun[] {
  const rivals = [...readRivalVersions(db, 'monthly_payroll_runs').values()] as Row[]
  return [...listDeletedRuns(db, period, WAS_SENT), ...rivals]
    .map(mapMonthlyPayrollRunRow)
    .filter((run) => samePeriod(run, period))
}
