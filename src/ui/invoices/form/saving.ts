/*
 * Saves the invoice form as a change to a stored invoice or as a new one, and reports the outcome
 * by a toast and the returned word. An edit sends only the changed columns along with the values
 * they had at opening, and newer stored values refuse it. A new invoice goes through
 * insertInvoice(), whose outcome decides what becomes of the source file. Where either succeeds,
 * tidyUp() names the file, has the account remembered and removes the bank tags from the notes.
 */
import { changedFields, describeNewerFields, fieldsOf } from '../../../shared/form-changes.ts'
import { BANK_CHECK_TAG } from '../../../shared/invoices/bank-defaults.ts'
import {
  blankInvoiceRecord,
  type InvoiceRecord,
  withoutAmountNote,
  withoutBankTags,
} from '../../../shared/invoices/form-record.ts'
import {
  DUPLICATE_LAYER_LABELS,
  type InvoiceDuplicateMatch,
} from '../../../shared/invoices/intake.ts'
import { reimbursementColumnLabel } from '../../../shared/reimbursement/column-labels.ts'
import { SET_BY_BATCHES } from '../../../shared/reimbursement/ledger.ts'
import { type ConfirmedPart, type TableRow, textOf } from '../../../shared/reimbursement/tables.ts'
import { api } from '../../bridge.ts'
import { showToast } from '../../kit/index.ts'
import { reasonOf } from '../../reimbursement/index.ts'
import type { PendingInvoiceFiles } from '../pending/files.ts'
import { answerOf, quietly } from '../requests.ts'
import { insertInvoice, knownNumberRefusal, nameFileAfterInvoice } from '../storing.ts'

export interface InvoiceOrigin {
  /** Of the invoice that is edited. */
  id?: number
  /** That invoice as the form knows it; a saving is made over this or not at all. */
  stored?: TableRow
  /** The file of the import folder from which a new invoice comes. */
  sourceFile?: string
}

/** Tells the user how it went. */
export async function saveInvoiceForm(
  pending: PendingInvoiceFiles,
  record: InvoiceRecord,
  origin: InvoiceOrigin,
): Promise<'saved' | 'duplicate' | 'refused'> {
  const { id, stored = {}, sourceFile = '' } = origin
  if (id !== undefined) {
    // The form's record began with the same function, so the two are compared in the same shape.
    const before = blankInvoiceRecord(stored)
    // A changed amount counts as checked, and the note that asked for the check goes with it.
    const isAmountCorrected = record.pay_amount !== before.pay_amount
    const values = isAmountCorrected
      ? { ...record, notes: withoutAmountNote(textOf(record.notes)) }
      : record
    const changes = changedFields(before, values)
    // `sync_uid` is included because the number of a deleted invoice can be given to another one,
    // which must not receive this edit.
    const opened = fieldsOf(stored, [...Object.keys(changes), 'sync_uid'])
    // Spread last, so that the columns set by batches go out as they were opened and not as the
    // form has them.
    const patch = { ...changes, ...fieldsOf(stored, SET_BY_BATCHES) }
    const answer = await answerOf(api.crud.update('invoice', id, patch, opened))
    if (!answer.success) return refuse(`更新失败: ${reasonOf(answer.error)}`)
    if (answer.newer) {
      // The newer values become the base. The first press only reports them; a second one saves
      // over them.
      origin.stored = { ...stored, ...answer.newer }
      return refuse(describeNewerFields(answer.newer, reimbursementColumnLabel))
    }
    // An edit of the summary alone confirms nothing, so an older account does not replace a newer
    // one in the dictionary.
    const isAccountConfirmed =
      'payee_account' in changes || textOf(stored.notes).includes(BANK_CHECK_TAG)
    const isBankConfirmed = 'payee_bank' in changes
    await tidyUp(id, values, isAccountConfirmed ? 'account' : isBankConfirmed ? 'bank' : undefined)
    showToast('success', '更新成功')
    return 'saved'
  }

  const insertion = await insertInvoice(record, sourceFile)
  switch (insertion.outcome) {
    case 'not-archived':
      return refuse(`归档失败: ${reasonOf(insertion.error)}`)
    case 'refused':
      return refuse(describeRefusal(insertion.error))
    case 'duplicate':
      await pending.setAsideDuplicate(sourceFile, describeDuplicate(insertion))
      return 'duplicate'
    case 'stored':
      // Not before the invoice is stored: after a refusal the file must still be in the import
      // folder.
      if (sourceFile) await pending.removeRegisteredFile(sourceFile)
      await tidyUp(insertion.id, insertion.invoice, 'account')
      showToast('success', '新增成功')
      return 'saved'
  }
}

/** The invoice is stored; nothing that fails here is worth a word. */
async function tidyUp(id: number, invoice: InvoiceRecord, confirmed?: ConfirmedPart) {
  await nameFileAfterInvoice(invoice)
  if (!invoice.payee_bank && !invoice.payee_account) return
  const { payee_name, payee_bank, payee_account, payee_type } = invoice
  const payee = { payee_name, payee_bank, payee_account, payee_type }
  await quietly(api.reimbursement.rememberAccount(payee, confirmed))
  const notes = withoutBankTags(textOf(invoice.notes))
  if (notes !== textOf(invoice.notes))
    await quietly(api.crud.update('invoice', id, { notes }, { notes: invoice.notes }))
}

function describeRefusal(error: string): string {
  const heading = error.includes('UNIQUE') ? '新增失败（唯一约束冲突）' : '新增失败'
  return knownNumberRefusal(error) ?? `${heading}: ${reasonOf(error)}`
}

function describeDuplicate({ layer, existing }: InvoiceDuplicateMatch): string {
  const rule = DUPLICATE_LAYER_LABELS[layer]
  return `已存在重复发票（按${rule}匹配 → 记录 #${existing.id}，票号 ${existing.invoice_no || '空'}）`
}

function refuse(message: string) {
  showToast('error', message)
  return 'refused' as const
}
