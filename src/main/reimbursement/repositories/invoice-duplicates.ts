import { normalizeAccount } from '../../../shared/identity.ts'
import type { SoftDuplicateQuery } from '../../../shared/invoices/intake.ts'
import { IMPORTED_FROM_REGISTER } from '../../../shared/invoices/rows.ts'
import {
  isSamePayeeOrSeller,
  softDuplicateQueryOf,
} from '../../../shared/invoices/soft-duplicates.ts'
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

interface RegisteredBill {
  id: number
  day: string
  cents: number
}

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
    `
    SELECT DISTINCT payee_name
    FROM invoice
    WHERE created_at = ? AND import_status = ? AND amount IS NOT NULL`,
    [importedAt, IMPORTED_FROM_REGISTER],
  )
  for (const { payee_name } of payees)
    for (const { bills, earlierId } of findTotalsStored(db, textOf(payee_name), importedAt))
      for (const { id } of bills)
        db.run('UPDATE invoice SET dup_warning_id = ? WHERE id = ? AND dup_warning_id IS NULL', [
          earlierId,
          id,
        ])
}

function listStoredTogether(db: Connection, id: number): StoredRow[] {
  const own = db.get(
    `
    SELECT payee_name, created_at
    FROM invoice
    WHERE id = ? AND import_status = ? AND amount IS NOT NULL`,
    [id, IMPORTED_FROM_REGISTER],
  )
  if (!own) return []
  return findTotalsStored(db, textOf(own.payee_name), textOf(own.created_at))
    .filter(({ bills }) => bills.some((bill) => bill.id === id))
    .flatMap(({ earlierId }) =>
      db.all<StoredRow>(`SELECT ${COMPARED_COLUMNS} FROM invoice WHERE id = ?`, [earlierId]),
    )
}

/**
 * What a register pays in one sum for several bills was once stored as one invoice, with the first
 * bill's day and no amount beside the payment. Since then each bill is stored, with both.
 */
function findTotalsStored(db: Connection, payee: string, importedAt: string) {
  const registered = (condition: string) =>
    db.all<RegisteredBill>(
      `
      SELECT id, invoice_date AS day, round(pay_amount * 100) AS cents
      FROM invoice
      WHERE payee_name = ? AND import_status = ? AND ${condition}
      ORDER BY id`,
      [payee, IMPORTED_FROM_REGISTER, importedAt],
    )
  const totals = registered('amount IS NULL AND created_at < ?')
  if (!totals.length) return []
  const later = registered('created_at = ?')
  const placesOfDay = Map.groupBy(later.keys(), (at) => later[at].day)
  return totals.flatMap((total) => {
    const bills = findBillsOfTotal(later, placesOfDay.get(total.day) ?? [], total)
    return bills.length ? { bills, earlierId: total.id } : []
  })
}

/** None where the total is a line of its own. */
function findBillsOfTotal(
  bills: RegisteredBill[],
  placesOfDay: number[],
  total: RegisteredBill,
): RegisteredBill[] {
  if (placesOfDay.some((at) => bills[at].cents === total.cents)) return []
  for (const first of placesOfDay) {
    let left = total.cents
    let end = first
    while (left > 0 && end < bills.length) left -= bills[end++].cents
    if (left === 0) return bills.slice(first, end)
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
