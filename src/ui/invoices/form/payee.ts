/** How the form helps with the payee and the account. */

import { isSameName } from '../../../shared/identity.ts'
import { reimburserOf } from '../../../shared/invoices/form-record.ts'
import { isAdvance } from '../../../shared/invoices/rows.ts'
import { type BankAccount, textOf } from '../../../shared/reimbursement/tables.ts'
import { usualAccountOf } from '../../../shared/reimbursement/usual-account.ts'
import { toTrimmedText } from '../../../shared/text.ts'
import { searchAccountsToFill } from '../requests.ts'
import type { InvoiceForm } from './form.ts'

export function choosePayee(form: InvoiceForm, account: BankAccount) {
  const { record } = form
  record.payee_name = textOf(account.payee_name)
  // With an advance the payee is the reimburser, so both columns carry one name.
  if (isAdvance(record)) record.reimburser_name = record.payee_name
  takeAccount(form, account)
  void form.duplicates.check()
}

export function leavePayee(form: InvoiceForm) {
  const { record } = form
  const reimburser = toTrimmedText(record.reimburser_name)
  if (isAdvance(record) && reimburser) record.payee_name = record.reimburser_name = reimburser
  // Must come before fillBank(), which returns at once while any account is present.
  form.accountHolder.dropForeignAccount(record)
  // An advance without a reimburser keeps its old payee name, and no account is looked up for
  // that.
  if (!isAdvance(record) || reimburser) void fillBank(form)
  void form.duplicates.check()
}

export function switchPayeeType(form: InvoiceForm) {
  const { record } = form
  if (isAdvance(record)) {
    record.reimburser_name = reimburserOf(record)
    // The seller's account must not be taken for the colleague's.
    if (!record.reimburser_name) return takeAccount(form)
    record.payee_name = record.reimburser_name
  } else {
    record.reimburser_name = ''
    // Fills in the seller only where no payee is named.
    record.payee_name ||= record.seller_name
  }
  void fillBank(form)
}

/** An answer that comes late overwrites neither a typed account nor the next record. */
async function fillBank(form: InvoiceForm) {
  const { record } = form
  const name = toTrimmedText(record.payee_name)
  if (record.payee_account) return
  const accounts = await searchAccountsToFill(name)
  const own = accounts.filter(({ payee_name }) => isSameName(payee_name, name))
  // A single hit is taken even if its name is not equal: 乙商 brings the account of 乙商店, and
  // `otherHolder` then names the holder. Several hits without an equal name fill in nothing.
  const similar = accounts.length === 1 ? accounts[0] : undefined
  const account = usualAccountOf(own, isAdvance(record)) ?? similar
  // Compares the record object and the name, since either may have changed while the search ran.
  const isSame = form.isOpen && form.record === record && toTrimmedText(record.payee_name) === name
  if (account && isSame && !record.payee_account) takeAccount(form, account)
}

/**
 * Sets the bank, the account and `filledFrom` together; without `account` it empties all three.
 * The holder is remembered last, with the new values.
 */
function takeAccount(form: InvoiceForm, account?: BankAccount) {
  const { record, accountHolder } = form
  form.filledFrom = account
  record.payee_bank = textOf(account?.payee_bank)
  record.payee_account = textOf(account?.payee_account)
  accountHolder.remember(record)
}
