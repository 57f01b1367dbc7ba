import { comparePeriods, type Period, periodOfDate } from '../../../shared/periods.ts'
import { now } from '../../app/clock.ts'
import type { Connection } from '../../app/database/index.ts'
import { findSalaryTablesPeriod } from '../../worksheets/salary/index.ts'

/**
 * The earlier month that the salary tables still hold and that has had runs but no close. It can be
 * generated again: otherwise an outdated run could never be closed once its month is over.
 */
export function findMonthLeftOpen(db: Connection): Period | undefined {
  const held = periodOfTables()
  if (!held || comparePeriods(held, periodOfDate(now())) >= 0) return undefined
  const runs = db.get<{ count: number; closed: number }>(
    `
    SELECT COUNT(*) AS count, COUNT(archived_at) AS closed
    FROM monthly_payroll_runs
    WHERE year = ? AND month = ?`,
    [held.year, held.month],
  )
  if (runs?.closed) return undefined
  return runs?.count || hasDeletedRun(db, held) ? held : undefined
}

function hasDeletedRun(db: Connection, { year, month }: Period) {
  const sql = `
    SELECT 1
    FROM record_change_logs
    WHERE table_name = 'monthly_payroll_runs' AND action = 'delete' AND json_valid(before_values)
      AND before_values ->> 'year' = ? AND before_values ->> 'month' = ?`
  return db.get(sql, [year, month]) !== undefined
}

function periodOfTables() {
  try {
    return findSalaryTablesPeriod()
  } catch {
    // Whoever processes a month is told of tables with several months in them.
    return undefined
  }
}
