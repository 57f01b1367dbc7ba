import { comparePeriods, type Period } from '../../../shared/periods.ts'
import type { Connection } from '../../app/database/index.ts'
import { findPrevailingSalaryPeriod } from '../../worksheets/salary/index.ts'
import { findHistoryPeriod, isSealedSnapshot } from '../history/index.ts'

/** Whether the salary tables have left the month. */
export function isPayrollMonthOver(db: Connection, period: Period): boolean {
  const held = findPrevailingSalaryPeriod(db)
  if (held) return comparePeriods(held, period) > 0
  const history = findHistoryPeriod(db, period)
  return history !== undefined && isSealedSnapshot(history)
}
