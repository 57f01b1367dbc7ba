/** What the uploads of a run's salary-side files brought to the portal, or may have brought. */

import { normalizeIdCardKey } from '../../identity.ts'
import { parseNumberLoose } from '../../money.ts'
import { toTrimmedText } from '../../text.ts'
import {
  BACKPAY_SHEET_NAME,
  buildBackpayRowKey,
  RETIRED_BACKPAY_SHEET_NAME,
} from '../outputs/backpay.ts'
import {
  findReportSheet,
  type ImportWorkbookSheet,
  type PayrollReportSnapshot,
  type ReportRow,
} from '../outputs/report.ts'
import { SALARY_IMPORT_FIELD_COLUMNS } from '../outputs/salary-import.ts'
import { type BackpayFileKind, type BackpayRowKey, isBackpayFileKind } from './push.ts'
import { isBatchCode } from './push-files.ts'
import type { MonthlyPayrollRun } from './runs.ts'

type SalaryFileKind = 'salary' | 'retired-salary'

/** One person's row of a salary import. It replaces what the portal has in these fields. */
export interface SalaryImportRow {
  idCard: string
  name: string
  batchCode: string
  /** By salary field; the other fields are not in the file. */
  amounts: Record<string, number>
}

export interface UploadedSalaryRow extends SalaryImportRow {
  kind: SalaryFileKind
  /** False when the upload failed, was cut off or had no clear answer: it may have arrived. */
  isCertain: boolean
  /** ISO time; empty when nobody noted it. */
  at: string
}

/** One person's back pay of the month. It was added to what the portal had. */
export interface UploadedBackpayRow {
  rowKey: BackpayRowKey
  isCertain: boolean
  /** As uploaded; absent when neither a run nor the snapshot of a deleted one tells any more. */
  row?: ReportRow
  /**
   * Set where nothing was uploaded: what the clerk was asked to enter in the portal by hand. `row` is then
   * empty after a generation that has asked for it beside an uploaded one, and absent after a push.
   */
  byHand?: ReportRow
}

export interface MonthUploads {
  /** In the order in which they were uploaded. */
  salary: UploadedSalaryRow[]
  /** Each row once, with those that the clerk was asked to enter by hand. */
  backpay: UploadedBackpayRow[]
}

export type PushedRun = Pick<
  MonthlyPayrollRun,
  'pushFileResults' | 'salaryPushStatus' | 'salaryPushedAt' | 'reportSnapshot'
>

/** `headers` are those of the salary import, in column order. */
export function uploadedSalaryRowsOf(
  run: PushedRun,
  headers: readonly string[],
): UploadedSalaryRow[] {
  const { salaryImportSheets = [], retiredSalaryImportSheets = [] } = run.reportSnapshot ?? {}
  const files = { salary: salaryImportSheets, 'retired-salary': retiredSalaryImportSheets }
  return (Object.keys(files) as SalaryFileKind[]).flatMap((kind) =>
    uploadsOfKind(run, kind).flatMap(({ salaryType, ...upload }) =>
      salaryImportRowsOf(
        files[kind].filter(({ name }) => !salaryType || salaryType === name),
        headers,
      ).map((row) => ({ kind, ...row, ...upload })),
    ),
  )
}

export function salaryImportRowsOf(
  sheets: readonly ImportWorkbookSheet[],
  headers: readonly string[],
): SalaryImportRow[] {
  return sheets
    .filter(({ name }) => isBatchCode(name))
    .flatMap((sheet) => personRowsOf(sheet, headers))
}

/** Whether a push left out the row's file and sent the clerk to enter it by hand. */
export function wasLeftToClerk({ row, byHand }: UploadedBackpayRow): boolean {
  return !row && !!byHand
}

/** Each upload has its result from before it begins, so one that was cut off counts too. */
export function uploadedBackpayRowsOf(run: PushedRun): UploadedBackpayRow[] {
  return run.pushFileResults.flatMap(({ kind, outcome, rowKeys = [] }) => {
    if (!isBackpayFileKind(kind) || outcome === 'failed') return []
    const rows = backpayRowsByKey(run.reportSnapshot, kind)
    return rowKeys.map((rowKey) => ({
      rowKey,
      isCertain: outcome === 'success',
      row: rows.get(rowKey),
    }))
  })
}

/** Each attempt; without a sheet's name it may have been any of them. */
function uploadsOfKind(run: PushedRun, kind: SalaryFileKind) {
  const { pushFileResults: results, salaryPushStatus: status } = run
  const uploads: { salaryType?: string; isCertain: boolean; at: string }[] = results
    .filter((result) => result.kind === kind)
    .map(({ salaryType, outcome, at }) => ({ salaryType, isCertain: outcome === 'success', at }))
  // Cut off, or pushed before results were kept file by file.
  if (status === 'queued' || (status !== 'not-pushed' && !results.length))
    uploads.push({
      isCertain: status === 'success' || status === 'needs-repush',
      at: run.salaryPushedAt ?? '',
    })
  return uploads
}

function personRowsOf(
  { aoa: [header = [], ...rows] }: ImportWorkbookSheet,
  headers: readonly string[],
): SalaryImportRow[] {
  const columns = Object.entries(SALARY_IMPORT_FIELD_COLUMNS)
    .map(([field, [column]]) => {
      const position = header.indexOf(headers[column])
      return { field, position: position < 0 ? header.indexOf(field) : position }
    })
    .filter(({ position }) => position >= 0)
  return rows.map((row) => ({
    // The layouts for active and retired staff begin alike.
    name: toTrimmedText(row[6]),
    idCard: normalizeIdCardKey(row[7]),
    batchCode: toTrimmedText(row[8]),
    // The file for the retired has further columns, which it leaves empty.
    amounts: Object.fromEntries(
      columns
        .filter(({ position }) => row[position] !== '')
        .map(({ field, position }) => [field, parseNumberLoose(row[position])]),
    ),
  }))
}

function backpayRowsByKey(snapshot: PayrollReportSnapshot | null, kind: BackpayFileKind) {
  const name = kind === 'backpay' ? BACKPAY_SHEET_NAME : RETIRED_BACKPAY_SHEET_NAME
  const rows = (snapshot && findReportSheet(snapshot, name)?.rows) ?? []
  return new Map(rows.map((row) => [buildBackpayRowKey(row), row]))
}
