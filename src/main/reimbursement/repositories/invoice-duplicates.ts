import { normalizeAccount } from '../../../shared/identity.ts'
import type { SoftDuplicateQuery } from '../../../shared/invoices/intake.ts'
import { IMPORTED_FROM_REGISTER } from '../../../shared/invoices/rows.ts'
import {
  isSamePayeeOrSeller,
  softDuplicateQueryOf,
} from '../../../shared/invoices/soft-duplicates.ts'
import { toCents } from '../../../shared/money.ts'
import { type StoredRow, textOf } from '../../../shared/reimbursement/tables.ts'
import { toTrimmedText } from '../../../shared/text.ts'
import type { Connection } from '../../app/database/index.ts'

/** Each of these tells an invoice for certain, unless it is blank. */
const IDENTIFYING_COLUMNS = ['invoice_no', 'qr_raw', 'file_hash']

export const SOFT_DUP_KEY_COLUMNS = [
  'payee_name',
  'seller_name',
  'invoice_no',
  'invoice_date',
  'pay_amount',
  'amount',
]
const SOFT_DUP_AMOUNT_TOLERANCE = 0.005
const COMPARED_COLUMNS = `id, invoice_no, seller_name, file_path, payee_name, pay_amount, status, batch_no,
  reimbursement_date, reimbursement_entries, reimbursement_subject, summary, notes`

/** The oldest of those that `listSoftDuplicates` answers: a suspicion that never blocks a save. */
export function findSoftDuplicate(db: Connection, key: SoftDuplicateQuery): StoredRow | null {
  return listSoftDuplicates(db, key)[0] ?? null
}

/**
 * The invoices of the same day and amount, and the same payee or seller. Of a bill that was paid in
 * part, its whole amount counts too: with that it is registered again. Lines of a register were once
 * stored, and perhaps paid, with the price without tax; so that counts for a bill without a number.
 * The price also tells a bill of which less is to be paid now.
 */
export function listSoftDuplicates(db: Connection, key: SoftDuplicateQuery): StoredRow[] {
  const invoiceDate = nullIfBlank(key.invoiceDate)
  const amount = finiteNumberOrNull(key.payAmount)
  if (!nullIfBlank(key.payeeName) || !invoiceDate || amount === null) return []
  const sameAmount = rangeAround(amount)
  const samePriceWithoutTax = rangeAround(finiteNumberOrNull(key.priceWithoutTax))
  const ofDayAndAmount = db.all<StoredRow>(
    `
    SELECT ${COMPARED_COLUMNS}
    FROM invoice
    WHERE invoice_date = ? AND id <> ? AND (
      pay_amount BETWEEN ? AND ?
      OR (reimbursement_entries <> '[]' AND total_amount BETWEEN ? AND ?)
      OR (
        (invoice_no IS NULL OR ? IS NULL)
        AND (
          amount BETWEEN ? AND ? OR amount BETWEEN ? AND ?
          OR pay_amount BETWEEN ? AND ? OR total_amount BETWEEN ? AND ?
        )
      )
    )
    ORDER BY id`,
    [
      invoiceDate,
      key.excludeId ?? -1,
      ...sameAmount,
      ...sameAmount,
      nullIfBlank(key.invoiceNo),
      ...sameAmount,
      ...samePriceWithoutTax,
      ...samePriceWithoutTax,
      ...samePriceWithoutTax,
    ],
  )
  const alike = ofDayAndAmount.filter((row) => isSamePayeeOrSeller(key, softDuplicateQueryOf(row)))
  return key.excludeId ? [...alike, ...listStoredTogether(db, key.excludeId)] : alike
}

/** Marks the bills of a register that an earlier import has stored together as one invoice. */
export function markStoredTogether(db: Connection, importedAt: string) {
  const payees = db.all(
    'SELECT DISTINCT payee_name FROM invoice WHERE created_at = ? AND import_status = ?',
    [importedAt, IMPORTED_FROM_REGISTER],
  )
  for (const { payee_name } of payees)
    for (const { bills, earlier } of findTotalsStored(db, textOf(payee_name), importedAt))
      for (const { id } of bills)
        db.run('UPDATE invoice SET dup_warning_id = ? WHERE id = ? AND dup_warning_id IS NULL', [
          earlier.id,
          id,
        ])
}

function listStoredTogether(db: Connection, id: number): StoredRow[] {
  const own = db.get('SELECT payee_name, created_at, import_status FROM invoice WHERE id = ?', [id])
  if (own?.import_status !== IMPORTED_FROM_REGISTER) return []
  return findTotalsStored(db, textOf(own.payee_name), textOf(own.created_at)).flatMap(
    ({ bills, earlier }) => (bills.some((bill) => bill.id === id) ? earlier : []),
  )
}

/**
 * What a register pays in one sum for several bills was once stored as one invoice, with the first
 * bill's day. Each with the payee's bills of a later import that come to it.
 */
function findTotalsStored(db: Connection, payee: string, importedAt: string) {
  const registered = (columns: string, isOfTime: string) =>
    db.all<StoredRow>(
      `
      SELECT invoice_date, ${columns}
      FROM invoice
      WHERE payee_name = ? AND import_status = ? AND created_at ${isOfTime} ?
      ORDER BY id`,
      [payee, IMPORTED_FROM_REGISTER, importedAt],
    )
  const later = registered('id, pay_amount', '=')
  return registered(COMPARED_COLUMNS, '<').flatMap((earlier) => {
    const bills = findBillsOfTotal(later, earlier)
    return bills.length ? { bills, earlier } : []
  })
}

/** None where the total is a line of its own. */
function findBillsOfTotal(bills: StoredRow[], total: StoredRow): StoredRow[] {
  const centsOf = (bill: StoredRow) => toCents(Number(bill.pay_amount))
  const isOfDay = (bill: StoredRow) => bill.invoice_date === total.invoice_date
  if (bills.some((bill) => isOfDay(bill) && centsOf(bill) === centsOf(total))) return []
  for (const [first, bill] of bills.entries()) {
    let left = isOfDay(bill) ? centsOf(total) : 0
    for (let at = first; left > 0 && at < bills.length; at++) {
      left -= centsOf(bills[at])
      if (left === 0) return bills.slice(first, at + 1)
    }
  }
  return []
}

/**
 * Stored as an empty text, the second invoice without a number would collide with the first. The
 * account loses the blanks that banks print in it.
 */
export function normalizeBlanksForInsert<Invoice extends Record<string, unknown>>(
  invoice: Invoice,
): Invoice {
  const present = IDENTIFYING_COLUMNS.filter((column) => column in invoice)
  return {
    ...invoice,
    ...Object.fromEntries(present.map((column) => [column, nullIfBlank(invoice[column])])),
    ...(invoice.payee_account ? { payee_account: normalizeAccount(invoice.payee_account) } : {}),
  }
}

export function nullIfBlank(value: unknown): string | null {
  return toTrimmedText(value) || null
}

function rangeAround(amount: number | null) {
  if (amount === null) return [null, null]
  return [amount - SOFT_DUP_AMOUNT_TOLERANCE, amount + SOFT_DUP_AMOUNT_TOLERANCE]
}

function finiteNumberOrNull(value: unknown): number | null {
  return typeof value === 'number' && Number.isFinite(value) ? value : null
}
