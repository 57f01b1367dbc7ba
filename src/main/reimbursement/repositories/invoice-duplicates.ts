import type { StoredRow } from '../../../shared/reimbursement/tables.ts'
import { toTrimmedText } from '../../../shared/text.ts'
import type { Connection } from '../../app/database/index.ts'

/** Each of these tells an invoice for certain, unless it is blank. */
const IDENTIFYING_COLUMNS = ['invoice_no', 'qr_raw', 'file_hash']

export const SOFT_DUP_KEY_COLUMNS = ['payee_name', 'invoice_date', 'pay_amount']
const SOFT_DUP_AMOUNT_TOLERANCE = 0.005

interface SoftDuplicateKey {
  payeeName?: unknown
  invoiceDate?: unknown
  /** Only a number counts. */
  payAmount?: unknown
  excludeId?: number
}

/** The oldest invoice of the same payee, day and amount: a suspicion that never blocks a save. */
export function findSoftDuplicate(db: Connection, key: SoftDuplicateKey): StoredRow | null {
  return listSoftDuplicates(db, key)[0] ?? null
}

export function listSoftDuplicates(db: Connection, key: SoftDuplicateKey): StoredRow[] {
  const payeeName = nullIfBlank(key.payeeName)
  const invoiceDate = nullIfBlank(key.invoiceDate)
  const amount = finiteNumberOrNull(key.payAmount)
  if (!payeeName || !invoiceDate || amount === null) return []
  return db.all(
    `
    SELECT id, invoice_no, seller_name, file_path, payee_name, status, batch_no,
      reimbursement_date, reimbursement_subject, summary
    FROM invoice
    WHERE payee_name = ? AND invoice_date = ? AND pay_amount BETWEEN ? AND ? AND id <> ?
    ORDER BY id`,
    [
      payeeName,
      invoiceDate,
      amount - SOFT_DUP_AMOUNT_TOLERANCE,
      amount + SOFT_DUP_AMOUNT_TOLERANCE,
      key.excludeId ?? -1,
    ],
  )
}

/** Stored as an empty text, the second invoice without a number would collide with the first. */
export function normalizeBlanksForInsert<Invoice extends Record<string, unknown>>(
  invoice: Invoice,
): Invoice {
  const present = IDENTIFYING_COLUMNS.filter((column) => column in invoice)
  return {
    ...invoice,
    ...Object.fromEntries(present.map((column) => [column, nullIfBlank(invoice[column])])),
  }
}

export function nullIfBlank(value: unknown): string | null {
  return toTrimmedText(value) || null
}

function finiteNumberOrNull(value: unknown): number | null {
  return typeof value === 'number' && Number.isFinite(value) ? value : null
}
