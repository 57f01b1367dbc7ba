import type { BankAccount } from '../../shared/reimbursement/tables.ts'
import { toTrimmedText } from '../../shared/text.ts'

type Payee = Partial<Omit<BankAccount, 'id'>>

/**
 * Knows whose account stands in a form, so that it is not paid under the name of another. An
 * account that the user typed is theirs to answer for, and always stays.
 */
export function trackAccountHolder() {
  let held: Payee = {}

  return {
    /** Name and account came together: with the invoice, or from the dictionary. */
    remember({ payee_name, payee_account }: Payee) {
      held = { payee_name, payee_account }
    },

    dropForeignAccount(payee: Payee) {
      const holder = toTrimmedText(held.payee_name)
      const isRenamed = holder && holder !== toTrimmedText(payee.payee_name)
      if (!isRenamed || !held.payee_account || payee.payee_account !== held.payee_account) return
      Object.assign(payee, { payee_bank: '', payee_account: '' })
      held = {}
    },
  }
}
