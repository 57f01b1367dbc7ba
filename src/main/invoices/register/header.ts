/** What a register's columns hold, by the names in its header. */

import type { AmountKind } from './payments.ts'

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

/** What a column of money may be: the first that fits. Perhaps only its brackets tell: 金额（不含税）. */
const AMOUNT_KINDS: [names: RegExp, kind?: AmountKind][] = [
  [/是否|大写|单[价位]|税率|折扣(?!金?额)|抵扣|[余差限]额|预算|合同|[未欠]付|剩余|累计|上月/],
  [/[已预]付|借款/, 'paidBefore'],
  [/[减扣罚](?!.*后)|个人?(所得)?税/, 'cut'],
  [/(核[定准报]|审[定核批]?|批复|应[付报])金?[额数]|后金额/, 'approved'],
  [/[不未]含?税/, 'withoutTax'],
  [
    /^(支付|付款|报销)总?(金额|合计)|^本次(支付|付款|.*金额)|^实([付报发](金额|款|数|$)|际(支付|付款|报销)?金额)/,
    'paid',
  ],
  [/价税|含税/, 'withTax'],
  [/税[额金款]|增值税|费$|押金/, 'tax'],
  [/^金额|小写/, 'bill'],
  [/^([合总小共]计|总)(金?额|价|数)?([（(].*)?$/, 'total'],
  [/金额|总额|货款/, 'other'],
]
/** A name ends with what it holds: 核减金额 or 金额情况 is money, 核减原因 or 本次付款账号 is not. */
const MONEY =
  /(情况|信息|[额款费税价金元]|小写|[合总小共]计|[计额定减报付发]数|[减扣罚付报发]|报销)$/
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

export interface AmountHeader {
  index: number
  kind: AmountKind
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
  const amounts = names.flatMap((name, index) => {
    const kind = amountKindOf(name)
    return kind ? { index, kind } : []
  })
  return {
    names,
    texts: Map.groupBy(inOrder, ({ column }) => column),
    amounts: besideTax(amounts),
  }
}

export function namesColumn(name: string): boolean {
  return readTextHeader(name, 0) !== undefined || amountKindOf(name) !== undefined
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
  if (amountKindOf(title)) return isKnownAmount(`${name}金额`) ? `${name}金额` : name
  if (name === '金额' && !readTextHeader(title, 0) && !/信息|情况/.test(title))
    return amountKindOf(title + name) === 'other' ? name : title + name
  const whole = title.replace(/(信息|情况)$/, '') + name
  return TEXT_COLUMN_NAMES.includes(whole) ? whole : name
}

function isKnownAmount(name: string): boolean {
  return ![undefined, 'other'].includes(amountKindOf(name))
}

/** The hotel's account is not that of the colleague who has paid it. */
export function mayBelongTo(payee: HeaderCell, account: HeaderCell): boolean {
  const holder = PAYEE_PREFIX.exec(account.header)?.[1] ?? ANY_PAYEE
  return holder === ANY_PAYEE || payee.header.startsWith(holder)
}

export function amountKindOf(name: string): AmountKind | undefined {
  if (readTextHeader(name, 0)) return undefined
  const header = name.replace(/[*＊:：]/g, '')
  if (!MONEY.test(header.replace(/[（(][^）)]*[）)]/g, ''))) return undefined
  const kindOf = (text: string) => AMOUNT_KINDS.find(([names]) => names.test(text))?.[1]
  // 金额（核定） is 核定金额, but 金额（元） is no 元金额.
  const kind = kindOf(header.replace(/^金额[（(](.+)[）)]$/, '$1金额'))
  return kind === 'other' ? kindOf(header) : kind
}

/** Behind a tax a mere 合计 is the total with it, and beside 价税合计 a mere 金额 is the price. */
function besideTax(amounts: AmountHeader[]): AmountHeader[] {
  const tax = amounts.findIndex(({ kind }) => kind === 'tax')
  const hasTotal = amounts.some(({ kind }) => kind === 'withTax')
  return amounts.map((amount, at) => {
    if (tax >= 0 && at > tax && amount.kind === 'total') return { ...amount, kind: 'withTax' }
    return at < tax && hasTotal && amount.kind === 'bill'
      ? { ...amount, kind: 'withoutTax' }
      : amount
  })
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
