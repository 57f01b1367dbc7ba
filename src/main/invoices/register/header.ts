/** Which columns of a register its header names, and which of several counts most. */

/** The columns of an invoice register under every header that names them. */
const REGISTER_COLUMNS = {
  payee_name: ['收款人姓名', '收款人名称', '实际收款人', '收款人', '收款单位'],
  invoice_date: ['开票日期', '发票日期', '开票时间', '发票时间'],
  reimbursement_subject: ['记账科目', '报账科目', '报销科目', '支出科目'],
  pay_amount: ['支付金额', '报销金额', '付款金额', '价税合计', '含税金额', '金额'],
  amount: ['不含税金额'],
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
export type RegisterColumn = keyof typeof REGISTER_COLUMNS

/** Of several columns for one thing, these say what is paid and to whom; any other may only describe. */
const PREFERRED = ['实际收款人', '支付金额', '报销金额', '付款金额']
/** What a cut has left of the bill; 0 until somebody has looked at it. */
const AFTER_CUT = /^(实报|实付|实际报销|实际支付|本次支付|核定|核准)金额/
const WITH_TAX = /价税合计|(?<![不未])含税/
const WITHOUT_TAX = /[不未]含税/
/** Neither 个税 nor 可抵扣税额, of which perhaps only the brackets tell: 税额（可抵扣） */
const TAX = /^税[额金款]$/
const OTHER_TAX = /个|抵扣/
/** Beside a tax these mean the total with it, elsewhere that of several bills. */
const TOTAL = /^([合总小]计|合计金额|总金?额)$/
const RANK = {
  preferred: 0,
  preferredWithoutTax: 1,
  withTax: 2,
  other: 3,
  withoutTax: 4,
  beforeCut: 5,
}
const COLUMN_NAMES = Object.values(REGISTER_COLUMNS).flat()
const NAMES_UNDER_AMOUNT: Record<string, string> = {
  含税: '含税金额',
  不含税: '不含税金额',
  小写: '金额',
}
/** Before another column's name it says whose account that is; alone it means whoever is paid. */
const PAYEE_PREFIX = /^(实际收款人|收款单位|收款人)(?=.)/
const ANY_PAYEE = '收款人'
const OTHER_PARTY = /^[付购销].*[人方位]/
/** Perhaps only in the brackets of 报销金额（大写）; such a column repeats the amount for people. */
const IN_WORDS = '大写'

export interface HeaderCell {
  index: number
  header: string
  column: RegisterColumn
  /** The lowest counts most. */
  rank: number
}

/** The cells of each column's header, the one that counts most first. */
export type HeaderMap = Map<RegisterColumn, HeaderCell[]>

/** Of texts without blanks. */
export function readHeader(texts: string[]): HeaderMap {
  const named = texts.flatMap((text, index) => readHeaderCell(text, index) ?? [])
  const headers = withAmountsBeforeCut([...named, ...totalWithTax(texts, named)])
  const inOrder = [...headers, ...pricesWithoutTax(headers)].toSorted((a, b) => a.rank - b.rank)
  return Map.groupBy(inOrder, ({ column }) => column)
}

export function namesColumn(text: string): boolean {
  return readHeaderCell(text, 0) !== undefined
}

/** Whether an amount is called so, and is not only a total beside a tax or the rest after a cut. */
export function namesAmount(headerMap: HeaderMap): boolean {
  return headerMap.get('pay_amount')?.some(({ header }) => registerColumnOf(header)) ?? false
}

/** 金额 below 报销信息 is 报销金额, and 户名 below 收款人 is 收款人. */
export function nameBelow(title: string, text: string): string {
  // （元） goes on from 金额, and the 账号 below 销售方 is not the payee's.
  if (/^[（(].*\p{L}/u.test(text) || (OTHER_PARTY.test(title) && /账号|开户/.test(text)))
    return title + text
  if (/收款|科目/.test(title) && /^(姓名|户名|名称|全称)$/.test(text))
    return title.replace(/^收款(信息|方)/, ANY_PAYEE)
  const whole = title.replace(/(信息|情况)$/, '') + text
  if (COLUMN_NAMES.includes(whole) || AFTER_CUT.test(whole)) return whole
  if (!/金额|价税合计/.test(title)) return text
  return isTotal(text) ? '价税合计' : (NAMES_UNDER_AMOUNT[text] ?? text)
}

/** The hotel's account is not that of the colleague who has paid it. */
export function mayBelongTo(payee: HeaderCell, account: HeaderCell): boolean {
  const holder = PAYEE_PREFIX.exec(account.header)?.[1] ?? ANY_PAYEE
  return holder === ANY_PAYEE || payee.header.startsWith(holder)
}

export function isAfterCut({ header, column }: HeaderCell): boolean {
  return column === 'pay_amount' && AFTER_CUT.test(header)
}

export function isTotal(text: string): boolean {
  const isOther = text.includes(IN_WORDS) || WITHOUT_TAX.test(text)
  return TOTAL.test(normalizeInvoiceWorkbookHeader(text)) && !isOther
}

function readHeaderCell(text: string, index: number): HeaderCell | undefined {
  const header = normalizeInvoiceWorkbookHeader(text)
  if (text.includes(IN_WORDS)) return undefined
  const column = AFTER_CUT.test(header) ? 'pay_amount' : registerColumnOf(header)
  return column && { index, header, column, rank: rankOf(header, text) }
}

/** Perhaps only the brackets, which the header lacks, tell 金额（含税） from 金额（不含税）. */
function rankOf(header: string, text: string): number {
  const isWithoutTax = WITHOUT_TAX.test(text)
  if (AFTER_CUT.test(header) || PREFERRED.some((name) => header.startsWith(name)))
    return isWithoutTax ? RANK.preferredWithoutTax : RANK.preferred
  if (WITH_TAX.test(text)) return RANK.withTax
  return isWithoutTax ? RANK.withoutTax : RANK.other
}

/** A bill is claimed, cut and paid from left to right. It may have been stored before the cut. */
function withAmountsBeforeCut(headers: HeaderCell[]): HeaderCell[] {
  if (!headers.some(isAfterCut)) return headers
  return headers.flatMap((cell) => {
    if (cell.column !== 'pay_amount') return cell
    const paid = { ...cell, rank: cell.rank === RANK.preferred ? -cell.index : cell.rank }
    const beforeCut = { ...cell, column: 'amount' as const, rank: RANK.beforeCut + cell.rank }
    return isAfterCut(cell) ? paid : [paid, beforeCut]
  })
}

/** A mere 合计 beside the tax. 合计金额 before it may be the price alone, if a total follows. */
function totalWithTax(texts: string[], named: HeaderCell[]): HeaderCell[] {
  const tax = texts.findIndex(isTax)
  if (tax < 0 || named.some(isTotalWithTax)) return []
  const behind = texts.findIndex((text, index) => index > tax && isTotal(text))
  const index = behind < 0 ? texts.findIndex(isTotal) : behind
  return index < 0
    ? []
    : [{ index, header: texts[index], column: 'pay_amount', rank: RANK.withTax }]
}

function isTax(text: string): boolean {
  return TAX.test(normalizeInvoiceWorkbookHeader(text)) && !OTHER_TAX.test(text)
}

function isTotalWithTax({ column, rank }: HeaderCell): boolean {
  return column === 'pay_amount' && rank === RANK.withTax
}

/** Beside a total with tax, a mere 金额 is the price without it. */
function pricesWithoutTax(headers: HeaderCell[]): HeaderCell[] {
  if (!headers.some(isTotalWithTax)) return []
  return headers
    .filter(({ column, rank }) => column === 'pay_amount' && rank > RANK.withTax)
    .map((cell) => ({ ...cell, column: 'amount' }))
}

function registerColumnOf(header: string): RegisterColumn | undefined {
  if (!header) return undefined
  const columns = Object.entries(REGISTER_COLUMNS) as [RegisterColumn, string[]][]
  const columnWith = (test: (name: string) => boolean) =>
    columns.find(([, names]) => names.some(test))?.[0]
  const rest = header.replace(PAYEE_PREFIX, '')
  return (
    columnWith((name) => header === name) ??
    columnWith((name) => rest.startsWith(name)) ??
    columnWith((name) => header.startsWith(name))
  )
}

/** The header text alone: without notes in brackets and marks. */
function normalizeInvoiceWorkbookHeader(text: string): string {
  return text.replace(/[（(][^）)]*[）)]/g, '').replace(/[*＊:：]/g, '')
}
