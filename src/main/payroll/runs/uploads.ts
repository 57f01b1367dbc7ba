import { buildBackpayRowKey } from '../../../shared/payroll/outputs/backpay.ts'
import {
  backpayRowsOf,
  listBackpayByHand,
} from '../../../shared/payroll/runs/backpay-differences.ts'
import { type BackpayRowKey, isBackpayFileKind } from '../../../shared/payroll/runs/push.ts'
import type { MonthlyPayrollRun } from '../../../shared/payroll/runs/runs.ts'
import {
  type MonthUploads,
  type UploadedBackpayRow,
  uploadedBackpayRowsOf,
  uploadedSalaryRowsOf,
} from '../../../shared/payroll/runs/uploads.ts'
import type { Period } from '../../../shared/periods.ts'
import type { Connection, Row } from '../../app/database/index.ts'
import { listDeletedRuns } from './deleted-runs.ts'
import { listBackpayNotedByHand, listPeriodPushFileResults } from './push-results.ts'
import { mapMonthlyPayrollRunRow } from './run-row.ts'
import { salaryImportHeaders } from './salary-import-headers.ts'

const WAS_PUSHED = `before_values ->> 'salary_push_status' <> 'not-pushed'
  OR LENGTH(before_values ->> 'push_file_results') > 2`

/**
 * What the month's uploads carried to the portal, or may have carried, by person. Deleting a run
 * takes nothing out of the portal, so the snapshots of deleted runs count like runs.
 */
export function listMonthUploads(db: Connection, period: Period): MonthUploads {
  const ledger = listLedgerRows(period)
  const noted = listBackpayNotedByHand(period)
  // Once back pay has gone up, the runs that never did tell whom the clerk was to enter by hand.
  const isAnyAsked = Number(ledger.length + noted.length > 0)
  const runs = [
    ...listRuns(db, period, isAnyAsked),
    ...listDeletedRuns(db, period, isAnyAsked ? undefined : WAS_PUSHED),
  ].map(mapMonthlyPayrollRunRow)
  const headers = runs.length ? salaryImportHeaders() : []
  const salary = runs.flatMap((run) => uploadedSalaryRowsOf(run, headers))
  return {
    salary: salary.sort((a, b) => a.at.localeCompare(b.at)),
    backpay: collectBackpay(runs, ledger, noted),
  }
}

function listRuns(db: Connection, { year, month }: Period, isAnyAsked: number): Row[] {
  const sql = `
    SELECT id, created_at, push_file_results, salary_push_status, salary_pushed_at, report_snapshot
    FROM monthly_payroll_runs
    WHERE year = ? AND month = ?
      AND (? OR salary_push_status <> 'not-pushed' OR LENGTH(push_file_results) > 2)`
  return db.all(sql, [year, month, isAnyAsked])
}

/** The ledger also knows of rows whose run is gone without a trace, as after a restore. */
function listLedgerRows({ year, month }: Period): UploadedBackpayRow[] {
  return listPeriodPushFileResults(year, month).flatMap(({ kind, outcome, rowKeys = [] }) =>
    isBackpayFileKind(kind) && outcome !== 'failed'
      ? rowKeys.map((rowKey) => ({ rowKey, isCertain: outcome === 'success' }))
      : [],
  )
}

/** The first upload of a row wins: only a run tells its amounts. */
function collectBackpay(
  runs: readonly MonthlyPayrollRun[],
  ledger: readonly UploadedBackpayRow[],
  noted: readonly BackpayRowKey[],
) {
  const byKey = new Map<BackpayRowKey, UploadedBackpayRow>()
  const add = (rows: readonly UploadedBackpayRow[]) => {
    for (const row of rows) {
      const known = byKey.get(row.rowKey)
      if (!known?.row || known.byHand) byKey.set(row.rowKey, row)
    }
  }
  const inOrder = runs.toSorted((a, b) => a.createdAt.localeCompare(b.createdAt) || a.id - b.id)
  for (const run of inOrder) {
    // As it was generated: its own uploads came later.
    add(listBackpayByHand(run.reportSnapshot?.sheets ?? [], byKey))
    add(uploadedBackpayRowsOf(run))
  }
  add(ledger)
  const sheets = inOrder.flatMap(({ reportSnapshot }) => reportSnapshot?.sheets ?? [])
  const generated = new Map(backpayRowsOf(sheets).map((row) => [buildBackpayRowKey(row), row]))
  for (const rowKey of noted.filter((key) => !byKey.has(key)))
    byKey.set(rowKey, { rowKey, isCertain: true, byHand: generated.get(rowKey) })
  return [...byKey.values()]
}
