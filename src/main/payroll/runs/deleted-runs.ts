import { parseJsonRecord } from '../../../shared/json.ts'
import type { Period } from '../../../shared/periods.ts'
import type { Connection, Row } from '../../app/database/index.ts'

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
