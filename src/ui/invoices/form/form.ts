/** The form in which one invoice is entered, completed after recognition, or edited. */

import { computed, reactive, ref, shallowRef } from 'vue'
import { normalizeAccount, normalizeNameKey } from '../../../shared/identity.ts'
import {
  blankInvoiceRecord,
  type InvoiceRecord,
  prepareInvoiceRecord,
} from '../../../shared/invoices/form-record.ts'
import { coerceInvoiceDate } from '../../../shared/invoices/invoice-date.ts'
import type { FieldConflictRow } from '../../../shared/invoices/parse-state.ts'
import { softDuplicateQueryOf } from '../../../shared/invoices/soft-duplicates.ts'
import { changeSubject } from '../../../shared/invoices/subjects.ts'
import { parseJsonList } from '../../../shared/json.ts'
import {
  type BankAccount,
  type StoredRow,
  type TableRow,
  textOf,
} from '../../../shared/reimbursement/tables.ts'
import { showToast, useDeed } from '../../kit/index.ts'
import { trackAccountHolder } from '../account-holder.ts'
import { useDuplicateHint } from '../duplicates/hint.ts'
import type { PendingInvoiceFiles } from '../pending/files.ts'
import type { InvoiceRegister } from '../register.ts'
import { type InvoiceOrigin, saveInvoiceForm } from './saving.ts'

export type InvoiceForm = ReturnType<typeof useInvoiceForm>

interface Opening extends InvoiceOrigin {
  conflicts?: FieldConflictRow[]
  /** The columns on which the sources disagreed. */
  marks?: unknown[]
}

/**
 * The three ways in, openNew(), openInvoice() and openFile(), all pass through open(), which
 * replaces the record and its origin together. Saving reads both, so they must always belong to
 * the same invoice.
 */
export function useInvoiceForm(register: InvoiceRegister, pending: PendingInvoiceFiles) {
  const isOpen = ref(false)
  const record = ref<InvoiceRecord>(blankInvoiceRecord())
  const opening = shallowRef<Opening>({})
  /** Rises with each record, so that the fields begin afresh. */
  const serial = ref(0)
  // A file that still lies in the import folder goes before the path in the record.
  const filePath = computed(() => opening.value.sourceFile || textOf(record.value.file_path))
  const accountHolder = trackAccountHolder()
  /** The dictionary's row from which the account was filled in. */
  const filledFrom = shallowRef<BankAccount>()
  /** A part of a name finds others too, and 王芳芳 is not 王芳. */
  const otherHolder = computed(() => {
    const { payee_name, payee_account } = record.value
    const { payee_name: holder, payee_account: account } = filledFrom.value ?? {}
    const isOther = normalizeNameKey(holder) !== normalizeNameKey(payee_name)
    // Once the account number is edited it no longer equals the one filled in, and the holder's
    // name disappears. With nothing filled in, `account` is undefined and the result is empty as
    // well.
    const isHis = account && normalizeAccount(account) === normalizeAccount(payee_account)
    return isHis && isOther ? textOf(holder) : ''
  })
  // Outlives the closing of the form, so that the next new invoice starts with the subject saved
  // last.
  let lastSavedSubject = ''

  // The coerced date stands after the spread in order to replace the typed one, which may be
  // 20240315 for 2024-03-15. A date that cannot be read leaves the query without one, and check()
  // then asks nothing.
  const duplicates = useDuplicateHint(() => ({
    ...softDuplicateQueryOf(record.value, opening.value.id),
    invoiceDate: coerceInvoiceDate(record.value.invoice_date, new Date()),
  }))

  function openNew() {
    open({}, {})
    chooseSubject(lastSavedSubject)
  }

  function openInvoice(invoice: StoredRow) {
    open(invoice, { id: invoice.id, stored: invoice })
  }

  function openFile(sourceFile: string, parsed: TableRow, conflicts?: FieldConflictRow[]) {
    const stored: unknown = parsed.mismatch_fields
    // The list may arrive as an array or as JSON text. The record gets it as text, the opening as
    // a list.
    const marks = Array.isArray(stored) ? stored : parseJsonList(textOf(stored))
    open({ ...parsed, mismatch_fields: JSON.stringify(marks) }, { sourceFile, conflicts, marks })
  }

  function open(values: TableRow, how: Opening) {
    // The new object also tells fillBank() that an answer still under way belongs to an earlier
    // record.
    record.value = blankInvoiceRecord(values)
    accountHolder.remember(record.value)
    filledFrom.value = undefined
    opening.value = how
    serial.value += 1
    // Also ends a check begun for the previous record, whose hint would otherwise appear beside
    // this one.
    duplicates.clear()
    isOpen.value = true
  }

  function chooseSubject(subject: string) {
    const { reimbursement_subject, summary } = record.value
    // Read before the record is changed, because changeSubject() gets the old subject together
    // with the old summary. A summary such as 买粉笔 survives the change to another subject.
    const before = { subject: textOf(reimbursement_subject), summary: textOf(summary) }
    const after = changeSubject(register.subjects, before, subject)
    record.value.reimbursement_subject = subject
    record.value.summary = after.summary
    record.value.dept_eco_class = after.deptEcoClass
  }

  function leaveDate() {
    const typed = record.value.invoice_date
    record.value.invoice_date = coerceInvoiceDate(typed, new Date()) ?? typed
    void duplicates.check()
  }

  const saving = useDeed('保存失败', async (next: 'close' | 'new') => {
    if (!isOpen.value) return
    const prepared = prepareInvoiceRecord(record.value, new Date())
    if (!('invoice' in prepared)) return showToast('warning', prepared.objection)
    // The opening is passed as the object itself: when the database has newer values,
    // saveInvoiceForm() replaces its `stored`, and the next press saves over those.
    const outcome = await saveInvoiceForm(pending, prepared.invoice, opening.value)
    // The form stays open with everything that was typed.
    if (outcome === 'refused') return
    if (outcome === 'saved') lastSavedSubject = textOf(prepared.invoice.reimbursement_subject)
    // A duplicate closes the form even when another new invoice was asked for.
    if (outcome === 'saved' && next === 'new') openNew()
    else isOpen.value = false
    void register.refresh()
  })

  return reactive({
    isOpen,
    record,
    opening,
    serial,
    filePath,
    duplicates,
    accountHolder,
    filledFrom,
    otherHolder,
    saving,
    openNew,
    openInvoice,
    openFile,
    chooseSubject,
    leaveDate,
  })
}
