/** What the lists make of a stored invoice. */

import { normalizeAccount, normalizeNameKey } from '../identity.ts'
import { readNumber } from '../numbers.ts'
import { isInvoiceOpen } from '../reimbursement/ledger.ts'
import { type BankAccount, type TableRow, textOf } from '../reimbursement/tables.ts'
import { usualAccountOf } from '../reimbursement/usual-account.ts'
import { toTrimmedText } from '../text.ts'
import { BANK_CHECK_TAG } from './bank-defaults.ts'

interface PayeeAccounts {
  /** The oldest first. */
  accounts: BankAccount[]
  /** Two colleagues bear the name, so none of the accounts is taken unasked. */
  isShared: boolean
}

/** By the payee's name, as `normalizeNameKey` has it. */
export type BankMap = ReadonlyMap<string, PayeeAccounts>

/** The `import_status` of an invoice that was a line of a register. */
export const IMPORTED_FROM_REGISTER = 'EXCEL_IMPORTED'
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

/** The names of `namesakes` are keys too. */
export function buildBankMap(
  accounts: readonly BankAccount[],
  namesakes: readonly string[] = [],
): BankMap {
  const shared = new Set(namesakes)
  const byName = Map.groupBy(accounts, ({ payee_name }) => normalizeNameKey(payee_name))
  byName.delete('')
  return new Map(
    [...new Set([...byName.keys(), ...shared])].map((name) => [
      name,
      { accounts: byName.get(name) ?? [], isShared: shared.has(name) },
    ]),
  )
}

/** What may be filled in for a payee unasked. */
export function accountToFill(banks: BankMap, payee: unknown, isAdvance: boolean) {
  const { accounts, isShared } = banks.get(normalizeNameKey(payee)) ?? { accounts: [] }
  return isShared ? undefined : usualAccountOf(accounts, isAdvance)
}

export function lacksAccount(invoice: TableRow): boolean {
  return Boolean(invoice.payee_name) && !invoice.payee_account
}

export function isPaidToUnit(invoice: TableRow, unitName: string): boolean {
  return Boolean(unitName.trim()) && toTrimmedText(invoice.payee_name) === unitName.trim()
}

export function bankNeedsChecking(invoice: TableRow, banks: BankMap): boolean {
  if (textOf(invoice.notes).includes(BANK_CHECK_TAG)) return true
  const account = normalizeAccount(invoice.payee_account)
  const known = banks.get(normalizeNameKey(invoice.payee_name))?.accounts ?? []
  const numbers = known.flatMap((it) => normalizeAccount(it.payee_account) || [])
  return account !== '' && numbers.length > 0 && !numbers.includes(account)
}

export function amountNeedsChecking(invoice: TableRow): boolean {
  return textOf(invoice.notes).includes(AMOUNT_CHECK_TAG)
}
