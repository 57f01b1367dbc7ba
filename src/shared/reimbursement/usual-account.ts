import { normalizeAccount } from '../identity.ts'
import type { BankAccount } from './tables.ts'

/**
 * Which of a payee's accounts, the oldest first, is filled in unasked: a colleague gets back what
 * he has laid out on the card that he has brought last, a shop goes on with its first account.
 */
export function usualAccountOf(
  accounts: readonly BankAccount[],
  isAdvance: boolean,
): BankAccount | undefined {
  const newest = accounts.findLast(({ payee_account }) => normalizeAccount(payee_account))
  return (isAdvance && newest) || accounts.at(0)
}
