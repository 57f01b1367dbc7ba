/** Invoices of the same payee or seller, day and amount: perhaps one bill paid twice. */

import { isSameName, normalizeNameKey } from '../identity.ts'
import { readNumber } from '../numbers.ts'
import { INVOICE_REIMBURSED } from '../reimbursement/ledger.ts'
import { type StoredRow, type TableRow, textOf } from '../reimbursement/tables.ts'
import { toTrimmedText } from '../text.ts'
import type { SoftDuplicateQuery } from './intake.ts'
import { payAmountOf } from './rows.ts'

export interface DuplicateHint {
  text: string
  isReimbursed: boolean
}

const NAMED_MATCHES = 3
const CLEARED = '不是重复，已消除疑似重复标记'

const RISK_LEVELS = {
  high: { kind: 'danger', inList: '高风险', inReview: '高风险' },
  middle: { kind: 'warning', inList: '中风险', inReview: '中风险' },
  low: { kind: 'info', inList: '提示', inReview: '低风险' },
} as const

export function softDuplicateQueryOf(invoice: TableRow, excludeId?: number): SoftDuplicateQuery {
  return {
    payeeName: textOf(invoice.payee_name),
    sellerName: textOf(invoice.seller_name),
    invoiceNo: textOf(invoice.invoice_no),
    invoiceDate: textOf(invoice.invoice_date),
    payAmount: readNumber(invoice.pay_amount),
    priceWithoutTax: readNumber(invoice.amount),
    excludeId,
  }
}

/**
 * For two invoices of one day and amount. A colleague's advance is often typed without its number,
 * and its file then names only the seller. Colleagues may each have a bill of one hotel: two numbers
 * tell them apart, and so do the payees where neither has one.
 */
export function isSamePayeeOrSeller(a: SoftDuplicateQuery, b: SoftDuplicateQuery): boolean {
  if (isSameParty(a.payeeName, b.payeeName)) return true
  const [seller, otherSeller] = [a, b].map((it) => it.sellerName || it.payeeName)
  if (!isSameParty(seller, otherSeller)) return false
  const numbered = [a, b].filter(({ invoiceNo }) => toTrimmedText(invoiceNo)).length
  const isSellerPaid = [a, b].some(({ payeeName }) => isSameParty(payeeName, seller))
  return numbered === 1 || (numbered === 0 && isSellerPaid)
}

/** Also when only one has the wide brackets of 云帆文具（长沙）; nobody is the same as nobody. */
function isSameParty(a: unknown, b: unknown): boolean {
  return normalizeNameKey(a) !== '' && isSameName(a, b)
}

export function riskLevelOf(invoice: TableRow) {
  const amount = payAmountOf(invoice)
  return RISK_LEVELS[amount >= 1000 ? 'high' : amount >= 100 ? 'middle' : 'low']
}

export function isReimbursed(match: TableRow): boolean {
  return match.status === INVOICE_REIMBURSED
}

/** Two different numbers are two bills, however alike they are. */
export function mayBeSameInvoice(a: TableRow, b: TableRow): boolean {
  const [numberA, numberB] = [a, b].map(({ invoice_no }) => toTrimmedText(invoice_no))
  return !numberA || !numberB || numberA === numberB
}

export function duplicateHintOf(matches: readonly StoredRow[]): DuplicateHint | undefined {
  if (!matches.length) return undefined
  const more = matches.length > NAMED_MATCHES ? ` 等 ${matches.length} 张` : ''
  const ids = idsOf(matches.slice(0, NAMED_MATCHES)) + more
  return matches.some(isReimbursed)
    ? { text: `疑似与已报销的 ${ids} 重复，请核对原件`, isReimbursed: true }
    : { text: `疑似与 ${ids} 重复`, isReimbursed: false }
}

/** The invoice's notes with the line that records who was compared, and when. */
export function notesAfterClearing(invoice: TableRow, matches: readonly StoredRow[], day: string) {
  const ids = idsOf(matches) || `#${invoice.dup_warning_id ?? '?'}`
  const auditLine = `${day} 人工核对：与 ${ids} ${CLEARED}`
  return [toTrimmedText(invoice.notes), auditLine].filter(Boolean).join('\n')
}

/** The notes reach the other PC, the mark does not. */
export function wasCleared(invoice: TableRow): boolean {
  return textOf(invoice.notes).includes(CLEARED)
}

function idsOf(matches: readonly StoredRow[]): string {
  return matches.map(({ id }) => `#${id}`).join('、')
}
