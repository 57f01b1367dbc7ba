/** The dictionary of bank accounts, asked by payee. */

import { normalizeNameKey } from '../../shared/identity.ts'
import type { BankAccount } from '../../shared/reimbursement/tables.ts'
import { toTrimmedText, withAsciiBrackets } from '../../shared/text.ts'
import type { Connection } from '../app/database/index.ts'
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
