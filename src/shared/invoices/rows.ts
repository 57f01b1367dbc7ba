/** What the lists make of a stored invoice. */

import { readNumber } from '../numbers.ts'
import { isInvoiceOpen } from '../reimbursement/ledger.ts'
import { type BankAccount, type TableRow, textOf } from '../reimbursement/tables.ts'
import { toTrimmedText } from '../text.ts'
import { BANK_CHECK_TAG } from './bank-defaults.ts'

/** By the payee's trimmed name. */
export type BankMap = ReadonlyMap<string, { bank: string; account: string }>

/** In an invoice's notes, it makes list and form show the amount as doubtful. */
export const AMOUNT_CHECK_TAG = '[金额需核对]'
const SEARCHED_COLUMNS = ['invoice_no', 'seller_name', 'payee_name', 'remark']

/** Who gets the money: for an advance, the colleague who paid. */
export function displayPayeeName(invoice: TableRow): string {
  const { reimburser_name, payee_name, seller_name } = invoice
  const name = isAdvance(invoice) ? reimburser_name || payee_name : payee_name || seller_name
  return textOf(name) || '-'
}

export function isAdvance(invoice: TableRow): boolean {
  return invoice.payee_type === 'advance'
}

export function payAmountOf(invoice: TableRow): number {
  return readNumber(invoice.pay_amount ?? invoice.total_amount) ?? 0
}

export function remainingAmountOf(invoice: TableRow): number {
  return readNumber(invoice.remaining_amount) ?? payAmountOf(invoice)
}

/** The search's own rule, for an invoice that arrives between two searches. */
export function belongsInList(invoice: TableRow, keyword: string): boolean {
  const hasKeyword = (column: string) => textOf(invoice[column]).includes(keyword.trim())
  return isInvoiceOpen(invoice) && SEARCHED_COLUMNS.some(hasKeyword)
}

export function buildBankMap(accounts: readonly BankAccount[]): BankMap {
  return new Map(
    accounts
      .filter(({ payee_name }) => payee_name)
      .map(({ payee_name, payee_bank, payee_account }) => [
        toTrimmedText(payee_name),
        { bank: textOf(payee_bank), account: textOf(payee_account) },
      ]),
  )
}

export function lacksAccount(invoice: TableRow): boolean {
  return Boolean(invoice.payee_name) && !invoice.payee_account
}

export function isPaidToUnit(invoice: TableRow, unitName: string): boolean {
  return Boolean(unitName.trim()) && toTrimmedText(invoice.payee_name) === unitName.trim()
}

export function bankNeedsChecking(invoice: TableRow, banks: BankMap): boolean {
  if (textOf(invoice.notes).includes(BANK_CHECK_TAG)) return true
  const known = banks.get(toTrimmedText(invoice.payee_name))?.account.trim()
  return Boolean(known && invoice.payee_account) && known !== toTrimmedText(invoice.payee_account)
}

export function amountNeedsChecking(invoice: TableRow): boolean {
  return textOf(invoice.notes).includes(AMOUNT_CHECK_TAG)
}
