/** A recognised file is stored, set aside as a duplicate, or left waiting for the user. */

import path from 'node:path'
import {
  DUPLICATE_LAYER_LABELS,
  type InvoiceDuplicateMatch,
  type InvoiceFileResult,
  type PendingInvoiceFile,
} from '../../../shared/invoices/intake.ts'
import type { ParsedInvoiceRow } from '../../../shared/invoices/parse.ts'
import type { StoredRow } from '../../../shared/reimbursement/tables.ts'
import { messageOf } from '../../../shared/text.ts'
import { transact } from '../../app/database/index.ts'
import { repos } from '../../reimbursement/index.ts'
import { archiveAndRename, discardCopy } from '../archive.ts'
import { quarantineFile, sizeOfFile } from '../watch-files.ts'
import { removePendingFileRecord, saveOcrResultCache, savePendingFile } from './caches.ts'

/**
 * The archive copy comes first, then the rows in one transaction, and the source goes last: until
 * the invoice is stored, a failure leaves the file where it was.
 */
export async function storeRecognizedInvoice(
  filePath: string,
  row: ParsedInvoiceRow,
  sourceLabel: string,
): Promise<InvoiceFileResult> {
  const { hash, duplicate, archivedPath } = await archiveAndRename(
    filePath,
    { qrRaw: row.qr_raw, invoiceNo: row.invoice_no, invoiceCode: row.invoice_code },
    { invoiceDate: row.invoice_date, invoiceNo: row.invoice_no, sellerName: row.seller_name },
  )
  if (duplicate) return setAsideAsDuplicate(filePath, duplicate)

  const reason = `已自动入库（${sourceLabel}）`
  // The row is spread first, so that the path, hash and verification set here replace what a
  // cached row brought along.
  const invoice = {
    ...row,
    file_path: archivedPath,
    file_hash: hash,
    verify_status: 'auto',
    verify_source: sourceLabel,
  }
  const invoiceData = await transact((db) => {
    const id = repos.invoice.insert(db, invoice)
    // Kept under the hash of the archived content, so that the same file turning up again is found
    // without being read.
    saveOcrResultCache(db, {
      filePath: archivedPath,
      fileName: path.basename(archivedPath),
      fileSize: sizeOfFile(archivedPath),
      fileHash: hash,
      parseType: 'success',
      parseReason: reason,
      parsedData: invoice,
    })
    return repos.invoice.findById(db, id) as StoredRow
  }).catch((cause) => {
    // No invoice points to the copy after a failure, so it goes; the source has not been touched
    // yet.
    discardCopy(archivedPath)
    throw new Error(`入库失败：${messageOf(cause)}`, { cause })
  })
  // A file that is open elsewhere stays, and is known as a duplicate when its turn comes again.
  discardCopy(filePath)
  // The file is dealt with, and its entry would otherwise stay in the list of waiting files.
  await removePendingFileRecord(filePath)
  return { filePath, status: 'auto-saved', reason, invoiceId: invoiceData.id, invoiceData }
}

/**
 * `reason` is what the caller is told; it can differ from the `parseReason` that is saved with the
 * file.
 */
export async function leavePending(
  file: PendingInvoiceFile & { parsedData: ParsedInvoiceRow; parseReason: string },
  reason = file.parseReason,
): Promise<InvoiceFileResult> {
  const { filePath, parsedData, mismatchFields } = file
  // `file` is spread last, so a name or size that the caller supplies wins over the ones worked
  // out here.
  await savePendingFile({
    fileName: path.basename(filePath),
    fileSize: sizeOfFile(filePath),
    ...file,
  })
  return {
    filePath,
    status: 'manual-needed',
    reason,
    parsedData,
    mismatchFields: mismatchFields ?? [],
  }
}

function setAsideAsDuplicate(
  filePath: string,
  { layer, existing: { id } }: InvoiceDuplicateMatch,
): InvoiceFileResult {
  // Quarantine comes before the answer: if it throws, nobody is told that the file was set aside.
  quarantineFile(filePath)
  const reason = `已存在重复发票（按${DUPLICATE_LAYER_LABELS[layer]}匹配 → #${id}）`
  return { filePath, status: 'duplicate', reason, duplicateOf: { id, layer } }
}
