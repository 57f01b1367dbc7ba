/** What the user can have done with a waiting file. */

import {
  applyParsedInvoiceDefaults,
  settleInvoicePayee,
} from '../../../shared/invoices/bank-defaults.ts'
import { blankInvoiceRecord, type InvoiceRecord } from '../../../shared/invoices/form-record.ts'
import type { InvoiceParseResult } from '../../../shared/invoices/parse.ts'
import {
  buildFieldConflictRows,
  buildPendingParseState,
  type FieldConflictRow,
  failedParseState,
  missingForRegistration,
  type PendingParseState,
  recordOfParseResult,
} from '../../../shared/invoices/parse-state.ts'
import { api } from '../../bridge.ts'
import { showToast } from '../../kit/index.ts'
import { reasonOf } from '../../reimbursement/index.ts'
import type { InvoiceForm } from '../form/form.ts'
import type { InvoiceRegister } from '../register.ts'
import { answerOf, quietly, searchAccountsToFill } from '../requests.ts'
import { insertInvoice, nameFileAfterInvoice } from '../storing.ts'
import type { PendingFileEntry, PendingInvoiceFiles } from './files.ts'

/**
 * What one parse comes to. After a failed parse the record is a blank one, so the form can be
 * opened without a special case.
 */
interface Reading {
  /** Absent when the parse failed. */
  result?: InvoiceParseResult
  record: InvoiceRecord
  conflicts: FieldConflictRow[]
  state: PendingParseState
}

/**
 * A file that already carries parsedData goes straight to the form. Any other is parsed first: a
 * record with no conflicts and nothing missing is stored at once, and the rest are kept on their
 * entry and shown in the form.
 */
export async function handlePendingFile(
  page: { register: InvoiceRegister; pending: PendingInvoiceFiles; form: InvoiceForm },
  file: PendingFileEntry,
) {
  const { register, pending, form } = page
  if (file.parsedData) return form.openFile(file.path, file.parsedData)
  const reading = await readPendingFile(pending, file)
  if (!reading) return

  const { record, conflicts } = reading
  const isComplete = !conflicts.length && !missingForRegistration(record).length
  // A false answer means the insertion came out as neither stored nor duplicate. Control then
  // falls through to the manual path, as for an incomplete record.
  if (isComplete && (await autoSavePendingInvoice(pending, file, record))) return register.refresh()

  // This comes before the look at the form, so the reading is kept even when the form is taken.
  // The next call then finds parsedData on the entry and need not parse again.
  await keepReading(pending, file, reading)
  // The user has begun another invoice meanwhile.
  if (form.isOpen) return
  form.openFile(file.path, record, conflicts)
  if (conflicts.length) showToast('warning', '存在字段冲突，请核对红框字段后保存')
  else if (!record.invoice_no && !record.total_amount && !record.seller_name)
    showToast('info', '未能自动识别关键信息，请手工录入')
}

/** Nothing when an invoice has this very file already; it is then set aside. */
export async function readPendingFile(
  pending: PendingInvoiceFiles,
  { path }: PendingFileEntry,
): Promise<Reading | undefined> {
  const answer = await answerOf(api.invoice.parseFile(path))
  if (!answer.success)
    return { record: blankInvoiceRecord(), conflicts: [], state: failedParseState(answer.error) }
  if ('duplicate' in answer.data) {
    const { id, invoice_no } = answer.data.existing
    // Passing a finding makes setAsideDuplicate name the invoice in its notice. With id 12 and an
    // empty number it reads “记录 #12，发票号 空”.
    const finding = `此文件已识别过（记录 #${id}，发票号 ${invoice_no || '空'}）`
    await pending.setAsideDuplicate(path, finding)
    return undefined
  }

  const result = answer.data
  const record = recordOfParseResult(result)
  const accounts = await searchAccountsToFill(settleInvoicePayee(record, result.fields))
  // The accounts reach the outcome only through this call, whose return value is dropped. The
  // state is built from the record afterwards, so moving that step up would leave the defaults out
  // of it.
  applyParsedInvoiceDefaults(record, result.fields, accounts)
  const conflicts = buildFieldConflictRows(result.mismatch)
  return { result, record, conflicts, state: buildPendingParseState(path, result, record) }
}

export async function keepReading(
  pending: PendingInvoiceFiles,
  { path }: PendingFileEntry,
  { record, conflicts, state }: Reading,
) {
  // Answers with the changed entry, whose name, size and hash the save below needs, or with
  // undefined when no entry has this path.
  const file = pending.updatePendingFile(path, { ...state, parsedData: record })
  // The queue has dealt with it meanwhile.
  if (!file) return
  await quietly(
    api.invoice.savePendingFileState({
      filePath: path,
      fileName: file.name,
      fileSize: file.size,
      fileHash: file.file_hash,
      parseType: state.parse_type,
      parseReason: state.parse_reason,
      parseDetail: state.parse_detail,
      parsedData: record,
      mismatchFields: conflicts.map(({ field }) => field),
    }),
  )
}

/** Into the archive's trash. Answers whether it is gone; if not, its entry says why. */
export async function deletePendingFile(pending: PendingInvoiceFiles, file: PendingFileEntry) {
  const answer = await answerOf(api.invoice.deleteFile(file.path))
  // A missing entry has only its record left, so a failed deletion does not keep it in the list.
  if (answer.success || file.missing) {
    await pending.removePendingFile(file.path)
    return true
  }
  const deletionFailure = reasonOf(answer.error)
  pending.updatePendingFile(file.path, { deletionFailure })
  showToast('error', deletionFailure)
  return false
}

export async function deleteSelectedFiles(pending: PendingInvoiceFiles) {
  let count = 0
  // The loop walks the array it took at the start, so entries that leave the list meanwhile are
  // not skipped over. If the second of three deletions fails, the count is 2, and the failed entry
  // stays with its reason but loses its tick.
  for (const file of pending.selectedFiles) if (await deletePendingFile(pending, file)) count += 1
  pending.clearPendingSelection()
  if (count) showToast('success', `已删除 ${count} 个文件`)
}

/** Answers whether the file is dealt with. */
async function autoSavePendingInvoice(
  pending: PendingInvoiceFiles,
  { path }: PendingFileEntry,
  record: InvoiceRecord,
): Promise<boolean> {
  const insertion = await insertInvoice(record, path)
  if (insertion.outcome === 'duplicate') {
    // No finding is passed, so the user hears of this duplicate only if setting it aside fails.
    await pending.setAsideDuplicate(path)
    return true
  }
  // The file keeps its entry unless its invoice is stored or turns out to be a duplicate.
  if (insertion.outcome !== 'stored') return false
  await nameFileAfterInvoice(insertion.invoice)
  await pending.removeRegisteredFile(path)
  return true
}
