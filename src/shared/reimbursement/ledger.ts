/** The installments of one invoice. They lie in its row as JSON, and all of them count in cents. */

import type { StoredValues } from '../sync/changes.ts'
import type { BatchDetailRow, BatchLineTexts } from './batches.ts'
import { type TableRow, textOf } from './tables.ts'

export const INVOICE_OPEN = '待报销'
export const INVOICE_REIMBURSED = '已报销'
/** No form changes these; it sends them back, and an invoice reimbursed meanwhile is refused. */
export const SET_BY_BATCHES = ['status', 'batch_no', 'reimbursement_date']

export interface ReimbursementLedgerEntry {
  /** Empty for an invoice that was stored as already reimbursed without one. */
  batchNo: string
  date: string
  cents: number
  snapshot: BatchLineTexts
  /** An entry is never removed; a revert only marks it. */
  cancelled?: boolean
  /** Cancelled by no revert: two PCs had reimbursed the invoice, and the other batch was kept. */
  outvoted?: boolean
}

/** Where an invoice or journey has stood, and who was to be paid there. */
export interface BatchPlace {
  batchNo: string
  invoiceNo: string
  payeeName: string
}

export interface ReimbursedAmounts {
  reimbursed_amount: number
  remaining_amount: number
}

/** Never rounds: a third decimal is refused. The sign is the caller's to check. */
export function amountToCents(amount: unknown): number {
  const hundredfold = (amount ?? '') === '' ? Number.NaN : Number(amount) * 100
  const cents = Math.round(hundredfold)
  if (!Number.isSafeInteger(cents) || Math.abs(hundredfold - cents) > 0.00001)
    throw new Error('金额必须是最多两位小数的有效数字')
  return cents
}

export function parseReimbursementEntries(invoice: TableRow): ReimbursementLedgerEntry[] {
  const entries: ReimbursementLedgerEntry[] = JSON.parse(
    String(invoice.reimbursement_entries || '[]'),
  )
  if (!Array.isArray(entries)) throw new Error('分批报账明细损坏，请恢复数据后重试')
  if (!entries.every(isSoundEntry)) throw new Error('分批报账明细无效，请恢复数据后重试')
  return entries
}

export function placeOf({ batchNo, snapshot }: ReimbursementLedgerEntry): BatchPlace {
  return { batchNo, invoiceNo: snapshot.invoiceNo, payeeName: snapshot.payeeName }
}

export function isInvoiceOpen(invoice: TableRow): boolean {
  return !invoice.status || invoice.status === INVOICE_OPEN
}

export function hasActiveInstallment(invoice: TableRow): boolean {
  return lastInstallmentOf(invoice) !== undefined
}

/** Of those that are not reverted. */
export function lastInstallmentOf(invoice: TableRow): ReimbursementLedgerEntry | undefined {
  return parseReimbursementEntries(invoice).findLast(({ cancelled }) => !cancelled)
}

/** Where this version of an invoice is reimbursed without the other one's knowledge. */
export function placesUnknownTo(other: TableRow, invoice: TableRow): BatchPlace[] {
  const known = parseReimbursementEntries(other)
    .filter(({ outvoted }) => !outvoted)
    .map(({ batchNo }) => batchNo)
  return parseReimbursementEntries(invoice)
    .filter(({ batchNo, cancelled }) => !cancelled && !known.includes(batchNo))
    .map(placeOf)
}

export function batchesUnknownTo(other: TableRow, invoice: TableRow): string[] {
  return placesUnknownTo(other, invoice).map(({ batchNo }) => batchNo)
}

/** The ledger of the kept version, with the other one's batches as cancelled: they may be paid. */
export function joinLedgers(kept: TableRow, other: TableRow): StoredValues {
  if (!kept.reimbursement_entries) return {}
  const entries = parseReimbursementEntries(kept)
  const further = parseReimbursementEntries(other)
    .filter(({ batchNo }) => !entries.some((entry) => entry.batchNo === batchNo))
    .map((entry) => (entry.cancelled ? entry : { ...entry, cancelled: true, outvoted: true }))
  return further.length ? { reimbursement_entries: JSON.stringify([...entries, ...further]) } : {}
}

export function summarizeInvoiceLedger(invoice: TableRow) {
  const entries = parseReimbursementEntries(invoice)
  const total = amountToCents(payAmountOf(invoice))
  const used = usedCentsOf(entries)
  if (used > total || !Number.isSafeInteger(used))
    throw new Error(`发票 #${invoice.id} 累计报账超过支付总额`)
  return { entries, total, used, remaining: total - used }
}

/**
 * The changes by which less is to be paid of an open invoice, of which a part was reimbursed. With
 * nothing left it is closed under its last batch. Nothing when the amount is not lowered.
 */
export function lowerPayAmount(invoice: TableRow, payAmount: unknown): TableRow | undefined {
  const { total, used } = summarizeInvoiceLedger(invoice)
  const cents = amountToCents(payAmount)
  if (!isInvoiceOpen(invoice) || cents >= total) return undefined
  if (cents < used)
    throw new Error(
      `支付金额不能低于已报账的 ${(used / 100).toFixed(2)} 元；要改得更低，请先撤销相关批次`,
    )
  const last = lastInstallmentOf(invoice)
  return {
    pay_amount: cents / 100,
    // By this the bill is known when a register that has grown brings it back.
    total_amount: invoice.total_amount ?? total / 100,
    ...(cents === used && {
      status: INVOICE_REIMBURSED,
      reimbursement_date: last?.date,
      batch_no: last?.batchNo,
    }),
  }
}

/** For lists, which must also show an invoice whose amount is amiss. */
export function withReimbursedAmounts<Invoice extends TableRow>(
  invoice: Invoice,
): Invoice & ReimbursedAmounts {
  const used = usedCentsOf(parseReimbursementEntries(invoice))
  const total = Math.round(Number(payAmountOf(invoice)) * 100)
  const remaining = Number.isFinite(total) ? Math.max(0, total - used) : 0
  return { ...invoice, reimbursed_amount: used / 100, remaining_amount: remaining / 100 }
}

/** In yuan; all that remains unless an amount is asked for. */
export function resolveInstallmentAmount(invoice: TableRow, requested?: unknown): number {
  const { remaining } = summarizeInvoiceLedger(invoice)
  const cents = requested === undefined ? remaining : amountToCents(requested)
  if (cents <= 0 || cents > remaining)
    throw new Error(
      `发票 #${invoice.id} 本次报账须大于零且不超过剩余 ${(remaining / 100).toFixed(2)} 元`,
    )
  return cents / 100
}

/** The ledger of an invoice that arrives as already reimbursed: one entry for all of it. */
export function initialReimbursementEntriesJson(invoice: TableRow): string {
  const cents = amountToCents(payAmountOf(invoice))
  // Every later read would refuse the entry, and with it the whole list of invoices.
  if (cents < 0) {
    const name = invoice.invoice_no ? `发票 ${invoice.invoice_no} ` : '发票'
    throw new Error(`${name}的金额是负数，不能登记为已报销`)
  }
  const entry: ReimbursementLedgerEntry = {
    batchNo: textOf(invoice.batch_no),
    date: textOf(invoice.reimbursement_date),
    cents,
    snapshot: lineTextsOf(invoice),
  }
  return JSON.stringify([entry])
}

/** Of an invoice or a source item, whose columns bear the same names. */
export function lineTextsOf(row: TableRow, number = row.invoice_no): BatchLineTexts {
  return {
    invoiceNo: textOf(number),
    payeeName: textOf(row.payee_name),
    payeeBank: textOf(row.payee_bank),
    payeeAccount: textOf(row.payee_account),
    reimbursementSubject: textOf(row.reimbursement_subject),
    summary: textOf(row.summary),
    deptEcoClass: textOf(row.dept_eco_class),
    remark: textOf(row.remark),
  }
}

export function snapshotOf(line: BatchDetailRow): BatchLineTexts {
  const { invoiceNo, payeeName, payeeBank, payeeAccount } = line
  const { reimbursementSubject, summary, deptEcoClass, remark } = line
  return {
    invoiceNo,
    payeeName,
    payeeBank,
    payeeAccount,
    reimbursementSubject,
    summary,
    deptEcoClass,
    remark,
  }
}

function isSoundEntry(
  entry: ReimbursementLedgerEntry | null,
  index: number,
  entries: ReimbursementLedgerEntry[],
): boolean {
  return (
    typeof entry?.batchNo === 'string' &&
    entries.findIndex(({ batchNo }) => batchNo === entry.batchNo) === index &&
    Number.isSafeInteger(entry.cents) &&
    entry.cents >= 0 &&
    Boolean(entry.snapshot)
  )
}

function payAmountOf(invoice: TableRow) {
  return invoice.pay_amount ?? invoice.total_amount ?? 0
}

function usedCentsOf(entries: ReimbursementLedgerEntry[]): number {
  return entries.reduce((sum, { cents, cancelled }) => (cancelled ? sum : sum + cents), 0)
}
