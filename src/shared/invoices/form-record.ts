/** The invoice as the form holds it, and what it must have to be saved. */

import { normalizeNameKey } from '../identity.ts'
import { readNumber } from '../numbers.ts'
import { INVOICE_OPEN } from '../reimbursement/ledger.ts'
import type { TableRow } from '../reimbursement/tables.ts'
import { toTrimmedText } from '../text.ts'
import { coerceInvoiceDate } from './invoice-date.ts'
import type { ParsedInvoiceRow } from './parse.ts'
import { AMOUNT_CHECK_TAG, isAdvance } from './rows.ts'

const TEXT_COLUMNS = [
  ...['invoice_code', 'invoice_no', 'invoice_date', 'check_code', 'total_amount_cn', 'drawer'],
  ...['seller_name', 'seller_tax_no', 'buyer_name', 'buyer_tax_no', 'remark', 'file_path'],
  ...['payee_name', 'reimburser_name', 'payee_account', 'payee_bank'],
  ...['budget_project', 'gov_eco_class', 'dept_eco_class', 'indicator_source', 'budget_unit'],
  ...['school', 'school_short', 'school_code'],
  ...['reimbursement_date', 'reimbursement_subject', 'summary', 'notes'],
  ...['qr_raw', 'ocr_raw', 'verify_source', 'mismatch_fields'],
] as const

/** Besides these it carries whatever columns it was loaded with, and sends them back. */
export type InvoiceRecord = ParsedInvoiceRow & {
  payee_type: string
  verify_status?: string
  reimburser_name?: string
  reimbursement_subject?: string
  summary?: string
  file_path?: string
}

export function blankInvoiceRecord(values: TableRow = {}): InvoiceRecord {
  const { id: _id, ...columns } = values
  return {
    ...Object.fromEntries(TEXT_COLUMNS.map((column) => [column, ''])),
    invoice_type: '普通发票',
    status: INVOICE_OPEN,
    verify_status: 'pending',
    ...columns,
    payee_type: isAdvance(values) ? 'advance' : 'vendor',
  }
}

/** The invoice to store, or what the user has to mend first. */
export function prepareInvoiceRecord(
  record: InvoiceRecord,
  today: Date,
): { invoice: InvoiceRecord; objection?: undefined } | { objection: string } {
  const reimburser = isAdvance(record) ? reimburserOf(record) : ''
  if (isAdvance(record) && !reimburser) return { objection: '个人垫付需要填写垫付人' }
  const payee = reimburser || toTrimmedText(record.payee_name)
  const amount = readNumber(record.pay_amount)

  const missing = Object.entries({
    开票日期: record.invoice_date,
    收款人: payee,
    记账科目: record.reimbursement_subject,
    支付金额: amount,
  }).flatMap(([name, value]) => (toTrimmedText(value) ? [] : name))
  if (missing.length) return { objection: `还缺：${missing.join('、')}。这四项都是必填的。` }
  if (Number(amount) <= 0)
    return { objection: '支付金额必须大于零；冲销请在账务系统处理，不要在这里录零或负数' }
  const date = coerceInvoiceDate(record.invoice_date, today)
  if (!date) return { objection: '开票日期认不出来，请填 8 位数字，如 20260915' }

  const invoice = { ...record, invoice_date: date, payee_name: payee, reimburser_name: reimburser }
  if (invoice.verify_status === 'conflict') invoice.verify_status = 'manual'
  return { invoice }
}

/** A payee who is not the seller can only be the one who paid in advance. */
export function reimburserOf(record: InvoiceRecord): string {
  const payee = toTrimmedText(record.payee_name)
  const isSeller = normalizeNameKey(payee) === normalizeNameKey(record.seller_name)
  return toTrimmedText(record.reimburser_name) || (isSeller ? '' : payee)
}

export function withoutBankTags(notes: string): string {
  return notes.replace(/\[银行账号[^\]]*\]\s*/g, '').trim()
}

/** For notes whose doubt about the amount is settled. */
export function withoutAmountNote(notes: string): string {
  const lines = notes.split('\n').filter((line) => !line.startsWith(AMOUNT_CHECK_TAG))
  return lines.join('\n')
}
