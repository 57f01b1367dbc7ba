/** What recognition has learned: by path for the files that wait, by content for all. */

import { formatLocalDateTime } from '../../../shared/dates.ts'
import type { PendingFileItem, PendingInvoiceFile } from '../../../shared/invoices/intake.ts'
import { readInvoiceOcrRaw } from '../../../shared/invoices/ocr-raw.ts'
import type { ParsedInvoiceRow } from '../../../shared/invoices/parse.ts'
import { parseJsonList, parseJsonRecord } from '../../../shared/json.ts'
import { textOf } from '../../../shared/reimbursement/tables.ts'
import { now } from '../../app/clock.ts'
import { type Connection, getDatabase, insertRow, transact } from '../../app/database/index.ts'

/** Change it when files are read differently: what an older engine read is read again. */
export const OCR_ENGINE_VERSION = 'qr-pipeline-2026-12-26-v3-noocr'
/** Change it with the classification: older entries are classified again, without reading. */
export const RULE_VERSION = 'invoice-rules-2026-05-24-v3'

export type OcrResultCacheEntry = Omit<PendingFileItem, 'path'> & { ocr_raw?: string }

/**
 * The row as the tables hold it: `entryOf` renames the file columns and parses the two JSON texts.
 */
type StoredEntry = Omit<
  PendingFileItem,
  'path' | 'name' | 'size' | 'parsedData' | 'mismatch_fields'
> & {
  file_path: string
  file_name: string
  file_size: number
  parsed_data: string
  mismatch_fields: string
  ocr_raw?: string
}

/** Never fails: a file whose result was not kept is simply read again. */
export async function savePendingFile(file: PendingInvoiceFile) {
  try {
    await transact((db) => {
      // Deleting first leaves one row per path, however often a file is saved.
      db.run('DELETE FROM pending_files WHERE file_path = ?', [file.filePath])
      insertRow(db, 'pending_files', { file_path: file.filePath, ...columnsOf(file) })
      // Only a file with a result gets an entry by content, written in the same transaction as the
      // pending row.
      if (file.parsedData) saveOcrResultCache(db, file)
    })
  } catch (error) {
    console.error('[pendingFiles] 保存失败:', error)
  }
}

/**
 * Takes the caller's connection, so that the entry is written in the transaction that also stores
 * the pending file or the invoice. It replaces an earlier entry for the same content.
 */
export function saveOcrResultCache(db: Connection, file: PendingInvoiceFile) {
  if (!file.fileHash) return
  // This may be text already or still an object; only the object is turned into JSON, as text
  // would be quoted a second time.
  const ocrRaw = file.parsedData?.ocr_raw
  db.run('DELETE FROM ocr_result_cache WHERE file_hash = ?', [file.fileHash])
  insertRow(db, 'ocr_result_cache', {
    ...columnsOf(file),
    ocr_raw: typeof ocrRaw === 'string' ? ocrRaw : jsonOf(ocrRaw),
  })
}

export async function removePendingFileRecord(filePath: string) {
  try {
    await transact((db) => db.run('DELETE FROM pending_files WHERE file_path = ?', [filePath]))
  } catch (error) {
    // Logged and not thrown: `storeRecognizedInvoice` calls this when the invoice is already
    // stored, and a throw would report that as a failure.
    console.error('[pendingFiles] 删除失败:', error)
  }
}

/** The last saved first. */
export async function listPendingFiles(): Promise<PendingFileItem[]> {
  // Between rows with the same `updated_at`, the higher `id` comes first.
  return (await getDatabase())
    .all<StoredEntry>('SELECT * FROM pending_files ORDER BY updated_at DESC, id DESC')
    .map((stored) => ({ path: stored.file_path, ...entryOf(stored) }))
}

export function findPendingFile(db: Connection, filePath: string): OcrResultCacheEntry | undefined {
  const stored = db.get<StoredEntry>('SELECT * FROM pending_files WHERE file_path = ?', [filePath])
  return stored && entryOf(stored)
}

export function findOcrResultCache(db: Connection, hash: string): OcrResultCacheEntry | undefined {
  // `ocr_raw` is added because `reclassify` falls back on it when the row itself has none.
  const stored = db.get<StoredEntry>('SELECT * FROM ocr_result_cache WHERE file_hash = ?', [hash])
  return stored && { ...entryOf(stored), ocr_raw: stored.ocr_raw }
}

/** The newest invoice that has this very file, as if it were an entry. */
export function findInvoiceOcrResultCache(
  db: Connection,
  hash: string,
): OcrResultCacheEntry | undefined {
  const sql = 'SELECT * FROM invoice WHERE file_hash = ? ORDER BY id DESC'
  const invoice = db.get<ParsedInvoiceRow>(sql, [hash])
  if (!invoice) return undefined
  // The copied row still has the invoice's id and reimbursement columns; `asNewInvoice` takes them
  // out before the row serves another file.
  return {
    name: textOf(invoice.file_path || invoice.invoice_no),
    size: 0,
    file_hash: hash,
    ocr_engine_version: '',
    rule_version: '',
    parse_type: 'warning',
    parse_reason: `命中已入库发票缓存（记录 #${invoice.id}）`,
    parse_detail: '',
    parsedData: { ...invoice },
    mismatch_fields: columnListOf(textOf(invoice.mismatch_fields)),
  }
}

/**
 * Versions come from the file, else from its `ocr_raw`, else from the constants. A result whose
 * `ocr_raw` names an older rule version thus keeps it when saved without one of its own, and
 * `hitOf` will classify it anew instead of taking it for current.
 */
function columnsOf(file: PendingInvoiceFile) {
  const versions = readInvoiceOcrRaw(file.parsedData?.ocr_raw)?.versions
  return {
    file_name: file.fileName ?? '',
    file_size: file.fileSize ?? 0,
    file_hash: file.fileHash ?? '',
    ocr_engine_version: file.ocrEngineVersion || versions?.ocrEngineVersion || OCR_ENGINE_VERSION,
    rule_version: file.ruleVersion || versions?.ruleVersion || RULE_VERSION,
    parse_type: file.parseType || 'warning',
    parse_reason: file.parseReason ?? '',
    parse_detail: file.parseDetail ?? '',
    parsed_data: jsonOf(file.parsedData),
    mismatch_fields: Array.isArray(file.mismatchFields) ? jsonOf(file.mismatchFields) : '',
    updated_at: formatLocalDateTime(now()),
  }
}

/**
 * Text that yields no record becomes null, which `hitOf` treats as no hit.
 */
function entryOf(stored: StoredEntry): Omit<PendingFileItem, 'path'> {
  return {
    name: stored.file_name,
    size: stored.file_size,
    file_hash: stored.file_hash,
    ocr_engine_version: stored.ocr_engine_version,
    rule_version: stored.rule_version,
    parse_type: stored.parse_type,
    parse_reason: stored.parse_reason,
    parse_detail: stored.parse_detail,
    parsedData: (parseJsonRecord(stored.parsed_data) as ParsedInvoiceRow | undefined) ?? null,
    mismatch_fields: columnListOf(stored.mismatch_fields),
  }
}

/**
 * Null means that no list was kept, which differs from an empty one: `[]` is stored as the text
 * "[]" and comes back as a list without items.
 */
function columnListOf(json: string): string[] | null {
  return json ? parseJsonList(json).map(String) : null
}

/**
 * Null, undefined, 0 and false become blank text; an empty object or list is truthy and is written
 * out.
 */
function jsonOf(value: unknown): string {
  return value ? JSON.stringify(value) : ''
}
