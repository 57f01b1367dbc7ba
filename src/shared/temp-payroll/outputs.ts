/** What is made of a saved version of the ledger. Months are YYYY-MM. */

import { parseJsonRecord } from '../json.ts'
import type { SchoolHireVoucherSheets } from '../payroll/outputs/school-hire-sheets.ts'
import { certaintyOf } from '../payroll/runs/push.ts'
import type { PrintableSheet } from '../print/jobs.ts'
import type { Paper } from '../print/kinds.ts'
import type { ReportPrintProfile } from '../print/profiles.ts'
import { textOf } from '../reimbursement/tables.ts'
import type { StoredValues } from '../sync/changes.ts'

const TEMPORARY_DOCUMENTS = ['ledger', 'salary-package', 'salary-sheet', 'salary-voucher'] as const

export type TemporaryDocument = (typeof TEMPORARY_DOCUMENTS)[number]
export type TemporaryOutputFormat = 'excel' | 'pdf' | 'print'
export type SchoolHirePushStatus = 'pending' | 'queued' | 'success' | 'failed'

export interface TemporaryPayrollOutputRequest {
  /** The salary month. */
  period: string
  version: number
  includeEmployer?: boolean
  /** False to make an earlier version's output again. */
  requireCurrent?: boolean
  printerName?: string
  paper?: Paper
  layout?: Partial<ReportPrintProfile>
  document?: TemporaryDocument
  /** The month in which the salary is reimbursed; as a rule the next. */
  reportPeriod?: string
}

export interface TemporaryOutputResult {
  period: string
  version: number
  includeEmployer: boolean
  /** 0 when nothing is recorded. */
  outputId: number
  historical: boolean
  warnings: string[]
}

export interface TemporaryReportPreview extends TemporaryOutputResult {
  html: string
  /** Of the salary sheet alone, for the monthly page's own printing. */
  printSheet?: PrintableSheet
}

/** The figures and the push status are those of an accounting package only. */
export interface TemporaryPayrollOutputListItem {
  id: number
  monthClosed: boolean
  period: string
  reportPeriod: string
  version: number
  document: TemporaryDocument
  format: TemporaryOutputFormat
  /** In UTC. */
  generatedAt: string
  outdated: boolean
  fileName: string
  /** Both empty when the file is not on this PC. */
  filePath: string
  salaryFilePath: string
  hasAccountingVoucher: boolean
  pushStatus?: SchoolHirePushStatus
  /** A backup was restored in or after its salary month: it may have been pushed all the same. */
  isPushUntraced?: true
  /** A sync conflict tells that the other PC has pushed the salary month, or may have. */
  isPushedElsewhere?: true
  peopleCount?: number
  grossPay?: number
  personalDeduction?: number
  netPay?: number
}

export interface SchoolHireOutputBundle extends SchoolHireVoucherSheets {
  outputId: number
  period: string
  reportPeriod: string
  version: number
}

export interface CombinedVoucherRequest {
  document: '凭证' | '报销凭证'
  regularRunId?: number
  schoolHireOutputId?: number
}

export interface SchoolHireAccountingPackage {
  outputId: number
  salaryFilePath: string
  voucherFilePath: string
}

export interface SchoolHireVoucherPushUpdate {
  outputId: number
  status: Exclude<SchoolHirePushStatus, 'pending'>
  attemptId?: string
  /** To push again what has arrived once. */
  confirmRepeat?: boolean
}

export interface SchoolHireVoucherPushTicket {
  attemptId: string
  filePath: string
  unitName: string
  unitImportCode: string
  /** Both only when the voucher is queued. */
  fileBase64?: string
  fileSize?: number
}

export interface SchoolHireCloseResult {
  period: string
  reportPeriod: string
  nextPeriod: string
  nextReportPeriod: string
  version: number
  alreadyClosed: boolean
}

interface StoredVoucher {
  voucher_json?: string | number | null
}

/** What one version of an output must take over from the other, so that no push is forgotten. */
export function joinVoucherPushes(kept: StoredVoucher, other: StoredVoucher): StoredValues {
  const [own, theirs] = [kept, other].map((output) => parseJsonRecord(textOf(output.voucher_json)))
  if (certaintyOf(theirs?.pushStatus) <= certaintyOf(own?.pushStatus)) return {}
  const { pushStatus, attemptId, updatedAt } = theirs ?? {}
  return { voucher_json: JSON.stringify({ ...own, pushStatus, attemptId, updatedAt }) }
}

export function isTemporaryDocument(value: unknown): value is TemporaryDocument {
  return TEMPORARY_DOCUMENTS.some((document) => document === value)
}
