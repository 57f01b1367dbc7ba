import { parseJsonRecord } from '../../../shared/json.ts'
import { isBackpayFileKind } from '../../../shared/payroll/runs/push.ts'
import {
  type MonthUploads,
  type UploadedBackpayRow,
  uploadedBackpayRowsOf,
  uploadedSalaryRowsOf,
} from '../../../shared/payroll/runs/uploads.ts'
import type { Period } from '../../../shared/periods.ts'
import type { Connection, Row } from '../../app/database/index.ts'
import { listPeriodPushFileResults } from './push-results.ts'
import { mapMonthlyPayrollRunRow } from './run-row.ts'
import { salaryImportHeaders } from './salary-import-headers.ts'

/**
 * What the month's uploads carried to the portal, or may have carried, by person. Deleting a run
 * takes nothing out of the portal, so the snapshots of deleted runs count like runs.
 */
export function listMonthUploads(db: Connection, period: Period): MonthUploads {
  const runs = [...listPushedRuns(db, period), ...listDeletedPushedRuns(db, period)].map(
    mapMonthlyPayrollRunRow,
  )
  const headers = runs.length ? salaryImportHeaders() : []
  const salary = runs.flatMap((run) => uploadedSalaryRowsOf(run, headers))
  return {
    salary: salary.sort((a, b) => a.at.localeCompare(b.at)),
    backpay: eachRowOnce([...runs.flatMap(uploadedBackpayRowsOf), ...listLedgerRows(period)]),
  }
}

function listPushedRuns(db: Connection, { year, month }: Period): Row[] {
  const sql = `
    SELECT push_file_results, salary_push_status, salary_pushed_at, report_snapshot
    FROM monthly_payroll_runs
    WHERE year = ? AND month = ?
      AND (salary_push_status <> 'not-pushed' OR LENGTH(push_file_results) > 2)`
  return db.all(sql, [year, month])
}

function listDeletedPushedRuns(db: Connection, { year, month }: Period): Row[] {
  return db
    .all<{ run: string }>(
      `
      SELECT before_values AS run
      FROM record_change_logs
      WHERE table_name = 'monthly_payroll_runs' AND action IN ('delete', 'wipe')
        AND json_valid(before_values)
        AND before_values ->> 'year' = ? AND before_values ->> 'month' = ?
        AND (before_values ->> 'salary_push_status' <> 'not-pushed'
          OR LENGTH(before_values ->> 'push_file_results') > 2)`,
      [year, month],
    )
    .map(({ run }) => (parseJsonRecord(run) ?? {}) as Row)
}

/** The ledger also knows of rows whose run is gone without a trace, as after a restore. */
function listLedgerRows({ year, month }: Period): UploadedBackpayRow[] {
  return listPeriodPushFileResults(year, month).flatMap(({ kind, outcome, rowKeys = [] }) =>
    isBackpayFileKind(kind) && outcome !== 'failed'
      ? rowKeys.map((rowKey) => ({ kind, rowKey, isCertain: outcome === 'success' }))
      : [],
  )
}

/** The first mention of a row wins: only a run tells its amounts. */
function eachRowOnce(rows: readonly UploadedBackpayRow[]) {
  const byKey = new Map<string, UploadedBackpayRow>()
  for (const row of rows) if (!byKey.get(row.rowKey)?.row) byKey.set(row.rowKey, row)
  return [...byKey.values()]
}
