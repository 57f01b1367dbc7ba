/*
 * Describes the columns of the invoice list and sorts its rows by one of them. The key of a column
 * is also the key of the order, and the sorting reads the row's value under it. A sortable column
 * therefore needs either a field of that name or a case of its own, as `payee` has.
 */
import { displayPayeeName } from '../../../shared/invoices/rows.ts'
import { readNumber } from '../../../shared/numbers.ts'
import { type StoredRow, textOf } from '../../../shared/reimbursement/tables.ts'
import type { LongTableColumn, LongTableOrder } from '../../kit/index.ts'

export const INVOICE_COLUMNS: LongTableColumn[] = [
  { key: 'payee', title: '实际收款人', width: 170, grows: true, fixed: true, sortable: true },
  { key: 'seller', title: '原收款人/销方', width: 140, grows: true },
  { key: 'payee_type', title: '收款类型', width: 80 },
  { key: 'marks', title: '标记', width: 88 },
  { key: 'bank', title: '实际收款人开户行', width: 150, grows: true },
  { key: 'account', title: '实际收款人账号', width: 166 },
  { key: 'reimbursement_subject', title: '记账科目', width: 104, sortable: true },
  { key: 'reimbursed', title: '累计已报', width: 96, align: 'right' },
  { key: 'remaining', title: '剩余可报', width: 96, align: 'right', staysInSight: true },
  {
    key: 'pay_amount',
    title: '支付总额',
    width: 100,
    align: 'right',
    sortable: true,
    staysInSight: true,
  },
  { key: 'summary', title: '摘要', width: 140, grows: true, sortable: true },
  { key: 'remark', title: '发票内容', width: 140, grows: true },
  { key: 'notes', title: '备注', width: 160, grows: true },
  { key: 'actions', title: '操作', width: 156, fixed: 'right' },
]

/**
 * One collator serves all comparisons, as making one for each pair would be slow.
 */
const collator = new Intl.Collator('zh-Hans-CN')

export function sortInvoices(rows: readonly StoredRow[], order?: LongTableOrder) {
  if (!order) return rows
  const { key, isDescending } = order
  const text = (row: StoredRow) => (key === 'payee' ? displayPayeeName(row) : textOf(row[key]))
  // An amount that cannot be read sorts as 0.
  const amount = (row: StoredRow) => readNumber(row.pay_amount) ?? 0
  const compare = (a: StoredRow, b: StoredRow) =>
    key === 'pay_amount' ? amount(a) - amount(b) : collator.compare(text(a), text(b))
  // The given array is left as it is. Descending swaps the arguments instead of reversing the
  // result, so that equal rows keep their order both ways.
  return rows.toSorted((a, b) => (isDescending ? compare(b, a) : compare(a, b)))
}
