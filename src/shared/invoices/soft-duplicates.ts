/** Invoices of the same payee, day and amount: perhaps one bill paid twice. */

import { INVOICE_REIMBURSED } from '../reimbursement/ledger.ts'
import type { StoredRow, TableRow } from '../reimbursement/tables.ts'
import { toTrimmedText } from '../text.ts'
import { payAmountOf } from './rows.ts'

export interface DuplicateHint {
  text: string
  isReimbursed: boolean
}

const NAMED_MATCHES = 3

const RISK_LEVELS = {
  high: { kind: 'danger', inList: '高风险', inReview: '高风险' },
  middle: { kind: 'warning', inList: '中风险', inReview: '中风险' },
  low: { kind: 'info', inList: '提示', inReview: '低风险' },
} as const

export function riskLevelOf(invoice: TableRow) {
  const amount = payAmountOf(invoice)
  return RISK_LEVELS[amount >= 1000 ? 'high' : amount >= 100 ? 'middle' : 'low']
}

export function isReimbursed(match: TableRow): boolean {
  return match.status === INVOICE_REIMBURSED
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
  const auditLine = `${day} 人工核对：与 ${ids} 不是重复，已消除疑似重复标记`
  return [toTrimmedText(invoice.notes), auditLine].filter(Boolean).join('\n')
}

function idsOf(matches: readonly StoredRow[]): string {
  return matches.map(({ id }) => `#${id}`).join('、')
}
