import { normalizeAccount } from '../../../shared/identity.ts'
import type { SoftDuplicateQuery } from '../../../shared/invoices/intake.ts'
import {
  isSamePayeeOrSeller,
  softDuplicateQueryOf,
} from '../../../shared/invoices/soft-duplicates.ts'
import type { StoredRow } from '../../../shared/reimbursement/tables.ts'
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
    SELECT id, invoice_no, seller_name, file_path, payee_name, pay_amount, status, batch_no,
      reimbursement_date, reimbursement_entries, reimbursement_subject, summary, notes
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
  return ofDayAndAmount.filter((row) => isSamePayeeOrSeller(key, softDuplicateQueryOf(row)))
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
