import {
  type FinalDeductionItem,
  type FinalDeductionRunRow,
  listFinalDeductionItems,
  scheduleFinalDeductionsIntoBackpaySheet,
} from '../../../shared/payroll/outputs/final-deductions.ts'
import type { MonthlyPayrollRun } from '../../../shared/payroll/runs/runs.ts'
import { uploadedBackpayRowsOf } from '../../../shared/payroll/runs/uploads.ts'
import { type Period, payrollPeriodKey } from '../../../shared/periods.ts'
import { type Connection, updateRow } from '../../app/database/index.ts'

/** The final deductions in all runs of the unit, outdated and closed ones included. */
export function collectFinalDeductionResults(
  db: Connection,
  unitFullName: string,
): { rows: FinalDeductionRunRow[]; items: FinalDeductionItem[] } {
  const rows = db.all<FinalDeductionRunRow>(
    `
    SELECT id, year, month, archived_at AS archivedAt, report_snapshot AS reportSnapshot
    FROM monthly_payroll_runs
    WHERE unit_full_name = ?
    ORDER BY id`,
    [unitFullName],
  )
  return { rows, items: listFinalDeductionItems(rows) }
}

/** The next generation builds the back-pay file anew. A reason replaces an earlier one. */
export function outdateRunsAndBackpayFiles(db: Connection, period: Period, reason?: string) {
  db.run(
    `
    UPDATE monthly_payroll_runs
    SET is_outdated = 1, outdated_reason = COALESCE(?, outdated_reason), payroll_backpay_path = NULL
    WHERE year = ? AND month = ? AND archived_at IS NULL`,
    [reason ?? null, period.year, period.month],
  )
}

/**
 * Brings an open run's back-pay sheet up to the deductions due now, and answers the run as it is
 * then. When that changes its snapshot, it forgets its back-pay file. A sheet that was uploaded
 * stays: it alone tells what the portal was given, and it never goes there again.
 */
export function rescheduleFinalDeductionsForRun(
  db: Connection,
  run: MonthlyPayrollRun,
): MonthlyPayrollRun {
  if (run.archivedAt || !run.reportSnapshot || uploadedBackpayRowsOf(run).length) return run
  const { items } = collectFinalDeductionResults(db, run.unitFullName)
  const reportSnapshot = scheduleFinalDeductionsIntoBackpaySheet(
    run.reportSnapshot,
    items.map(({ result }) => result),
    payrollPeriodKey(run),
  )
  const text = JSON.stringify(reportSnapshot)
  if (text === JSON.stringify(run.reportSnapshot)) return run
  updateRow(db, 'monthly_payroll_runs', run.id, {
    report_snapshot: text,
    payroll_backpay_path: null,
  })
  return { ...run, reportSnapshot, payrollBackpayPath: null }
}
