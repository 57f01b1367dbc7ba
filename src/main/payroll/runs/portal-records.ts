/*
 * Describes which insurance payments and vouchers the portal may already hold for a run's month.
 * It gathers the rows of the matching report sheet from the run and from other runs of the month,
 * sent ones outside the list included, and has the shared functions put them into words.
 */
import { describePayments } from '../../../shared/payroll/outputs/insurance-payments.ts'
import { findReportSheet } from '../../../shared/payroll/outputs/report.ts'
import { describeVouchers } from '../../../shared/payroll/outputs/voucher-sheet.ts'
import { mayHaveArrived, type PortalRecords } from '../../../shared/payroll/runs/push.ts'
import { getDatabaseSync } from '../../app/database/index.ts'
import { listSentRunsOutsideList } from './deleted-runs.ts'
import { getMonthlyPayrollRunById, listRunsOfMonth } from './store.ts'

/**
 * An earlier push may have brought more kinds than the run has. The run's own are named too: after a
 * restore nobody knows the earlier push.
 */
export function describePortalRecords(runId: number): PortalRecords {
  const run = getMonthlyPayrollRunById(runId)
  if (!run) throw new Error('未找到工资报账记录')
  const db = getDatabaseSync()
  const others = [...listRunsOfMonth(db, run), ...listSentRunsOutsideList(db, run)]
  const rowsOf = (target: keyof PortalRecords, sheetName: string) => {
    // Judged for each target: a run whose insurance push may have arrived adds its insurance rows,
    // but its vouchers only if their own status says so.
    const pushed = others.filter((other) => mayHaveArrived(target, other[`${target}PushStatus`]))
    const snapshots = [run, ...pushed].flatMap(({ reportSnapshot }) => reportSnapshot ?? [])
    return snapshots.flatMap((snapshot) => findReportSheet(snapshot, sheetName)?.rows ?? [])
  }
  return {
    insurance: describePayments(rowsOf('insurance', '保险导入')),
    voucher: describeVouchers(rowsOf('voucher', '凭证')),
  }
}
