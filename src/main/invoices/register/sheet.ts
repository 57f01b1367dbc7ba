import { withoutBlanks } from '../../../shared/text.ts'
import { readExternalWorkbook, type Workbook, type WorkbookSheet } from '../../workbooks/index.ts'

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
/** The lowest counts most. */
const RANK = {
  preferred: 0,
  preferredWithoutTax: 1,
  withTax: 2,
  other: 3,
  withoutTax: 4,
  beforeCut: 5,
}
const NAMES_UNDER_AMOUNT: Record<string, string> = {
  含税: '含税金额',
  不含税: '不含税金额',
  合计: '价税合计',
  小写: '金额',
}
/** Before another column's name it says whose account that is; alone it means whoever is paid. */
const PAYEE_PREFIX = /^(实际收款人|收款单位|收款人)(?=.)/
const ANY_PAYEE = '收款人'

/** Neither the “/” of a cell that does not apply, nor the number in 收款人电话 or 开户行行号. */
const NAME = /\p{L}{2}/u
const ANY_TEXT = /[\p{L}\p{N}]/u
const NOT_ZERO = /\p{L}{2}|(?![0０])\p{N}/u
const NAME_COLUMNS: RegisterColumn[] = ['payee_name', 'payee_bank']
const ACCOUNT_COLUMNS: RegisterColumn[] = ['payee_account', 'payee_bank']
const RECOGNISED_BY: RegisterColumn[] = ['payee_name', 'reimbursement_subject', 'pay_amount']
const NEEDED: RegisterColumn[] = [...RECOGNISED_BY, 'invoice_date']
const COLUMN_NAMES = Object.values(REGISTER_COLUMNS).flat()
/** 2025 or 单位：元 in place of a name; 开票日期（8位数字） is one. */
const VALUE = /^[^（(]*(\d|[:：].)/
/** Perhaps only in the brackets of 报销金额（大写）; such a column repeats the amount for people. */
const IN_WORDS = '大写'
const REGISTER_SHEET_NAME = '发票登记'
const SEARCHED_ROWS = 20

interface HeaderCell {
  index: number
  header: string
  column: RegisterColumn
  /** Of `RANK`. */
  rank: number
}

/** Rows and columns count from 0, as in `WorkbookSheet`. */
export interface RegisterSheet {
  sheet: WorkbookSheet
  /** The lower one where the header has two. */
  headerRow: number
  header: string[]
  /** The cells of each column's header, the one that counts most first. */
  headerMap: Map<RegisterColumn, HeaderCell[]>
}

/** Whether a workbook is a list of invoices to reimburse rather than a worksheet's rows. */
export async function shouldRouteToInvoiceWorkbookFile(filePath: string): Promise<boolean> {
  const workbook = await readExternalWorkbook(filePath).catch(() => undefined)
  return workbook !== undefined && shouldRouteToInvoiceWorkbook(workbook)
}

export function shouldRouteToInvoiceWorkbook(workbook: Workbook): boolean {
  const namedColumns = (sheet: WorkbookSheet) =>
    new Set(possibleHeaders(sheet).flatMap(({ headerMap }) => [...headerMap.keys()]))
  return (
    detectInvoiceWorkbookSheet(workbook) !== undefined ||
    sheetsNamedAsRegister(workbook).some((sheet) => namedColumns(sheet).size >= 2)
  )
}

export function detectInvoiceWorkbookSheet(workbook: Workbook): RegisterSheet | undefined {
  const named = sheetsNamedAsRegister(workbook)
  const headers = (named.length ? named : workbook.sheets).flatMap(possibleHeaders)
  const first = headers.find((it) => isRecognised(it) && (named.length || namesAmount(it)))
  const register = first && (withNamesBelow(first) ?? first)
  // No other workbook becomes a register by two rows that only together have its columns.
  if (register ? hasDate(register) : !named.length) return register
  return headers.flatMap((it) => withNamesBelow(it) ?? []).find(hasDate) ?? register
}

function hasDate({ headerMap }: RegisterSheet): boolean {
  return headerMap.has('invoice_date')
}

function isRecognised({ headerMap }: RegisterSheet): boolean {
  return RECOGNISED_BY.every((column) => headerMap.has(column))
}

/** Outside a sheet named as a register, a mere total beside a tax may be somebody's wages. */
function namesAmount({ headerMap }: RegisterSheet): boolean {
  return headerMap.get('pay_amount')?.some(({ header }) => registerColumnOf(header)) ?? false
}

/**
 * The register when its 金额 stands above several columns, whose names lie one row lower, or when a
 * needed column is named only there: 开票日期 below 发票.
 */
function withNamesBelow(register: RegisterSheet): RegisterSheet | undefined {
  const { sheet, headerRow, header, headerMap } = register
  const below = (sheet.rows[headerRow + 1] ?? []).map(withoutBlanks)
  const isHeader = isRecognised(register)
  if ([...below, ...(isHeader ? [] : header)].some((text) => VALUE.test(text))) return undefined
  // It may be a total that stands above the lines.
  if (below.every((text) => !/\p{L}/u.test(text) || isTotal(text))) return undefined

  const titleOf = (index: number) => header.findLastIndex((text, at) => at <= index && text)
  const isUnderAmount = (index: number) =>
    headerMap.get('pay_amount')?.some((amount) => amount.index === titleOf(index))
  const width = Math.max(header.length, below.length)
  const names = Array.from({ length: width }, (_, at) => {
    const title = header[at] ?? ''
    if (!below[at]) return title
    const name = nameBelow(header[titleOf(at)] ?? '', below[at])
    // Below the label 收款人 of a form, 序号 is no payee.
    const isPart = isHeader && title && !isUnderAmount(at) && !readHeader(name, at)
    return isPart ? title : name
  })
  const found = readHeaderRow(sheet, headerRow + 1, names)
  const isAmountDivided = found.headerMap
    .get('pay_amount')
    ?.some(({ index }) => below[index] && isUnderAmount(index))
  const isCompleted = NEEDED.some((column) => !headerMap.has(column) && found.headerMap.has(column))
  if (!isRecognised(found) || !(isAmountDivided || isCompleted)) return undefined
  return withNamesBelow(found) ?? found
}

/** 金额 below 报销信息 is 报销金额, and 户名 below 收款人 is 收款人. */
function nameBelow(title: string, text: string): string {
  if (/收款|科目/.test(title) && /^(姓名|户名|名称|全称)$/.test(text)) return title
  const whole = title.replace(/(信息|情况)$/, '') + text
  if (COLUMN_NAMES.includes(whole) || AFTER_CUT.test(whole)) return whole
  return (/金额|价税合计/.test(title) && NAMES_UNDER_AMOUNT[text]) || text
}

export function sheetsNamedAsRegister({ sheets }: Workbook): WorkbookSheet[] {
  return sheets.filter((sheet) => withoutBlanks(sheet.name) === REGISTER_SHEET_NAME)
}

/** Where the line has the column's value. One that is empty gives way to the next of its kind. */
export function placeInLine(
  { sheet, headerMap }: RegisterSheet,
  row: number,
  column: RegisterColumn,
): number {
  const isFilled = (cell: HeaderCell) => {
    const [shown, held] = [sheet.rows, sheet.values].map((cells) => cells[row]?.[cell.index])
    const text = withoutBlanks(shown) + withoutBlanks(held)
    if (isAfterCut(cell)) return NOT_ZERO.test(text)
    return (NAME_COLUMNS.includes(cell.column) ? NAME : ANY_TEXT).test(text)
  }
  const payee = headerMap.get('payee_name')?.find(isFilled)
  const cells = (headerMap.get(column) ?? []).filter(
    (cell) => !ACCOUNT_COLUMNS.includes(column) || !payee || mayBelongTo(payee, cell),
  )
  return (cells.find(isFilled) ?? cells.at(0))?.index ?? -1
}

/** The hotel's account is not that of the colleague who has paid it. */
function mayBelongTo(payee: HeaderCell, account: HeaderCell): boolean {
  const holder = PAYEE_PREFIX.exec(account.header)?.[1] ?? ANY_PAYEE
  return holder === ANY_PAYEE || payee.header.startsWith(holder)
}

/** The header text alone: without notes in brackets and marks. */
function normalizeInvoiceWorkbookHeader(text: string): string {
  return text.replace(/[（(][^）)]*[）)]/g, '').replace(/[*＊:：]/g, '')
}

/** Each of the first filled rows, read as if it were the header. */
function possibleHeaders(sheet: WorkbookSheet): RegisterSheet[] {
  return [...sheet.rows.entries()]
    .map(([headerRow, cells]) => ({ headerRow, texts: cells.map(withoutBlanks) }))
    .filter(({ texts }) => texts.some(Boolean))
    .slice(0, SEARCHED_ROWS)
    .map(({ headerRow, texts }) => readHeaderRow(sheet, headerRow, texts))
}

function readHeaderRow(sheet: WorkbookSheet, headerRow: number, header: string[]): RegisterSheet {
  const named = header.flatMap((text, index) => readHeader(text, index) ?? [])
  const headers = withAmountsBeforeCut([...named, ...totalWithTax(header, named)])
  const inOrder = [...headers, ...pricesWithoutTax(headers)].toSorted((a, b) => a.rank - b.rank)
  return { sheet, headerRow, header, headerMap: Map.groupBy(inOrder, ({ column }) => column) }
}

function readHeader(text: string, index: number): HeaderCell | undefined {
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

function isAfterCut({ header, column }: HeaderCell): boolean {
  return column === 'pay_amount' && AFTER_CUT.test(header)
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

function isTotal(text: string): boolean {
  const isOther = text.includes(IN_WORDS) || WITHOUT_TAX.test(text)
  return TOTAL.test(normalizeInvoiceWorkbookHeader(text)) && !isOther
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
