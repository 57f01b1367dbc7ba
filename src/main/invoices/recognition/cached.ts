/*
 * Tries to finish a file from results kept earlier, so that it need not be read again. The
 * content's hash leads to an entry, `hitOf` decides whether it can still be used, and the row then
 * goes either to `storeRecognizedInvoice` or to the waiting files. An entry judged by other rules
 * is first classified anew from its recorded steps. When no entry holds, the caller gets
 * undefined.
 */
import { isAutoSaveable, pendingReasonText } from '../../../shared/invoices/classification.ts'
import { mapParserFieldsToInvoice } from '../../../shared/invoices/field-mapping.ts'
import type { InvoiceFileResult } from '../../../shared/invoices/intake.ts'
import { readInvoiceOcrRaw } from '../../../shared/invoices/ocr-raw.ts'
import type { ParsedInvoiceRow } from '../../../shared/invoices/parse.ts'
import { readNumber } from '../../../shared/numbers.ts'
import { INVOICE_OPEN, INVOICE_REIMBURSED } from '../../../shared/reimbursement/ledger.ts'
import { type Connection, getDatabase } from '../../app/database/index.ts'
import { digestOfFile } from '../../app/digests.ts'
import {
  findInvoiceOcrResultCache,
  findOcrResultCache,
  findPendingFile,
  OCR_ENGINE_VERSION,
  type OcrResultCacheEntry,
  RULE_VERSION,
} from './caches.ts'
import { leavePending, storeRecognizedInvoice } from './outcomes.ts'
import { applyBankDefaults, bracketedNotes, classifyRow, recordRecognition } from './prepare.ts'

/** An entry that can be relied on, its row as that of a new invoice. */
type Hit = OcrResultCacheEntry & { parsedData: ParsedInvoiceRow }

/** Finishes a file whose content is known; nothing when it has to be read. */
export async function lookupCached(filePath: string): Promise<InvoiceFileResult | undefined> {
  const fileHash = await digestOfFile(filePath).catch(() => undefined)
  if (!fileHash) return undefined
  const db = await getDatabase()
  // The entry under the file's own path comes first, but only if its hash fits: another file may
  // have taken the same name since. Next comes the cache by content, and the invoices are searched
  // only when that has no entry.
  const own = hitOf(db, findPendingFile(db, filePath), fileHash)
  const hit =
    own ??
    hitOf(db, findOcrResultCache(db, fileHash) ?? findInvoiceOcrResultCache(db, fileHash), fileHash)
  if (!hit) return undefined

  const { parsedData } = hit
  // Decided from the row, not from `parse_type`, so an entry that was saved as a warning can still
  // be stored now.
  if (isAutoSaveable(parsedData)) {
    const isPayeeOpen = parsedData.import_status === 'PENDING_PAYEE'
    const label = isPayeeOpen ? '缓存入库(待确认收款人)' : '缓存自动入库'
    return storeRecognizedInvoice(filePath, parsedData, label)
  }
  return leavePending({
    filePath,
    fileHash,
    ocrEngineVersion: OCR_ENGINE_VERSION,
    ruleVersion: RULE_VERSION,
    parseType: hit.parse_type,
    parseReason: hit.parse_reason || (own ? '已有识别结果（缓存）' : '命中全局识别缓存'),
    parseDetail: hit.parse_detail,
    parsedData,
    mismatchFields: hit.mismatch_fields ?? [],
  })
}

function hitOf(db: Connection, entry: OcrResultCacheEntry | undefined, hash: string) {
  if (!entry?.parsedData || entry.file_hash !== hash) return undefined
  const { seller_name, invoice_no, total_amount } = entry.parsedData
  // One of three facts is enough. A `total_amount` of "0.00" counts as missing, since Number gives
  // 0, while "12.5" will do by itself.
  if (!seller_name && !invoice_no && !Number(total_amount)) return undefined
  // Another engine version means that the file must be read again; an entry that names none
  // passes.
  if (entry.ocr_engine_version && entry.ocr_engine_version !== OCR_ENGINE_VERSION) return undefined
  const hit: Hit = { ...entry, parsedData: asNewInvoice(entry.parsedData, hash) }
  return entry.rule_version && entry.rule_version !== RULE_VERSION ? reclassify(db, hit) : hit
}

/** Without all that belongs to the invoice from which the row may have been copied. */
function asNewInvoice(cached: ParsedInvoiceRow, hash: string): ParsedInvoiceRow {
  const { id, sync_uid, batch_no, reimbursement_date, reimbursement_entries, ...row } = cached
  // A reimbursed original must not make the new invoice reimbursed: that status, like a missing
  // one, becomes open, and others stay.
  const status = row.status && row.status !== INVOICE_REIMBURSED ? row.status : INVOICE_OPEN
  return { ...row, file_path: '', file_hash: hash, status }
}

/**
 * Works from the recorded steps and merged fields alone. Without them there is nothing to judge
 * by, and undefined lets the file be read.
 */
function reclassify(db: Connection, hit: Hit): Hit | undefined {
  const record = readInvoiceOcrRaw(hit.parsedData.ocr_raw || hit.ocr_raw)
  if (!record?.steps || !record.merged) return undefined
  const { steps, merged } = record
  // The mapped fields replace those of the cached row, and columns they don't cover keep their
  // values. `applyBankDefaults` has its turn before `classifyRow`, which judges the row as it then
  // stands.
  const row = { ...hit.parsedData, ...mapParserFieldsToInvoice(merged, {}) }
  applyBankDefaults(db, row, merged)
  const qrAmount = readNumber(steps.find(({ step }) => step === 'qr')?.fields?.totalAmount)
  const classification = classifyRow(db, row, qrAmount)
  row.notes = bracketedNotes(classification)
  recordRecognition(row, { steps, merged }, classification)
  const reason = pendingReasonText(classification, row, steps)
  return { ...hit, parsedData: row, parse_type: 'warning', parse_reason: reason }
}
