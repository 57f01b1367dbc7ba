/** The dictionary of bank accounts, asked by payee. */

import { formatLocalDateTime } from '../../shared/dates.ts'
import { normalizeNameKey } from '../../shared/identity.ts'
import type { BankAccount, ConfirmedPart, PayeeAccount } from '../../shared/reimbursement/tables.ts'
import { toTrimmedText, withAsciiBrackets, withoutBlanks } from '../../shared/text.ts'
import { now } from '../app/clock.ts'
import { type Connection, insertRow, updateRow } from '../app/database/index.ts'
import { listNamesakes } from '../personnel/index.ts'

/** The oldest first. */
export function listAccountsOf(db: Connection, payee: unknown): BankAccount[] {
  const key = normalizeNameKey(payee)
  return db
    .all<BankAccount>('SELECT * FROM bank_account ORDER BY id')
    .filter(({ payee_name }) => key && normalizeNameKey(payee_name) === key)
}

/** Two colleagues of one name may have an account each: only the clerk knows who is meant. */
export function isNamesake(db: Connection, payee: unknown): boolean {
  return listNamesakes(db).includes(normalizeNameKey(payee))
}

/**
 * Learns a payee's account from his invoice. One that is confirmed, being new or checked just now,
 * replaces the known one, as a new card does; of namesakes each keeps his own. A confirmed bank
 * corrects that of the same account only.
 */
export function rememberAccount(db: Connection, payee: PayeeAccount, confirmed?: ConfirmedPart) {
  const name = toTrimmedText(payee.payee_name)
  const [bank, account] = [toTrimmedText(payee.payee_bank), toTrimmedText(payee.payee_account)]
  const own = listAccountsOf(db, name)
  const same = own.find((row) => withoutBlanks(row.payee_account) === withoutBlanks(account))
  const known = same ?? (isNamesake(db, name) ? undefined : own.at(0))
  if (!known) {
    if (!name || !(account || (bank && !own.length))) return
    const created_at = formatLocalDateTime(now())
    const { source = null } = payee
    const row = { payee_name: name, payee_bank: bank, payee_account: account, created_at, source }
    insertRow(db, 'bank_account', row)
  } else if (confirmed === 'account' || (confirmed && same) || !own.some(hasAccount))
    updateRow(db, 'bank_account', known.id, {
      payee_bank: bank || known.payee_bank,
      payee_account: account || known.payee_account,
    })
}

function hasAccount({ payee_account }: BankAccount): boolean {
  return toTrimmedText(payee_account) !== ''
}

/** A name that differs from the dictionary's only in the width of its brackets becomes that. */
export function spellAsInDictionary(db: Connection, payee: unknown): string {
  const name = toTrimmedText(payee)
  const form = withAsciiBrackets(name)
  if (!/[()]/.test(form)) return name
  const known = db
    .all<{ name: string }>('SELECT payee_name AS name FROM bank_account ORDER BY id')
    .filter((row) => withAsciiBrackets(toTrimmedText(row.name)) === form)
  return known.some((row) => row.name === name) ? name : toTrimmedText(known[0]?.name) || name
}
