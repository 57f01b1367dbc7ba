import { normalizeAccount } from '../identity.ts'
import type { BankAccount } from '../reimbursement/tables.ts'
import { toTrimmedText } from '../text.ts'
import { normalizePayeeName } from './classification.ts'
import type { InvoiceItem, InvoiceParsedFields, ParsedInvoiceRow } from './parse.ts'

export type BankCandidate = Partial<
  Pick<BankAccount, 'payee_name' | 'payee_bank' | 'payee_account'>
>

/** In an invoice's notes, it makes the list show bank and account as doubtful. */
export const BANK_CHECK_TAG = '[银行账号需核对]'
export const PROXY_PAYEE = /代开企业名称[:：]\s*([^;；\s]+)/
const REPAIR_SUBJECT = '维修（护）费'

/**
 * Fills what can safely be derived and notes where invoice and dictionary disagree. The candidates
 * are the dictionary's rows for the payee that `settleInvoicePayee` answers.
 */
export function applyParsedInvoiceDefaults<Row extends ParsedInvoiceRow>(
  row: Row,
  fields: InvoiceParsedFields = {},
  candidates: readonly BankCandidate[] = [],
): Row {
  const payee = settleInvoicePayee(row, fields)
  if (row.total_amount != null) row.pay_amount ??= row.total_amount
  if (payee) applyBankCandidates(row, candidates)
  if (fields.items?.length && !row.remark) row.remark = describeItems(fields.items)
  proposeRepairSubject(row, fields)
  return row
}

/**
 * Puts into the row who is to be paid, and answers that name. On an invoice that the tax office
 * issued for somebody (代开), the seller's box and its account are the tax office's.
 */
export function settleInvoicePayee(
  row: ParsedInvoiceRow,
  fields: InvoiceParsedFields = {},
): string {
  if (row.seller_name && !row.payee_name) row.payee_name = row.seller_name
  const proxy = PROXY_PAYEE.exec(fields.remarks || row.remark || '')?.[1]
  if (proxy && proxy !== row.payee_name) {
    row.payee_name = proxy
    if (proxy !== row.seller_name) {
      delete row.payee_bank
      delete row.payee_account
    }
  }
  return row.payee_name ?? ''
}

export function putNoteFirst(row: { notes?: string }, note: string) {
  row.notes = [note, row.notes].filter(Boolean).join('\n')
}

function applyBankCandidates(row: ParsedInvoiceRow, candidates: readonly BankCandidate[]) {
  const bank = toTrimmedText(row.payee_bank)
  const account = normalizeAccount(row.payee_account)
  const payee = `收款人"${row.payee_name}"`
  if (candidates.length === 1) {
    const [known] = candidates
    const differences = [
      describeBankDifference('开户行', bank, known.payee_bank),
      describeBankDifference('账号', account, normalizeAccount(known.payee_account)),
    ].filter(Boolean)
    if (differences.length) putNoteFirst(row, `${BANK_CHECK_TAG} ${differences.join('；')}`)
    else if (!bank && !account) {
      row.payee_bank = known.payee_bank ?? ''
      row.payee_account = known.payee_account ?? ''
      // The row was found by a part of its name, and 王芳芳 is not 王芳.
      const holder = known.payee_name
      if (holder && normalizePayeeName(holder) !== normalizePayeeName(row.payee_name))
        putNoteFirst(row, `${BANK_CHECK_TAG} ${payee}的账号取自名称相近的"${holder}"`)
    }
  } else if (!candidates.length && bank && account)
    putNoteFirst(
      row,
      `[银行账号新记录] ${payee}在银行账号表中无记录，请核对账号后保存（保存时自动添加到银行账号表）`,
    )
  else if (!candidates.length && !bank && !account)
    putNoteFirst(row, `[银行账号缺失] ${payee}无银行账号信息`)
}

/** Empty unless the invoice and the dictionary both say something, and not the same. */
export function describeBankDifference(label: string, printed: string, known?: string | null) {
  const differs = printed && known && printed !== known.trim()
  return differs ? `${label}不一致：发票"${printed}" vs 历史"${known}"` : ''
}

function describeItems(items: InvoiceItem[]): string {
  return items
    .map(({ name, spec, unit, quantity, unitPrice, amount }) =>
      [name, spec, unit, quantity, unitPrice, amount].filter(Boolean).join(' '),
    )
    .filter(Boolean)
    .join('\n')
}

function proposeRepairSubject(row: ParsedInvoiceRow, { remarks, items = [] }: InvoiceParsedFields) {
  const texts = [
    row.seller_name,
    row.remark,
    row.summary,
    remarks,
    ...items.map(({ name }) => name),
  ]
  if (!/工程|维修/.test(texts.join('\n'))) return
  row.reimbursement_subject ||= REPAIR_SUBJECT
  row.summary ||= `支付${REPAIR_SUBJECT}`
}
