/** A register that has grown brings back its old lines, and 全选 would pay them a second time. */

import { h } from 'vue'
import { displayPayeeName, payAmountOf } from '../../../shared/invoices/rows.ts'
import {
  mayBeSameInvoice,
  softDuplicateQueryOf,
  wasCleared,
} from '../../../shared/invoices/soft-duplicates.ts'
import { yuanAmountText } from '../../../shared/reimbursement/amount-texts.ts'
import { openEnvelope } from '../../../shared/reimbursement/envelope.ts'
import { lastInstallmentOf } from '../../../shared/reimbursement/ledger.ts'
import type { StoredRow } from '../../../shared/reimbursement/tables.ts'
import { api } from '../../bridge.ts'
import { confirmDeed } from '../../kit/index.ts'

/** Asks once for all invoices that resemble reimbursed ones; without any it asks nothing. */
export async function confirmRepeats(invoices: readonly StoredRow[]): Promise<boolean> {
  const lines = (await Promise.all(invoices.map(describeRepeat))).flatMap((line) => line ?? [])
  if (!lines.length) return true
  const heading = `所选发票中有 ${lines.length} 张与已报销的发票相似。如果是同一张票再次登记，继续会重复付款：`
  const message = [heading, ...lines, '请先核对原件；确认不是重复再继续。'].join('\n')
  return confirmDeed({
    title: '疑似重复报账',
    message: h('p', { class: 'wide-message' }, message),
    deed: '不是重复，继续报账',
    cancel: '返回核对',
  })
}

/** An invoice from the other PC has no mark here; then only a clearing in the notes is a reason. */
async function describeRepeat(invoice: StoredRow): Promise<string | undefined> {
  const query = softDuplicateQueryOf(invoice, invoice.id)
  const matches = openEnvelope(await api.invoice.findSoftDuplicates(query)).data
  const isSettled = (match: StoredRow) =>
    !invoice.dup_warning_id && (wasCleared(invoice) || wasCleared(match))
  const [paid] = matches
    .filter((match) => mayBeSameInvoice(invoice, match) && !isSettled(match))
    .flatMap((match) => lastInstallmentOf(match) ?? [])
  if (!paid) return undefined
  const batch = paid.batchNo && `在批次 ${paid.batchNo} `
  const [amount, paidAmount] = [payAmountOf(invoice), paid.cents / 100].map(yuanAmountText)
  const difference = paidAmount === amount ? '' : ` ${paidAmount}`
  return `· ${displayPayeeName(invoice)} ${amount}（开票日期 ${invoice.invoice_date}）：已${batch}报销${difference}`
}
