/*
 * Lists payroll runs, those of one month or of the whole table, as light items for display. The
 * database cuts the reconciliation and the process scope out of the stored snapshot, so the
 * snapshot itself is not loaded here. A row that has a rival version is joined with it while it
 * still has its column names, and only then mapped. Last, the items are grouped by month to flag
 * closes that can be cancelled.
 */
import { parseJsonRecord } from '../../../shared/json.ts'
import type { PayrollReconciliation } from '../../../shared/payroll/outputs/report.ts'
import { joinRunPushes } from '../../../shared/payroll/runs/push.ts'
import type { MonthlyPayrollRunListItem } from '../../../shared/payroll/runs/runs.ts'
import { joinRunStanding } from '../../../shared/payroll/runs/standing.ts'
import { type Period, payrollPeriodKey } from '../../../shared/periods.ts'
import type { StoredValues } from '../../../shared/sync/changes.ts'
import { getDatabaseSync } from '../../app/database/index.ts'
import { writeLog } from '../../app/log/index.ts'
import { readRivalVersions } from '../../app/rival-versions.ts'
import { hasAutomaticMonthCloseReceipt } from '../history/index.ts'
import { readRunsClosedElsewhere } from './closed-months.ts'
import { mapMonthlyPayrollRunRow, RUN_COLUMNS } from './run-row.ts'

/** The newest first. Snapshots are large, so the database takes out of them what is listed. */
export function listMonthlyPayrollRunListItems(period?: Period): MonthlyPayrollRunListItem[] {
  const startedAt = performance.now()
  const rows = getDatabaseSync().all<StoredValues & { review: string | null }>(
    `
    SELECT ${RUN_COLUMNS}, sync_uid,
      report_snapshot IS NOT NULL AS hasSnapshot,
      CASE WHEN json_valid(report_snapshot) THEN report_snapshot -> '$.reconciliation' END AS review,
      CASE WHEN json_valid(report_snapshot) THEN report_snapshot ->> '$.processScope' END
        AS process_scope
    FROM monthly_payroll_runs
    ${period ? 'WHERE year = ? AND month = ?' : ''}
    ORDER BY created_at DESC, id DESC`,
    period ? [period.year, period.month] : [],
  )
  // As if the user had decided already: the other PC's pushes and its close count before that too.
  const rivals = readRivalVersions(getDatabaseSync(), 'monthly_payroll_runs')
  const closedElsewhere = readRunsClosedElsewhere(getDatabaseSync())
  // A row without a rival passes through unchanged. Otherwise the standing is joined first and the
  // pushes are joined onto that result, so the second join sees the standing already settled.
  const joinRival = (row: StoredValues) => {
    const syncUid = String(row.sync_uid)
    const rival = rivals.get(syncUid)
    if (!rival) return row
    const run = { ...row, ...joinRunStanding(row, closedElsewhere.get(syncUid) ?? row, true) }
    return { ...run, ...joinRunPushes(run, rival) }
  }
  const items = rows.map((row) => ({
    ...mapMonthlyPayrollRunRow(joinRival(row)),
    reconciliation: (parseJsonRecord(row.review) as PayrollReconciliation | undefined) ?? null,
    hasReportSnapshot: Boolean(row.hasSnapshot),
  }))
  // Taken before the close flags are attached, so the time spent on receipts is not in the logged
  // figure.
  const tookMs = Math.round(performance.now() - startedAt)
  writeLog('info', 'perf:list-runs', `lite ${items.length} 条，耗时 ${tookMs}ms`)
  return attachIncompleteCloseFlags(items)
}

/** Looking at a receipt hashes the sealed month: once a month, and not where the close finished. */
function attachIncompleteCloseFlags(runs: MonthlyPayrollRunListItem[]) {
  for (const ofMonth of Map.groupBy(runs, payrollPeriodKey).values()) {
    const open = ofMonth.filter((run) => !run.archivedAt)
    const { year, month } = ofMonth[0]
    // One archived run is enough to rule the month out, and the receipt is then not looked at.
    // With three runs of which one is archived, two of three are open: both get false, and the
    // archived one keeps no flag.
    const isIncomplete =
      open.length === ofMonth.length &&
      hasAutomaticMonthCloseReceipt(getDatabaseSync(), { year, month })
    for (const run of open) run.canCancelIncompleteMonthClose = isIncomplete
  }
  return runs
}
