/** Many paper invoices of one payee, typed in one to a row. */

import { readTypedAmount, sameCents } from '../money.ts'
import { INVOICE_OPEN } from '../reimbursement/ledger.ts'
import type { TableRow } from '../reimbursement/tables.ts'
import { coerceInvoiceDate, validateInvoiceDate } from './invoice-date.ts'

export interface BatchEntryPayee {
  payee_name: string
  payee_bank: string
  payee_account: string
}

/**
 * `hasUnsavedInput` takes its columns from these keys, so a column added here counts as input
 * there and has to hold text.
 */
export const EMPTY_BATCH_ENTRY_ROW = {
  amountText: '',
  reimbursement_subject: '',
  dept_eco_class: '',
  summary: '',
  invoice_no: '',
  invoice_date: '',
  notes: '',
}
/**
 * With a `savedId` a row is neither unsaved nor checked again, but later rows are still compared
 * with it.
 */
export type BatchEntryRow = typeof EMPTY_BATCH_ENTRY_ROW & { savedId?: number }

/** In whole cents, as the row shows it; nothing for a text that is no number. */
export function amountOfEntryRow({ amountText }: BatchEntryRow): number | undefined {
  return readTypedAmount(amountText) ?? undefined
}

export function hasUnsavedInput(row: BatchEntryRow): boolean {
  const columns = Object.keys(EMPTY_BATCH_ENTRY_ROW) as (keyof typeof EMPTY_BATCH_ENTRY_ROW)[]
  return !row.savedId && columns.some((column) => row[column].trim())
}

/** One text for each row; empty for a good one. */
export function validateBatchEntryRows(rows: readonly BatchEntryRow[], today: Date): string[] {
  // Each row sees only those above it, so of two equal rows the later one gets the message. Saved
  // rows stay in the slice, which keeps the row numbers in the messages right.
  return rows.map((row, index) => (row.savedId ? '' : errorOf(row, rows.slice(0, index), today)))
}

/**
 * Expects a row that passed `validateBatchEntryRows`: an amount that cannot be read would leave
 * `pay_amount` undefined, and such a date would be written as an empty text.
 */
export function buildBatchEntryInvoiceRecord(
  payee: BatchEntryPayee,
  row: BatchEntryRow,
  today: Date,
): TableRow {
  return {
    payee_name: payee.payee_name.trim(),
    seller_name: payee.payee_name.trim(),
    payee_bank: payee.payee_bank.trim(),
    payee_account: payee.payee_account.trim(),
    reimbursement_subject: row.reimbursement_subject,
    dept_eco_class: row.dept_eco_class,
    payee_type: 'vendor',
    status: INVOICE_OPEN,
    invoice_type: '普通发票',
    verify_status: 'manual',
    invoice_code: '',
    pay_amount: amountOfEntryRow(row),
    summary: row.summary.trim(),
    invoice_no: row.invoice_no.trim(),
    notes: row.notes.trim(),
    invoice_date: coerceInvoiceDate(row.invoice_date, today) ?? '',
  }
}

/**
 * The first failed check gives the message. The comparisons with earlier rows come last because
 * they need an amount above zero and a valid date.
 */
function errorOf(row: BatchEntryRow, earlier: readonly BatchEntryRow[], today: Date): string {
  const amount = amountOfEntryRow(row)
  if (amount === undefined) return '请填写金额'
  if (amount <= 0) return '金额必须大于零（冲销请在账务系统处理）'
  if (!row.reimbursement_subject) return '请选择记账科目'
  if (!row.summary.trim()) return '请填写摘要'
  const date = validateInvoiceDate(row.invoice_date, today)
  if (!date.ok) return date.message

  const number = row.invoice_no.trim()
  // Not found is -1 and becomes 0, which counts as no; otherwise this is the row's number counted
  // from 1. If rows 1 and 3 bear the number of row 4, the message names row 3.
  const sameNumber = earlier.findLastIndex((other) => other.invoice_no.trim() === number) + 1
  if (number && sameNumber) return `发票号码与第 ${sameNumber} 行重复`
  // Applies whatever the invoice numbers are. An earlier row without a readable amount counts as
  // 0, which cannot equal the positive amount here.
  const isTwin = (other: BatchEntryRow) =>
    coerceInvoiceDate(other.invoice_date, today) === date.value &&
    sameCents(amountOfEntryRow(other) ?? 0, amount)
  const twin = earlier.findLastIndex(isTwin) + 1
  return twin ? `与第 ${twin} 行的开票日期和金额都相同，疑似同一张票录了两遍` : ''
}
