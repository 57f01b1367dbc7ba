import {
  type FinalDeductionItem,
  type FinalDeductionRunRow,
  listFinalDeductionItems,
  scheduleFinalDeductionsIntoBackpaySheet,
} from '../../../shared/payroll/final-deductions.ts'
import type { MonthlyPayrollRun } from '../../../shared/payroll/runs.ts'
import { payrollPeriodKey } from '../../../shared/periods.ts'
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

/**
 * Brings an open run's back-pay sheet up to the deductions due now, and answers the run as it is
 * then. When that changes its snapshot, it forgets its back-pay file.
 */
export function rescheduleFinalDeductionsForRun(
  db: Connection,
  run: MonthlyPayrollRun,
): MonthlyPayrollRun {
  if (run.archivedAt || !run.reportSnapshot) return run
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
