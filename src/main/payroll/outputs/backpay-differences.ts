import type { ReportSheet } from '../../../shared/payroll/outputs/report.ts'
import { listBackpayDifferences } from '../../../shared/payroll/runs/backpay-differences.ts'
import type { UploadedBackpayRow } from '../../../shared/payroll/runs/uploads.ts'
import { isSinceStartOf, type Period } from '../../../shared/periods.ts'
import { getDatabaseSync } from '../../app/database/index.ts'
import { readRestoredAtForPushGuard } from '../../app/restore-marker/index.ts'
import { hasPushedRunsWithoutFileResults, listMonthUploads } from '../runs/index.ts'
import { requireRun } from './regenerate.ts'

/** Whose back pay in the portal is not the run's, and no push will change that. */
export function listRunBackpayDifferences(runId: number): string[] {
  const run = requireRun(runId)
  const { backpay } = listMonthUploads(getDatabaseSync(), run)
  return findBackpayDifferences(run, run.reportSnapshot?.sheets ?? [], backpay)
}

export function findBackpayDifferences(
  period: Period,
  sheets: readonly ReportSheet[],
  uploads: readonly UploadedBackpayRow[],
  isClosed = false,
): string[] {
  return listBackpayDifferences(sheets, uploads, {
    knowsAllUploads: knowsAllUploads(period),
    isClosed,
  })
}

function knowsAllUploads(period: Period) {
  if (hasPushedRunsWithoutFileResults(period.year, period.month)) return false
  try {
    const restoredAt = readRestoredAtForPushGuard()
    return !restoredAt || !isSinceStartOf(period, restoredAt)
  } catch {
    // Only a push has to stop at a restore that is in doubt.
    return false
  }
}
