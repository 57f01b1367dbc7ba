import { existsSync } from 'node:fs'
import { parseJsonRecord } from '../../../shared/json.ts'
import {
  type MonthlyPayrollInput,
  normalizeDataSourceMode,
} from '../../../shared/payroll/month/input.ts'
import {
  assertRunDeletableWithFinalDeductions,
  preserveFinalDeductionResults,
} from '../../../shared/payroll/outputs/final-deductions.ts'
import type { PayrollReportSnapshot } from '../../../shared/payroll/outputs/report.ts'
import { RUN_OUTPUT_FILES, type RunOutputFileKind } from '../../../shared/payroll/runs/run-files.ts'
import type { MonthlyPayrollRun } from '../../../shared/payroll/runs/runs.ts'
import type { Period } from '../../../shared/periods.ts'
import { type Connection, getDatabaseSync, transact, updateRow } from '../../app/database/index.ts'
import { insertOperationBatch, logTableSnapshot } from '../../worksheets/operations/index.ts'
import { mapMonthlyPayrollRunRow, RUN_COLUMNS } from './run-row.ts'

export function getMonthlyPayrollRunById(id: number): MonthlyPayrollRun | null {
  const row = getDatabaseSync().get(
    `
    SELECT ${RUN_COLUMNS}, report_snapshot
    FROM monthly_payroll_runs
    WHERE id = ?`,
    [id],
  )
  return row ? mapMonthlyPayrollRunRow(row) : null
}

/** With their snapshots, the newest first. */
export function listRunsOfMonth(db: Connection, { year, month }: Period): MonthlyPayrollRun[] {
  const sql = `
    SELECT ${RUN_COLUMNS}, report_snapshot
    FROM monthly_payroll_runs
    WHERE year = ? AND month = ?
    ORDER BY created_at DESC, id DESC`
  return db.all(sql, [year, month]).map(mapMonthlyPayrollRunRow)
}

/** The month's newest run with the same sheets that is not outdated, closed or not. */
export function findSameMonthlyPayrollRun(
  year: number,
  month: number,
  reportFingerprint: string,
  dataSourceMode: unknown,
): MonthlyPayrollRun | null {
  const row = getDatabaseSync().get(
    `
    SELECT ${RUN_COLUMNS}, report_snapshot
    FROM monthly_payroll_runs
    WHERE year = ? AND month = ? AND report_fingerprint = ? AND is_outdated = 0
      AND COALESCE(data_source_mode, 'salary-workbook') = ?
    ORDER BY created_at DESC, id DESC
    LIMIT 1`,
    [year, month, reportFingerprint, normalizeDataSourceMode(dataSourceMode)],
  )
  return row ? mapMonthlyPayrollRunRow(row) : null
}

/** The copy of a salary workbook as it was received, before any tax was written into it. */
export function findMonthlyPayrollSourceSalaryOriginalPath(
  year: number,
  month: number,
  sourceSalaryPath: string,
): string | null {
  const original = getDatabaseSync()
    .all<{ snapshot: string }>(
      `
      SELECT report_snapshot AS snapshot
      FROM monthly_payroll_runs
      WHERE year = ? AND month = ? AND source_salary_path = ? AND report_snapshot IS NOT NULL
      ORDER BY created_at, id
      LIMIT 20`,
      [year, month, sourceSalaryPath],
    )
    .map(({ snapshot }) => String(parseJsonRecord(snapshot)?.sourceSalaryOriginalPath ?? ''))
    .find((file) => existsSync(file))
  return original ?? null
}

export function recordRunSalaryTablesFingerprint(
  db: Connection,
  id: number,
  fingerprint: string | null,
) {
  if (!fingerprint) return
  // Every update travels to the other PC, also one that changes nothing.
  db.run(
    `
    UPDATE monthly_payroll_runs
    SET salary_tables_fingerprint = ?
    WHERE id = ? AND salary_tables_fingerprint IS NOT ?`,
    [fingerprint, id, fingerprint],
  )
}

/** A run that has come from the other PC has none: paths do not travel, and without them it is never closed. */
export function recordRunSources(db: Connection, id: number, input: MonthlyPayrollInput) {
  db.run(
    `
    UPDATE monthly_payroll_runs
    SET source_salary_path = COALESCE(?, source_salary_path),
      source_social_path = COALESCE(?, source_social_path),
      source_tax_path = COALESCE(?, source_tax_path)
    WHERE id = ?`,
    [input.salaryWorkbookPath, input.socialSecurityWorkbookPath, input.taxWorkbookPath, id],
  )
}

export function updateRunOutputPaths(
  db: Connection,
  id: number,
  paths: ReadonlyMap<RunOutputFileKind, string>,
) {
  const columns = [...paths].map(([kind, file]) => [RUN_OUTPUT_FILES[kind].column, file])
  if (columns.length) updateRow(db, 'monthly_payroll_runs', id, Object.fromEntries(columns))
}

/** The final deductions in the stored snapshot stay. */
export function updateRunReportSnapshot(
  db: Connection,
  id: number,
  snapshot: PayrollReportSnapshot,
) {
  const stored = db.get<{ snapshot: string | null }>(
    'SELECT report_snapshot AS snapshot FROM monthly_payroll_runs WHERE id = ?',
    [id],
  )
  updateRow(db, 'monthly_payroll_runs', id, {
    report_snapshot: preserveFinalDeductionResults(stored?.snapshot, snapshot),
  })
}

/** Keeps the rows of the runs in the batch, as they are now. */
export function logRunSnapshots(
  db: Connection,
  batchId: number,
  action: 'update' | 'archive' | 'cancel-archive' | 'delete',
  runs: readonly { id: number }[],
) {
  logTableSnapshot(db, {
    batchId,
    tableName: 'monthly_payroll_runs',
    action,
    whereSql: 'id IN (SELECT value FROM json_each(?))',
    params: [JSON.stringify(runs.map(({ id }) => id))],
  })
}

/** Puts the run into the recycle bin. Its files stay, and so does the back-pay ledger. */
export function deleteMonthlyPayrollRun(id: number): Promise<boolean> {
  return transact((db) => {
    const run = db.get<{ snapshot: string | null }>(
      'SELECT report_snapshot AS snapshot FROM monthly_payroll_runs WHERE id = ?',
      [id],
    )
    if (!run) return false
    assertRunDeletableWithFinalDeductions(run.snapshot)
    const batchId = insertOperationBatch(db, {
      kind: 'monthly-payroll.delete-run',
      targetType: 'monthly-payroll-run',
      targetName: String(id),
      reason: '删除工资报账历史记录',
      meta: { id },
    })
    logRunSnapshots(db, batchId, 'delete', [{ id }])
    db.run('DELETE FROM monthly_payroll_runs WHERE id = ?', [id])
    return true
  })
}
