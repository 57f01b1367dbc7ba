/** From a row as it was read to one that says whether it may be stored unasked. */

import { normalizeAccount } from '../../../shared/identity.ts'
import {
  applyParsedInvoiceDefaults,
  type BankCandidate,
  settleInvoicePayee,
} from '../../../shared/invoices/bank-defaults.ts'
import {
  classifyInvoiceImport,
  type InvoiceImportClassification,
  normalizePayeeName,
} from '../../../shared/invoices/classification.ts'
import type { InvoiceOcrRaw, PayeeMatchStatus } from '../../../shared/invoices/intake.ts'
import type { InvoiceParsedFields, ParsedInvoiceRow } from '../../../shared/invoices/parse.ts'
import { readNumber } from '../../../shared/numbers.ts'
import type { BankAccount } from '../../../shared/reimbursement/tables.ts'
import { toTrimmedText } from '../../../shared/text.ts'
import type { Connection } from '../../app/database/index.ts'
import { getSetting } from '../../app/settings/index.ts'
import { isNamesake, spellAsInDictionary } from '../../reimbursement/index.ts'
import { OCR_ENGINE_VERSION, RULE_VERSION } from './caches.ts'

/**
 * Stands in when the setting yields no number or a negative one.
 */
const DEFAULT_LARGE_AMOUNT = 5000

/**
 * Settles the payee first, then offers the bank accounts found under that name as candidates for
 * the fields of the row.
 */
export function applyBankDefaults(
  db: Connection,
  row: ParsedInvoiceRow,
  fields: InvoiceParsedFields,
) {
  const payee = spellAsInDictionary(db, settleInvoicePayee(row, fields))
  if (payee) row.payee_name = payee
  // Finds accounts whose payee name contains the given one, so a short name also finds a longer
  // one. The ids order the candidates.
  const sql = `
    SELECT payee_name, payee_bank, payee_account
    FROM bank_account
    WHERE instr(lower(payee_name), lower(?))
    ORDER BY id`
  // An empty payee must not reach the query, since instr finds an empty text in any name. For a
  // namesake the list stays empty too, as the name does not tell whose account it is.
  const found = payee && !isNamesake(db, payee) ? db.all<BankCandidate>(sql, [payee]) : []
  // Older rows may write one account in two ways.
  const byAccount = new Map(
    found.map((known) => [normalizeAccount(known.payee_account) || known, known]),
  )
  // Of two rows with the same normalized account, the later one replaces the earlier but keeps its
  // place in the list. A row without an account is keyed by its own object and so is never merged.
  applyParsedInvoiceDefaults(row, fields, [...byAccount.values()])
}

/**
 * Tells how well a name is known: 'unknown' without a name, 'exact' or 'fuzzy' with the account
 * found, 'none' without one. Among equal matches the lowest id wins.
 */
export function matchPayeeBank(
  db: Connection,
  payeeName: unknown,
): { status: PayeeMatchStatus; account?: BankAccount } {
  const name = toTrimmedText(payeeName)
  if (!name) return { status: 'unknown' }
  const accounts = db.all<BankAccount>(`
    SELECT id, payee_name, payee_bank, payee_account
    FROM bank_account
    ORDER BY id`)
  // Searches the whole list for the exact spelling first, so that a similar name with a lower id
  // cannot come before it.
  const exact = accounts.find(({ payee_name }) => payee_name === name)
  if (exact) return { status: 'exact', account: exact }
  const key = normalizePayeeName(name)
  const account = accounts.find(({ payee_name }) => normalizePayeeName(payee_name) === key)
  return { status: account ? 'fuzzy' : 'none', account }
}

export function classifyRow(db: Connection, row: ParsedInvoiceRow, qrAmount: number | undefined) {
  // A setting of 0 stays 0 and is not replaced by the default; -1 merely marks that no number was
  // found.
  const threshold = readNumber(getSetting(db, 'invoice_config.large_amount_threshold')) ?? -1
  return classifyInvoiceImport({
    qrAmount,
    totalAmount: row.total_amount,
    invoiceNo: row.invoice_no,
    payeeMatchStatus: matchPayeeBank(db, row.payee_name).status,
    largeAmount: threshold < 0 ? DEFAULT_LARGE_AMOUNT : threshold,
  })
}

/**
 * Notes 'a' and 'b' become '[a]' and '[b]' on two lines; no notes give an empty string.
 */
export function bracketedNotes({ notes }: InvoiceImportClassification): string {
  return notes.map((note) => `[${note}]`).join('\n')
}

/** Writes into the row how it was read and, if it was, how it was classified. */
export function recordRecognition(
  row: ParsedInvoiceRow,
  { steps, merged }: InvoiceOcrRaw,
  classification?: InvoiceImportClassification,
) {
  const versions = { ocrEngineVersion: OCR_ENGINE_VERSION, ruleVersion: RULE_VERSION }
  const record: InvoiceOcrRaw = { versions, steps, merged }
  // Without a classification the status columns of the row keep what they held. The notes are not
  // part of this record.
  if (classification) {
    const { ocrLevel, importStatus, amountSource, payeeMatchStatus } = classification
    record.classification = { ocrLevel, importStatus, amountSource, payeeMatchStatus }
    Object.assign(row, {
      ocr_level: ocrLevel,
      import_status: importStatus,
      amount_source: amountSource,
      amount_kind: null,
      payee_match_status: payeeMatchStatus,
    })
  }
  // Comes last, so that the text includes the classification added above.
  row.ocr_raw = JSON.stringify(record)
}
