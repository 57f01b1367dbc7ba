/*
 * Deletes one invoice or all ticked ones, and attaches a file to an invoice. Each deed asks the
 * bridge first, changes the register according to the answer and tells the outcome in a toast.
 * Where a single invoice is concerned, the toast names it as the list does.
 */
import { displayPayeeName, payAmountOf } from '../../../shared/invoices/rows.ts'
import { yuanAmountText } from '../../../shared/reimbursement/amount-texts.ts'
import { type StoredRow, textOf } from '../../../shared/reimbursement/tables.ts'
import { api } from '../../bridge.ts'
import { actOnRow, confirmDeed, errorMessage, showToast } from '../../kit/index.ts'
import { reasonOf } from '../../reimbursement/index.ts'
import type { InvoiceRegister } from '../register.ts'
import { answerOf } from '../requests.ts'

const NAMED_FAILURES = 3

export function deleteInvoice(register: InvoiceRegister, invoice: StoredRow, click: MouseEvent) {
  // Taken once, so that the question and the message name the same invoice.
  const target = nameOf(invoice)
  return actOnRow(click, { target, outcome: '文件将移入回收站' }, async () => {
    try {
      const answer = await api.crud.delete('invoice', invoice.id)
      if (!answer.success) return showToast('error', errorMessage(answer.error, '删除失败'))
    } catch (error) {
      return showToast('error', `删除失败：${reasonOf(error)}`)
    }
    // The row goes at once; the refresh after it is not waited for.
    register.remove(invoice)
    showToast('success', `已删除：${target}（文件已移入回收站）`)
    void register.refresh()
  })
}

export async function deleteSelectedInvoices(register: InvoiceRegister) {
  const invoices = register.selected
  const isConfirmed = await confirmDeed({
    title: '批量删除',
    message: '确定删除所选发票？文件将移入回收站',
    deed: `删除 ${invoices.length} 张发票`,
    isRemoval: true,
  })
  if (!isConfirmed) return

  const failures: string[] = []
  for (const invoice of invoices) {
    // A failure only adds its reason, and the next invoice is still tried.
    const answer = await answerOf(api.crud.delete('invoice', invoice.id))
    if (!answer.success) failures.push(errorMessage(answer.error, '删除失败'))
  }
  // The ticks go also from the invoices that could not be deleted.
  register.selected = []
  const deleted = invoices.length - failures.length
  if (deleted) showToast('success', `已删除 ${deleted} 张发票（文件已移入回收站）`)
  // Of 5 invoices with 4 failures, 1 is told as deleted, and the first 3 reasons are shown.
  if (failures.length)
    showToast(
      'error',
      `${failures.length} 张未删除：${failures.slice(0, NAMED_FAILURES).join('；')}`,
    )
  await register.refresh()
}

export async function attachFile(register: InvoiceRegister, invoice: StoredRow) {
  const answer = await answerOf(
    api.invoice.attachFileToRecord({
      invoiceId: invoice.id,
      invoiceDate: textOf(invoice.invoice_date),
      invoiceNo: textOf(invoice.invoice_no),
      sellerName: textOf(invoice.seller_name),
      currentFilePath: textOf(invoice.file_path),
    }),
  )
  if (!answer.success) return showToast('error', `补传失败: ${reasonOf(answer.error)}`)
  // Closing the file dialog changes nothing and needs no message.
  if (answer.data.canceled) return
  register.replace(answer.data.invoice)
  // An invoice that had a path gets 重传, one without it 补传.
  const outcome = invoice.file_path ? '发票文件已重传' : '发票文件已补传'
  showToast('success', `${outcome}：${nameOf(invoice)}`)
}

/** As the list shows it, so that a neighbour is noticed. */
function nameOf(invoice: StoredRow): string {
  return `${displayPayeeName(invoice)} ${yuanAmountText(payAmountOf(invoice))}`
}
