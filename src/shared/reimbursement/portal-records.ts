/** What the portal page gets of the batches: records to push, and figures to check its books by. */

import { toTrimmedText, withoutBlanks } from '../text.ts'
import { FIXED_ASSET_SUBJECT } from './batch-report.ts'
import type { BatchWorkbook, LedgerLine, PortalImportRow } from './batches.ts'

/**
 * Compared with the start of the class, so longer codes beneath it and a name after the code match
 * as well.
 */
const FIXED_ASSET_CLASS = '31002'
/**
 * Applied after sorting, so the oldest purchases are the ones left out.
 */
const MAX_ASSET_CANDIDATES = 500

export type PortalPayRecord = ReturnType<typeof toPortalPayRecord>

/**
 * The two states are literal types: a package can only be typed as ready for the push and not yet
 * pushed.
 */
export interface DirectPayPushPackage extends BatchWorkbook {
  batchNo: string
  importFileHash: string
  importStatus: 'ready'
  pushStatus: 'pending'
  records: PortalPayRecord[]
  recordCount: number
  message: string
}

export interface AccountingCheckData {
  generatedAt: string
  assetCandidates: ReturnType<typeof toAssetCandidate>[]
}

/**
 * One record per row in the same order; a report without import rows gives an empty list.
 */
export function toPortalPayRecords(report: { importRows?: PortalImportRow[] }): PortalPayRecord[] {
  return (report.importRows ?? []).map(toPortalPayRecord)
}

/** This year's purchases that must also stand in the books as fixed assets, the latest first. */
export function buildAccountingCheckData(lines: LedgerLine[], time: Date): AccountingCheckData {
  // The year is that of the local clock, whereas generatedAt is in UTC. At 07:00 on 1 January 2025
  // in China the year is 2025, but generatedAt still begins with 2024-12-31.
  const year = String(time.getFullYear())
  // The filter makes a new array, so sorting leaves the caller's lines as they were. Dates are
  // compared as text: for a = 2025-03-01 and b = 2025-05-01 the result is 1 - 0 = 1, which puts b
  // first. Equal dates give 0 and keep their given order.
  const assetCandidates = lines
    .filter((line) => line.date.startsWith(year) && isFixedAsset(line))
    .sort((a, b) => Number(a.date < b.date) - Number(a.date > b.date))
    .slice(0, MAX_ASSET_CANDIDATES)
    .map(toAssetCandidate)
  return { generatedAt: time.toISOString(), assetCandidates }
}

/** "2" when the cell confirms that the payment is no government procurement. */
export function procurementCodeOf(cell: unknown): string {
  // One matching character anywhere is enough: "Yes" gives "2" through its y, in either case, and
  // 否 gives "1".
  return /[是✓y2]|true/i.test(toTrimmedText(cell)) ? '2' : '1'
}

function toPortalPayRecord(row: PortalImportRow) {
  // The amount is sent as text with two decimals, 1234.5 as "1234.50". Text that Number cannot
  // read would print as "NaN" and is sent as "0.00" instead.
  const amount = Number(row['*金额'])
  return {
    agency_code: toTrimmedText(row['*单位代码']),
    agency_code_name: toTrimmedText(row['*单位名称']),
    dep_bgt_eco_code: toTrimmedText(row['*部门经济科目代码']),
    dep_bgt_eco_code_name: toTrimmedText(row['*部门经济科目名称']),
    use_des: toTrimmedText(row.摘要),
    pay_sum_amt: (Number.isFinite(amount) ? amount : 0).toFixed(2),
    payee_acct_name: toTrimmedText(row['*收款账户名称']),
    payee_acct_bank_name: toTrimmedText(row['*收款账户开户行']),
    payee_acct_no: toTrimmedText(row['*收款账户账号']),
    operate_user: toTrimmedText(row.经办人),
    audit_user: toTrimmedText(row.审核人),
    hold1: toTrimmedText(row.支付业务类型),
    is_gov_pur_pay: procurementCodeOf(row.确认不是政府采购项目支付),
  }
}

/**
 * Either sign is enough: the subject's name or the start of the economic class.
 */
function isFixedAsset({ reimbursementSubject, deptEcoClass }: LedgerLine): boolean {
  return (
    toTrimmedText(reimbursementSubject).includes(FIXED_ASSET_SUBJECT) ||
    withoutBlanks(deptEcoClass).startsWith(FIXED_ASSET_CLASS)
  )
}

function toAssetCandidate(line: LedgerLine) {
  return {
    id: line.id,
    batchNo: line.batchNo.trim(),
    reimbursementDate: line.date.trim(),
    invoiceNo: toTrimmedText(line.invoiceNo),
    payeeName: toTrimmedText(line.payeeName),
    payeeAccount: toTrimmedText(line.payeeAccount),
    amount: line.amount,
    summary: toTrimmedText(line.summary),
    reimbursementSubject: toTrimmedText(line.reimbursementSubject),
    deptEcoClass: toTrimmedText(line.deptEcoClass),
  }
}
