/*
 * Keeps a batch entry in which several invoices share one payee, and stores them one by one. Each
 * row is a reactive object with its own key, error and duplicate hint, while the payee is held
 * once for all of them. Saving validates all rows first, then inserts those without a `savedId`
 * and writes either the new id or the reason of the refusal into the row. A second saving
 * therefore tries only what is left.
 */
import { computed, reactive, ref, shallowRef } from 'vue'
import {
  amountOfEntryRow,
  type BatchEntryPayee,
  type BatchEntryRow,
  buildBatchEntryInvoiceRecord,
  EMPTY_BATCH_ENTRY_ROW,
  validateBatchEntryRows,
} from '../../../shared/invoices/batch-entry.ts'
import { coerceInvoiceDate } from '../../../shared/invoices/invoice-date.ts'
import { changeSubject } from '../../../shared/invoices/subjects.ts'
import { sumMoney } from '../../../shared/money.ts'
import { type AccountSubject, type TableRow, textOf } from '../../../shared/reimbursement/tables.ts'
import { api } from '../../bridge.ts'
import { errorMessage, showToast, useDeed } from '../../kit/index.ts'
import { trackAccountHolder } from '../account-holder.ts'
import { useDuplicateHint } from '../duplicates/hint.ts'
import { answerOf } from '../requests.ts'
import { knownNumberRefusal } from '../storing.ts'

export interface EntryRow extends BatchEntryRow {
  key: number
  error: string
  duplicates: ReturnType<typeof useDuplicateHint>
}

export function useBatchEntry(onSaved: () => void) {
  const payee = ref(payeeOf({}))
  // A shallow ref notices only a new array, so adding and removing replace the list. The rows are
  // reactive themselves, and typing in them still updates the total.
  const rows = shallowRef<EntryRow[]>([])
  const savedCount = computed(() => rows.value.filter(({ savedId }) => savedId).length)
  const total = computed(() => sumMoney(rows.value.map((row) => amountOfEntryRow(row) ?? 0)))
  const accountHolder = trackAccountHolder()
  // Not reset by begin(), so that a key is not used again for another row.
  let lastKey = 0

  function begin(initial: TableRow) {
    takePayee(initial)
    rows.value = []
    addRow()
  }

  function takePayee(values: TableRow) {
    payee.value = payeeOf(values)
    accountHolder.remember(payee.value)
  }

  function leavePayee() {
    accountHolder.dropForeignAccount(payee.value)
  }

  function addRow() {
    // The callback names `row` before its declaration. That works because it is not called until
    // check() runs, when the row exists.
    const duplicates = useDuplicateHint(() => ({
      payeeName: payee.value.payee_name,
      invoiceNo: row.invoice_no,
      invoiceDate: coerceInvoiceDate(row.invoice_date, new Date()),
      payAmount: amountOfEntryRow(row),
    }))
    lastKey += 1
    const row: EntryRow = reactive({
      ...EMPTY_BATCH_ENTRY_ROW,
      key: lastKey,
      error: '',
      duplicates,
    })
    rows.value = [...rows.value, row]
  }

  function removeRow(row: EntryRow) {
    rows.value = rows.value.filter(({ key }) => key !== row.key)
  }

  const saving = useDeed('保存失败', async () => {
    if (!payee.value.payee_name.trim())
      return showToast('warning', '请先填写收款人：这一批发票共用同一个收款人')
    const errors = validateBatchEntryRows(rows.value, new Date())
    // Every row gets its entry, also one without an objection, which wipes the message of an
    // earlier attempt.
    for (const [index, row] of rows.value.entries()) row.error = errors[index]
    if (errors.some(Boolean)) return showToast('warning', '请补齐或修正标记的行')

    const savedBefore = savedCount.value
    await saveUnsavedBatchRows(payee.value, rows.value)
    // Of three rows, one saved earlier, one saved now and one refused give 2 - 1 = 1 stored and 3
    // - 2 = 1 left.
    const [stored, left] = [savedCount.value - savedBefore, rows.value.length - savedCount.value]
    if (stored) onSaved()
    if (left) showToast('warning', `本次已保存 ${stored} 张，另有 ${left} 张未保存，请查看行内提示`)
    else showToast('success', `已保存全部 ${rows.value.length} 张发票`)
  })

  return reactive({
    payee,
    rows,
    savedCount,
    total,
    saving,
    begin,
    takePayee,
    leavePayee,
    addRow,
    removeRow,
  })
}

export function leaveAmount(row: EntryRow) {
  // 12.3 becomes 12.30; text that gives no amount stays as it was typed.
  row.amountText = amountOfEntryRow(row)?.toFixed(2) ?? row.amountText
  void row.duplicates.check()
}

export function leaveDate(row: EntryRow) {
  row.invoice_date = coerceInvoiceDate(row.invoice_date, new Date()) ?? row.invoice_date
  void row.duplicates.check()
}

export function applySubjectToInvoiceRow(
  row: EntryRow,
  subject: string,
  subjects: readonly AccountSubject[],
) {
  const before = { subject: row.reimbursement_subject, summary: row.summary }
  const { summary, deptEcoClass } = changeSubject(subjects, before, subject)
  Object.assign(row, { reimbursement_subject: subject, summary, dept_eco_class: deptEcoClass })
}

async function saveUnsavedBatchRows(payee: BatchEntryPayee, rows: readonly EntryRow[]) {
  for (const row of rows.filter(({ savedId }) => !savedId)) {
    const invoice = buildBatchEntryInvoiceRecord(payee, row, new Date())
    const answer = await answerOf(api.crud.insert('invoice', invoice))
    // The id takes the row out of the next saving and raises `savedCount`.
    if (answer.success) row.savedId = answer.data
    else row.error = knownNumberRefusal(answer.error) ?? errorMessage(answer.error, '保存失败')
  }
}

function payeeOf(values: TableRow): BatchEntryPayee {
  return {
    payee_name: textOf(values.payee_name),
    payee_bank: textOf(values.payee_bank),
    payee_account: textOf(values.payee_account),
  }
}
