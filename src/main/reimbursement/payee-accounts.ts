/** The dictionary of bank accounts, asked by payee. */

import { formatLocalDateTime } from '../../shared/dates.ts'
import { isSameName, normalizeAccount, normalizeNameKey } from '../../shared/identity.ts'
import type { BankAccount, ConfirmedPart, PayeeAccount } from '../../shared/reimbursement/tables.ts'
import { usualAccountOf } from '../../shared/reimbursement/usual-account.ts'
import { toTrimmedText, withAsciiBrackets } from '../../shared/text.ts'
import { now } from '../app/clock.ts'
import { type Connection, insertRow, type Row, updateRow } from '../app/database/index.ts'
import { listNamesakes } from '../personnel/index.ts'

/** The oldest first; an account that two rows write in two ways is answered once. */
export function listAccountsOf(db: Connection, payee: unknown): BankAccount[] {
  const byAccount = Map.groupBy(listRowsOf(db, payee), accountOf)
  return [...byAccount.values()].map((rows) => rows.find((row) => row.payee_bank) ?? rows[0])
}

/**
 * The account as it is to be stored. A row that has it in another way of writing is rewritten first,
 * so that the unique column knows the two for one.
 */
function claimAccount(db: Connection, value: unknown): string {
  const account = normalizeAccount(value)
  const writtenOtherwise = db.all<BankAccount>(`
    SELECT id, payee_account
    FROM bank_account
    WHERE payee_account GLOB '*[^0-9A-Za-z-]*'
    ORDER BY id`)
  const twin = writtenOtherwise.find((row) => accountOf(row) === account)
  if (twin && !isInDictionary(db, account))
    updateRow(db, 'bank_account', twin.id, { payee_account: account })
  return account
}

/** For every row that goes into the dictionary. */
export function withClaimedAccount<Values extends Row>(db: Connection, values: Values): Values {
  const { payee_account } = values
  return payee_account ? { ...values, payee_account: claimAccount(db, payee_account) } : values
}

/** Two colleagues of one name may have an account each: only the clerk knows who is meant. */
export function isNamesake(db: Connection, payee: unknown): boolean {
  return listNamesakes(db).includes(normalizeNameKey(payee))
}

/** The row that has the payee's account under another name, be it his former one. */
export function findOtherHolder(
  db: Connection,
  { payee_name, payee_account }: PayeeAccount,
): BankAccount | undefined {
  const account = normalizeAccount(payee_account)
  const rows = db.all<BankAccount>('SELECT * FROM bank_account ORDER BY id')
  const holders = rows.filter((row) => account && accountOf(row) === account)
  return holders.some((row) => isSameName(row.payee_name, payee_name)) ? undefined : holders.at(0)
}

/**
 * Learns a payee's account from his invoice. One that is confirmed, being new or checked just now,
 * replaces the known one, as a new card does; of namesakes each keeps his own. A confirmed bank
 * corrects that of the same account only. An account that stands under another name is left to the clerk.
 */
export function rememberAccount(db: Connection, payee: PayeeAccount, confirmed?: ConfirmedPart) {
  if (findOtherHolder(db, payee)) return
  const name = toTrimmedText(payee.payee_name)
  const bank = toTrimmedText(payee.payee_bank)
  const account = claimAccount(db, payee.payee_account)
  const own = listAccountsOf(db, name)
  const same = own.find((row) => accountOf(row) === account)
  const usual = usualAccountOf(own, payee.payee_type === 'advance')
  const known = same ?? (isNamesake(db, name) ? undefined : usual)
  if (!known) {
    if (!name || !(account || (bank && !own.length))) return
    insertRow(db, 'bank_account', {
      payee_name: name,
      payee_bank: bank,
      // Two empty texts would collide.
      payee_account: account || null,
      created_at: formatLocalDateTime(now()),
      source: payee.source ?? null,
    })
  } else if (confirmed === 'account' || (confirmed && same) || !own.some(accountOf)) {
    // Left behind, they would bring the old card back.
    for (const row of listRowsOf(db, name))
      if (row.id !== known.id && accountOf(row) === accountOf(known))
        db.run('DELETE FROM bank_account WHERE id = ?', [row.id])
    // Another payee may have the plain writing, from when the two were not known for one.
    const isTaken = same && isInDictionary(db, account)
    updateRow(db, 'bank_account', known.id, {
      payee_bank: bank || known.payee_bank,
      payee_account: (isTaken ? '' : account) || known.payee_account,
    })
  }
}

function listRowsOf(db: Connection, payee: unknown): BankAccount[] {
  const key = normalizeNameKey(payee)
  return db
    .all<BankAccount>('SELECT * FROM bank_account ORDER BY id')
    .filter(({ payee_name }) => key && normalizeNameKey(payee_name) === key)
}

function accountOf({ payee_account }: BankAccount): string {
  return normalizeAccount(payee_account)
}

function isInDictionary(db: Connection, account: string): boolean {
  return db.get('SELECT 1 FROM bank_account WHERE payee_account = ?', [account]) !== undefined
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
