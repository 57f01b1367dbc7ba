/*
 * Gathers what a clerk still has to know about a month's back pay, as texts ready to show. A
 * stored run enters by its id and also gets a remark on rows that nobody has confirmed, while a
 * month still being built passes its sheets and uploads straight to listBackpayRemarks. Sheet rows
 * and upload records meet only through the key of buildBackpayRowKey, so both sides must form it
 * alike.
 */
import { buildBackpayRowKey } from '../../../shared/payroll/outputs/backpay.ts'
import type { ReportSheet } from '../../../shared/payroll/outputs/report.ts'
import {
  backpayRowsOf,
  describeBackpayDifferences,
  listBackpayDifferences,
} from '../../../shared/payroll/runs/backpay-differences.ts'
import { explainUnconfirmedBackpay } from '../../../shared/payroll/runs/push-files.ts'
import { type UploadedBackpayRow, wasLeftToClerk } from '../../../shared/payroll/runs/uploads.ts'
import type { Period } from '../../../shared/periods.ts'
import { toTrimmedText } from '../../../shared/text.ts'
import { getDatabaseSync } from '../../app/database/index.ts'
import { arePushesKnown } from '../../app/restore-marker/index.ts'
import {
  hasPushedRunsWithoutFileResults,
  listMonthUploads,
  listReviewedPushFileResults,
} from '../runs/index.ts'
import { requireRun } from './regenerate.ts'
import { explainRepeatedBackpay, listUnclosedBackpay } from './unclosed-backpay.ts'

/** What no push will settle of the run's back pay. */
export function listRunBackpayRemarks(runId: number): string[] {
  const run = requireRun(runId)
  const { backpay } = listMonthUploads(getDatabaseSync(), run)
  const sheets = run.reportSnapshot?.sheets ?? []
  // Those beside an uploaded row are among the differences.
  const leftToClerk = backpay.filter(wasLeftToClerk).map(({ rowKey }) => rowKey)
  // A result that lists no rowKeys counts as an empty list and so adds nobody here.
  const unanswered = listReviewedPushFileResults(run)
    .filter(({ outcome }) => outcome === 'unknown')
    .flatMap(({ rowKeys = [] }) => rowKeys)
  const unconfirmed = new Set([...leftToClerk, ...unanswered])
  // Names are read from the run's own sheets, so a key that matches none of their rows drops out
  // without a remark.
  const names = backpayRowsOf(sheets)
    .filter((row) => unconfirmed.has(buildBackpayRowKey(row)))
    .map((row) => toTrimmedText(row[2]))
  const remark = explainUnconfirmedBackpay(names)
  return [...(remark ? [remark] : []), ...listBackpayRemarks(run, sheets, backpay)]
}

/** The gravest first: a file that is held back also carries everybody's tax. */
export function listBackpayRemarks(
  period: Period,
  sheets: readonly ReportSheet[],
  uploads: readonly UploadedBackpayRow[],
): string[] {
  // Only rows whose key has not been uploaded can still be paid a second time by a push, so just
  // these are held against the unclosed back pay.
  const uploaded = new Set(uploads.map(({ rowKey }) => rowKey))
  const waiting = backpayRowsOf(sheets).filter((row) => !uploaded.has(buildBackpayRowKey(row)))
  // Either text may be empty, and flatMap then drops it, so no blank remark gets through.
  return [
    explainRepeatedBackpay(waiting, listUnclosedBackpay(getDatabaseSync(), period)),
    describeBackpayDifferences(findBackpayDifferences(period, sheets, uploads)),
  ].flatMap((remark) => remark || [])
}

export function findBackpayDifferences(
  period: Period,
  sheets: readonly ReportSheet[],
  uploads: readonly UploadedBackpayRow[],
  isClosed = false,
): string[] {
  // One doubt is enough: unknown pushes or a pushed run without file results both make the list of
  // uploads count as incomplete.
  return listBackpayDifferences(sheets, uploads, {
    knowsAllUploads:
      arePushesKnown(period) && !hasPushedRunsWithoutFileResults(period.year, period.month),
    isClosed,
  })
}
