/** A register that has grown brings back its old lines, and 全选 would pay them a second time. */

import { h } from 'vue'
import {
  displayPayeeName,
  IMPORTED_FROM_REGISTER,
  payAmountOf,
} from '../../../shared/invoices/rows.ts'
import {
  mayBeSameInvoice,
  softDuplicateQueryOf,
  wasCleared,
} from '../../../shared/invoices/soft-duplicates.ts'
import { yuanAmountText } from '../../../shared/reimbursement/amount-texts.ts'
import { openEnvelope } from '../../../shared/reimbursement/envelope.ts'
import { lastInstallmentOf } from '../../../shared/reimbursement/ledger.ts'
import { type StoredRow, textOf } from '../../../shared/reimbursement/tables.ts'
import { api } from '../../bridge.ts'
import { confirmDeed } from '../../kit/index.ts'

/** What an invoice may resemble. */
const OTHERS = ['已报销', '同时选中'] as const

interface Repeat {
  of: (typeof OTHERS)[number]
  line: string
}

/** Asks once for all invoices that would be paid twice; without any it asks nothing. */
export async function confirmRepeats(invoices: readonly StoredRow[]): Promise<boolean> {
  const found = await Promise.all(invoices.map((invoice) => findRepeat(invoice, invoices)))
  const repeats = found.flatMap((repeat) => repeat ?? [])
  if (!repeats.length) return true
  const others = OTHERS.filter((other) => repeats.some(({ of }) => of === other)).join('或')
  const heading = `所选发票中有 ${repeats.length} 张与${others}的发票相似。如果是同一张票再次登记，继续会重复付款：`
  const lines = repeats.map(({ line }) => line)
  const message = [heading, ...lines, '请先核对原件；确认不是重复再继续。'].join('\n')
  return confirmDeed({
    title: '疑似重复报账',
    message: h('p', { class: 'wide-message' }, message),
    deed: '不是重复，继续报账',
    cancel: '返回核对',
  })
}

/** An invoice from the other PC has no mark here; then only a clearing in the notes is a reason. */
async function findRepeat(
  invoice: StoredRow,
  selected: readonly StoredRow[],
): Promise<Repeat | undefined> {
  const query = softDuplicateQueryOf(invoice, invoice.id)
  const isSettled = (match: StoredRow) =>
    !invoice.dup_warning_id && (wasCleared(invoice) || wasCleared(match))
  const matches = openEnvelope(await api.invoice.findSoftDuplicates(query)).data.filter(
    (match) => mayBeSameInvoice(invoice, match) && !isSettled(match),
  )
  const amount = yuanAmountText(payAmountOf(invoice))
  const start = `· ${displayPayeeName(invoice)} ${amount}（开票日期 ${invoice.invoice_date}）：`

  const [paid] = matches.flatMap((match) => lastInstallmentOf(match) ?? [])
  if (paid) {
    const batch = paid.batchNo && `在批次 ${paid.batchNo} `
    const paidAmount = yuanAmountText(paid.cents / 100)
    const difference = paidAmount === amount ? '' : ` ${paidAmount}`
    return { of: '已报销', line: `${start}已${batch}报销${difference}` }
  }
  const earlier = selected.find(
    (other) => matches.some(({ id }) => id === other.id) && isFromEarlierRegister(other, invoice),
  )
  if (!earlier) return undefined
  const earlierAmount = yuanAmountText(payAmountOf(earlier))
  return { of: '同时选中', line: `${start}也选中了上次从登记表导入的 ${earlierAmount}` }
}

/** Two equal bills in one register are two bills. */
function isFromEarlierRegister(other: StoredRow, invoice: StoredRow): boolean {
  const isImported = [other, invoice].every((it) => it.import_status === IMPORTED_FROM_REGISTER)
  return isImported && textOf(other.created_at) < textOf(invoice.created_at)
}
