/** What a register's columns hold, by the names in its header. */

import { withoutBlanks } from '../../../shared/text.ts'
import { type AmountHeader, amountKindOf, readAmountNames } from './amount-names.ts'
import { type AmountKind, isAmount } from './payments.ts'

/** The columns that hold texts or the day, under every header that names them. */
const TEXT_COLUMNS = {
  payee_name: ['收款人姓名', '收款人名称', '实际收款人', '收款人', '收款单位'],
  invoice_date: ['开票日期', '发票日期', '开票时间', '发票时间'],
  reimbursement_subject: ['记账科目', '报账科目', '报销科目', '支出科目'],
  summary: ['摘要', '用途', '事由'],
  payee_account: ['账号', '收款人账号', '收款账号', '银行账号'],
  payee_bank: ['开户银行', '开户行', '收款银行'],
  remark: ['发票内容备注', '发票备注', '备注'],
  gov_eco_class: ['政府经济分类', '政府经济分类科目'],
  dept_eco_class: ['部门经济分类', '部门经济分类科目'],
  indicator_source: ['指标来源'],
  budget_project: ['预算项目'],
  budget_unit: ['预算单位', '单位名称', '报账单位'],
}
export type TextColumn = keyof typeof TEXT_COLUMNS
const TEXT_COLUMN_NAMES = Object.values(TEXT_COLUMNS).flat()

/** Lists of wages and payments have totals too. Without days of invoices only these make a register. */
const PLAIN_AMOUNT = /^((支付|报销|付款|含税)?金额|价税合计)/

/** Before another column's name it says whose account that is; alone it means whoever is paid. */
const PAYEE_PREFIX = /^(实际收款人|收款单位|收款人)(?=.)/
const ANY_PAYEE = '收款人'
const OTHER_PARTY = /^[付购销].*([人方位户]|信息)$/

export interface HeaderCell {
  index: number
  header: string
  column: TextColumn
}

export interface Header {
  /** As they stand in the sheet, without blanks. */
  names: string[]
  /** The cells of each column's header, the one that counts most first. */
  texts: Map<TextColumn, HeaderCell[]>
  amounts: AmountHeader[]
}

/** Of names without blanks. */
export function readHeader(names: string[]): Header {
  const cells = names.flatMap((name, index) => readTextHeader(name, index) ?? [])
  // Whoever has really been paid comes before the shop.
  const inOrder = cells.toSorted((a, b) => Number(isActualPayee(b)) - Number(isActualPayee(a)))
  return {
    names,
    texts: Map.groupBy(inOrder, ({ column }) => column),
    amounts: readAmountNames(names.map((name) => (readTextHeader(name, 0) ? '' : name))),
  }
}

export function namesColumn(name: string): boolean {
  return readTextHeader(name, 0) !== undefined || isAmountName(name)
}

/** Of a table further down. A line for signatures has 审批 and 日期, but no amount. */
export function isHeaderRow(cells: readonly (string | null)[]): boolean {
  if (cells.some((cell) => /^(?!其中)[^（(]*[\d:：]/.test(cell ?? ''))) return false
  const names = cells.map(withoutBlanks).filter((name) => !/^[审核批]..?$/.test(name))
  const isText = (name: string) =>
    /^(..)?(日期|时间)$/.test(name) ||
    TEXT_COLUMN_NAMES.includes(readTextHeader(name, 0)?.header ?? '')
  return names.some(isText) && readAmountNames(names).some(isAmount)
}

/** An amount may have another name, and so may a text that nothing depends on; but none has moved. */
export function hasSameColumns(names: string[], others: string[]): boolean {
  return names.every((name, at) => {
    if (!name || name === others[at]) return true
    return !others.includes(name) && columnOf(name) === columnOf(others[at] ?? '')
  })
}

function columnOf(name: string): TextColumn | AmountKind | undefined {
  const column = readTextHeader(name, 0)?.column
  if (column) return ['summary', 'remark'].includes(column) ? undefined : column
  const kind = amountKindOf(name) ?? 'other'
  if (isAmount({ kind })) return 'amount'
  return ['number', 'other'].includes(kind) ? undefined : kind
}

export function isPlainAmount(name: string): boolean {
  return PLAIN_AMOUNT.test(name)
}

/** 日期 below 发票信息 is 发票日期, and 户名 below 收款人 is 收款人. */
export function nameBelow(title: string, name: string): string {
  const isOfParty = /名|账号|开户/.test(name) && !name.startsWith('收款')
  // （元） goes on from 金额, and the 账号 below 付款信息 or 销售方 is not the payee's.
  if (/^[（(].*\p{L}/u.test(name) || (OTHER_PARTY.test(title) && isOfParty)) return title + name
  if (/收款|科目/.test(title) && /^(姓名|户名|全称|(单位)?名称)$/.test(name))
    return title.replace(/^收款(信息|方)/, ANY_PAYEE)
  // 金额 below 累计支付 is 累计支付金额, and 核定 below 金额 is 核定金额.
  if (name === '金额') return isTellingAmount(title + name) ? title + name : name
  if (isAmountName(title)) return isTellingAmount(`${name}金额`) ? `${name}金额` : name
  const whole = title.replace(/(信息|情况)$/, '') + name
  return TEXT_COLUMN_NAMES.includes(whole) ? whole : name
}

function isAmountName(name: string): boolean {
  return !readTextHeader(name, 0) && ![undefined, 'number'].includes(amountKindOf(name))
}

/** Whether the name says which amount it is, as 实付金额 and 税额 do. */
export function isTellingAmount(name: string): boolean {
  return isAmountName(name) && !['other', 'amount', 'source'].includes(amountKindOf(name) ?? '')
}

/** The hotel's account is not that of the colleague who has paid it. */
export function mayBelongTo(payee: HeaderCell, account: HeaderCell): boolean {
  const holder = PAYEE_PREFIX.exec(account.header)?.[1] ?? ANY_PAYEE
  return holder === ANY_PAYEE || payee.header.startsWith(holder)
}

function readTextHeader(name: string, index: number): HeaderCell | undefined {
  const header = name.replace(/[（(][^）)]*[）)]|[*＊:：]/g, '')
  const column = header ? textColumnOf(header) : undefined
  return column && { index, header, column }
}

function isActualPayee({ header }: HeaderCell): boolean {
  return header.startsWith('实际收款人')
}

function textColumnOf(header: string): TextColumn | undefined {
  const columns = Object.entries(TEXT_COLUMNS) as [TextColumn, string[]][]
  const columnWith = (test: (name: string) => boolean) =>
    columns.find(([, names]) => names.some(test))?.[0]
  const rest = header.replace(PAYEE_PREFIX, '')
  return (
    columnWith((name) => header === name) ??
    columnWith((name) => rest.startsWith(name)) ??
    columnWith((name) => header.startsWith(name))
  )
}
