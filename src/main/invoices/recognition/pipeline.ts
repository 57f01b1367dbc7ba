/*
 * Takes one invoice file from its path to a stored row or a pending entry. A cached answer ends
 * the work early; otherwise the worker reads the file, and complete() decides what becomes of the
 * reading. The row inside that reading is one mutable object: defaults, bank details and the
 * recognition record are written into it step by step, so the order of the steps matters. On each
 * way out of complete(), record() runs before the row is handed to leavePending or
 * storeRecognizedInvoice.
 */
import { putNoteFirst } from '../../../shared/invoices/bank-defaults.ts'
import {
  type InvoiceImportClassification,
  isAutoSaveable,
  isPayeeMatched,
  pendingReasonText,
} from '../../../shared/invoices/classification.ts'
import type { InvoiceFileResult, PayeeMatchStatus } from '../../../shared/invoices/intake.ts'
import { uncalledPlatformStep } from '../../../shared/invoices/ocr-raw.ts'
import type { InvoiceProcessResult } from '../../../shared/invoices/parse.ts'
import { softDuplicateQueryOf } from '../../../shared/invoices/soft-duplicates.ts'
import { type Connection, getDatabase } from '../../app/database/index.ts'
import { digestOfFile } from '../../app/digests.ts'
import { runWhenFree } from '../../app/requests/index.ts'
import { findSoftDuplicate, isNamesake } from '../../reimbursement/index.ts'
import { lookupCached } from './cached.ts'
import { leavePending, storeRecognizedInvoice } from './outcomes.ts'
import {
  applyBankDefaults,
  bracketedNotes,
  classifyRow,
  matchPayeeBank,
  recordRecognition,
} from './prepare.ts'
import { InvoiceWorkerClient } from './worker-client.ts'

const worker = new InvoiceWorkerClient()

/** Reading may take minutes, so only the steps before and after it keep a sync waiting. */
export async function recognizeInvoiceFile(filePath: string): Promise<InvoiceFileResult> {
  const cached = await runWhenFree('登记发票', () => lookupCached(filePath))
  if (cached) return cached
  // Other work may run between the two turns, so complete() checks the file and looks for
  // duplicates afresh instead of relying on what the lookup saw.
  const read = await worker.process(filePath, 'process')
  return runWhenFree('登记发票', () => complete(read))
}

async function complete(read: InvoiceProcessResult): Promise<InvoiceFileResult> {
  const { filePath, fileHash, mismatchFields, invoiceData: row } = read
  // The reading carries the fingerprint of the bytes it was made from. Without this comparison,
  // fields of the old content could be stored with a file that has changed since.
  if (fileHash !== (await digestOfFile(filePath)))
    throw new Error('文件在识别期间被改动，请重新识别')
  // parsedData is the row itself, not a copy, so what later steps write into the row reaches the
  // pending entry too.
  const pending = { filePath, fileHash, mismatchFields, parsedData: row }
  if (read.whyUnfit) {
    record(read, '未触发')
    return leavePending({ ...pending, parseReason: read.whyUnfit })
  }
  const db = await getDatabase()
  // Has to come before the duplicate search, because it may fill in or respell the payee name in
  // the row from which the query is built.
  applyBankDefaults(db, row, read.parsedFields)

  const suspect = findSoftDuplicate(db, softDuplicateQueryOf(row))
  if (suspect) {
    row.dup_warning_id = suspect.id
    record(read, '疑似重复，未触发')
    // The short reason is kept with the pending file and comes back when the file is recognized
    // again; the long one answers this call.
    return leavePending(
      { ...pending, parseReason: `疑似重复(#${suspect.id})` },
      `疑似重复：收款人或销方、开票日期、金额与记录 #${suspect.id} 一致，请人工确认`,
    )
  }

  const payeeMatchStatus = fillBankOfPayee(db, read)
  // A credit note of -113.00 or an empty total fails the comparison and goes on to the general
  // classification, even if its structure was read well.
  if (read.structuredParseSucceeded && Number(row.total_amount) > 0) {
    record(read, 'OFD/PDF结构化已足够', classifyStructured(payeeMatchStatus))
    return storeRecognizedInvoice(filePath, row, 'OFD/PDF解析')
  }

  const classification = classifyRow(db, row, read.qrAmount)
  const { importStatus, ocrLevel } = classification
  putNoteFirst(row, bracketedNotes(classification))
  record(
    read,
    importStatus === 'NEED_PLATFORM_VERIFY' ? '平台查验待实现' : '未触发',
    classification,
  )
  // This check gets the row alone, so record() must have written the classification into it
  // before.
  if (!isAutoSaveable(row))
    return leavePending({
      ...pending,
      parseReason: pendingReasonText(classification, row, read.steps),
    })
  const label = importStatus === 'PENDING_PAYEE' ? '入库(待确认收款人)' : '自动入库'
  return storeRecognizedInvoice(filePath, row, ocrLevel + label)
}

/** By the payee alone: on an invoice issued by proxy, the seller is the tax office. */
function fillBankOfPayee(db: Connection, { invoiceData: row }: InvoiceProcessResult) {
  const { status, account } = matchPayeeBank(db, row.payee_name)
  if (isNamesake(db, row.payee_name)) return status
  // Values already in the row win; bank and account are filled independently. A namesake has
  // returned above with its status but without an account.
  if (account?.payee_bank) row.payee_bank ||= account.payee_bank
  if (account?.payee_account) row.payee_account ||= account.payee_account
  return status
}

function classifyStructured(payeeMatchStatus: PayeeMatchStatus): InvoiceImportClassification {
  const importStatus = isPayeeMatched(payeeMatchStatus) ? 'AUTO_LOCAL_VERIFIED' : 'PENDING_PAYEE'
  return { ocrLevel: 'L1', importStatus, amountSource: 'structured', payeeMatchStatus, notes: [] }
}

function record(
  { invoiceData, steps, parsedFields }: InvoiceProcessResult,
  whyNotVerified: string,
  classification?: InvoiceImportClassification,
) {
  // A new array leaves read.steps as the worker sent it, and that is what pendingReasonText
  // receives.
  const allSteps = [...steps, uncalledPlatformStep(whyNotVerified)]
  recordRecognition(invoiceData, { steps: allSteps, merged: parsedFields }, classification)
}
