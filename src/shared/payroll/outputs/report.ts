import { columnLetter } from '../../columns.ts'
import type { DataSourceMode } from '../month/input.ts'

/** The empty text is an empty cell. */
export type ReportCell = string | number
export type ReportRow = ReportCell[]

export interface ReportSheet {
  /** Unique within a run. */
  name: string
  /** The headers, or only the column letters where the first rows carry the titles. */
  columns: string[]
  rows: ReportRow[]
  /** True when absent. */
  showColumnHeader?: boolean
  /** Ranges such as "A1:D1". */
  merges?: string[]
  /** Screen and paper share their width in these proportions. */
  columnWidths?: number[]
  /** In points; null or no entry is the default height. */
  rowHeights?: (number | null)[]
}

/** A data sheet starts with its header row; a lookup sheet is one column of values. */
export interface ImportWorkbookSheet {
  name: string
  aoa: ReportRow[]
}

/** What one generation leaves, stored with its run as JSON. */
export interface PayrollReportSnapshot {
  /** False only in the answer of a failed review, which is never stored. */
  ok: boolean
  message: string
  insuranceImportPath?: string
  salaryImportPath?: string
  payrollBackpayPath?: string
  voucherImportPath?: string
  /** The salary workbook as it was before the tax was written into it. */
  sourceSalaryOriginalPath?: string
  taxField?: string
  processScope?: 'salary-social' | 'salary'
  dataSourceMode?: DataSourceMode
  voucherPageCounts?: VoucherPageCounts
  reconciliation?: PayrollReconciliation
  /** What the final deductions wrote into 支出一 of the back-pay sheet, by identity number. */
  insuranceOutputAmounts?: Record<string, number>
  sheets: ReportSheet[]
  salaryImportSheets?: ImportWorkbookSheet[]
  retiredSalaryImportPath?: string
  retiredSalaryImportSheets?: ImportWorkbookSheet[]
  retiredBackpayPath?: string
  /** Absent in runs of earlier versions. */
  netPays?: NetPay[]
  warnings?: string[]
  /** Every rewrite of a snapshot keeps them. */
  insuranceFinalResults?: InsuranceFinalResult[]
}

/** What one person is paid, from all salary tables together. */
export interface NetPay {
  /** As `normalizeIdCardKey` gives it. */
  idCard: string
  name: string
  amount: number
}

export interface VoucherPageCounts {
  insuranceAttachmentPages: number
  salaryWorkbookPages: number
  survivorWorkbookPages: number
  retiredHousingPages: number
  /** The three before it together. */
  salaryAttachmentPages: number
}

/** Insurance of earlier months, recovered from one person's salary in the execution month. */
export interface InsuranceFinalResult {
  key: string
  unitKey: string
  idCard: string
  name: string
  amount: number
  status: 'scheduled' | 'executed' | 'cancelled'
  /** "YYYY-MM" */
  executionMonth: string
  /** By month and salary field: what is to be deducted, and what that month had deducted. */
  details: { month?: string; field?: string; amount: number; historyDeducted: number }[]
  /** What the staff gave for the last change of status. */
  evidence?: string
  executedAt?: string
  cancelledAt?: string
}

/** The automatic review of a run. */
export interface PayrollReconciliation {
  status: ReviewStatus
  generatedAt: string
  summary: string
  checks: ReviewCheck[]
  issues: ReviewIssue[]
}

export type ReviewStatus = 'passed' | 'warning' | 'failed'

export type ReviewCheckKey =
  | 'active-person-backpay'
  | 'active-actual-pay-total'
  | 'salary-voucher-actual-pay'
  | 'backpay-tax-total'
  | 'insurance-voucher-total'
  | 'voucher-print-consistency'
  | 'payroll-summary-footer'

export interface ReviewCheck {
  key: ReviewCheckKey
  name: string
  checkedCount: number
  summary: string
  issueCount: number
  status: ReviewStatus | 'not_run'
}

export interface ReviewIssue {
  severity: 'error' | 'warning'
  checkKey: ReviewCheckKey
  checkName: string
  category: string
  message: string
  name?: string
  idCard?: string
  fieldName?: string
  sourceValue?: number
  databaseValue?: number
  reportValue?: number
  difference?: number
  suggestion?: string
}

export function isReviewPassing(status: ReviewStatus | undefined): boolean {
  return status === 'passed' || status === 'warning'
}

export function findReportSheet(
  snapshot: { sheets?: ReportSheet[] },
  name: string,
): ReportSheet | undefined {
  return snapshot.sheets?.find((sheet) => sheet.name === name)
}

/** A sheet with a header row, from each header with its width. */
export function tableSheet(
  name: string,
  widths: Record<string, number>,
  rows: ReportRow[],
): ReportSheet {
  return { name, columns: Object.keys(widths), rows, columnWidths: Object.values(widths) }
}

/** "A" to "Z", then "AA", "AB" and so on. */
export function columnLetters(count: number): string[] {
  return Array.from({ length: count }, (_, index) => columnLetter(index))
}
