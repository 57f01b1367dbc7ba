/** 执行报账: the ticked invoices become lines, the lines a prepared package, and that a batch. */

import { reactive, ref, shallowRef } from 'vue'
import { formatLocalDate } from '../../../shared/dates.ts'
import {
  type BankMap,
  bankNeedsChecking,
  remainingAmountOf,
} from '../../../shared/invoices/rows.ts'
import { changeSubject, findSubject, summaryOfSubject } from '../../../shared/invoices/subjects.ts'
import {
  type BatchLineTexts,
  type BatchOverrides,
  MAX_BATCH_LINES,
  type PreparedBatch,
} from '../../../shared/reimbursement/batches.ts'
import { lineTextsOf } from '../../../shared/reimbursement/ledger.ts'
import {
  type AccountSubject,
  type StoredRow,
  textOf,
} from '../../../shared/reimbursement/tables.ts'
import { api } from '../../bridge.ts'
import { errorMessage, showToast, useDeed } from '../../kit/index.ts'
import { loadReimbursementPrintSettings, reasonOf } from '../../reimbursement/index.ts'
import type { InvoiceRegister } from '../register.ts'
import { answerOf } from '../requests.ts'
import { confirmRepeats } from './repeats.ts'

export interface BatchLine extends BatchLineTexts {
  id: number
  syncUid: string
  /** Of this reimbursement; absent while its box is empty. */
  amount?: number | null
  reimbursedAmount: number
  remainingAmount: number
  /** Marked as in the list of invoices. */
  isAccountDoubtful: boolean
}

/** The report with what it was prepared from: exactly that is confirmed. */
type BatchPackage = PreparedBatch & { ids: number[]; overrides: BatchOverrides }

const MAPPING_NOTE_SHOWN_MS = 6000

export function useBatchReimbursement(register: InvoiceRegister) {
  const isOpen = ref(false)
  const date = ref('')
  const lines = ref<BatchLine[]>([])
  const prepared = shallowRef<BatchPackage>()

  const opening = useDeed('执行报账失败', async () => {
    const invoices = register.selected
    if (invoices.length > MAX_BATCH_LINES)
      return showToast('warning', `单次报账最多${MAX_BATCH_LINES}行，请拆分批次`)
    if (!(await confirmRepeats(invoices))) return
    date.value = formatLocalDate(new Date())
    prepared.value = undefined
    lines.value = invoices.map((invoice) => lineOf(invoice, register.banks))
    for (const line of lines.value) applyBatchRowSubject(line, line.reimbursementSubject)
    isOpen.value = true
    void loadReimbursementPrintSettings()
  })

  function applyBatchRowSubject(line: BatchLine, subject: string) {
    if (!findSubject(register.subjects, subject)) return
    const before = { subject: line.reimbursementSubject, summary: line.summary }
    Object.assign(line, changeSubject(register.subjects, before, subject))
    line.reimbursementSubject = subject
  }

  function removeLine({ id }: BatchLine) {
    lines.value = lines.value.filter((line) => line.id !== id)
    register.selected = register.selected.filter((invoice) => invoice.id !== id)
    isOpen.value = lines.value.length > 0
    showToast('info', isOpen.value ? '已移出本次报账' : '本次报账已没有发票')
  }

  const preparing = useDeed('生成报账表失败', async () => {
    if (!lines.value.length) return
    if (!date.value) return showToast('warning', '请选择报账日期')
    const bare = lines.value.find((line) => !line.reimbursementSubject)
    if (bare)
      return showToast(
        'warning',
        `请先选择记账科目：${bare.payeeName || bare.invoiceNo || bare.id}`,
      )

    const ids = lines.value.map(({ id }) => id)
    const overrides = overridesOf(lines.value, register.subjects)
    const answer = await answerOf(api.reimbursement.prepareBatchPackage(ids, date.value, overrides))
    if (!answer.success) return showToast('error', `生成报账表失败: ${reasonOf(answer.error)}`)
    prepared.value = { ...answer.data, ids, overrides }
    for (const note of answer.data.mappingNotes) showToast('info', note, MAPPING_NOTE_SHOWN_MS)
  })

  const confirming = useDeed('报账入库失败', async () => {
    if (!prepared.value || !isOpen.value) return
    const { ids, date, batchNo, overrides, importPath, reportFingerprint } = prepared.value
    const proof = { importPath, reportFingerprint }
    const answer = await answerOf(
      api.reimbursement.confirmBatch(ids, date, batchNo, overrides, proof),
    )
    if (!answer.success)
      return showToast('error', `报账入库失败: ${errorMessage(answer.error, '未知错误')}`)
    showToast('success', `批次 ${answer.data.batchNo} 已入库；未报完的发票继续保留在待报发票中`)
    isOpen.value = false
    register.selected = []
    await register.refresh()
  })

  return reactive({
    isOpen,
    date,
    lines,
    prepared,
    preparing,
    opening,
    confirming,
    applyBatchRowSubject,
    removeLine,
  })
}

function lineOf(invoice: StoredRow, banks: BankMap): BatchLine {
  return {
    ...lineTextsOf(invoice),
    id: invoice.id,
    syncUid: textOf(invoice.sync_uid),
    payeeName: textOf(invoice.payee_name || invoice.seller_name),
    amount: remainingAmountOf(invoice),
    reimbursedAmount: Number(invoice.reimbursed_amount ?? 0),
    remainingAmount: remainingAmountOf(invoice),
    isAccountDoubtful: bankNeedsChecking(invoice, banks),
  }
}

function overridesOf(lines: BatchLine[], subjects: readonly AccountSubject[]): BatchOverrides {
  return Object.fromEntries(
    lines.map(({ id, syncUid, amount, reimbursementSubject: subject, summary, deptEcoClass }) => [
      id,
      {
        syncUid,
        // Without an amount the core would take all that remains.
        amount: amount ?? 0,
        reimbursementSubject: subject,
        summary: summary.trim() || summaryOfSubject(subjects, subject),
        deptEcoClass: deptEcoClass || textOf(findSubject(subjects, subject)?.dept_eco_class),
      },
    ]),
  )
}
