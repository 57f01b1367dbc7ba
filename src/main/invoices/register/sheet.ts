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
  headerRow: number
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
  const register = (named.length ? named : workbook.sheets)
    .flatMap(possibleHeaders)
    .find((header) => isRecognised(header) && (named.length || namesAmount(header)))
  return register && (withNamesBelow(register) ?? register)
}

function isRecognised({ headerMap }: RegisterSheet): boolean {
  return RECOGNISED_BY.every((column) => headerMap.has(column))
}

/** Outside a sheet named as a register, a mere total beside a tax may be somebody's wages. */
function namesAmount({ headerMap }: RegisterSheet): boolean {
  return headerMap.get('pay_amount')?.some(({ header }) => registerColumnOf(header)) ?? false
}

/** The register when its 金额 stands above several columns, whose names lie one row lower. */
function withNamesBelow({ sheet, headerRow, headerMap }: RegisterSheet): RegisterSheet | undefined {
  const header = sheet.rows[headerRow].slice()
  const below = (sheet.rows[headerRow + 1] ?? []).map(withoutBlanks)
  const amounts = (headerMap.get('pay_amount') ?? []).map(({ index }) => index)
  const isUnderAmount = (index: number) =>
    amounts.includes(header.findLastIndex((text, at) => at <= index && withoutBlanks(text)))
  const names = below.map((text, at) => (isUnderAmount(at) && NAMES_UNDER_AMOUNT[text]) || text)
  const isNamed = names.some(
    (name, at) =>
      isUnderAmount(at) && (isTotal(name) || readHeader(name, at)?.column === 'pay_amount'),
  )
  if (!isNamed || below.some((text) => /\d/.test(text))) return undefined

  for (const index of amounts) if (below[index]) header[index] = null
  names.forEach((name, index) => {
    if (readHeader(name, index) || isTax(name) || isTotal(name)) header[index] = name
  })
  const register = readHeaderRow(sheet, headerRow + 1, header)
  return isRecognised(register) ? register : undefined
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
    .filter(([, cells]) => cells.some((cell) => withoutBlanks(cell) !== ''))
    .slice(0, SEARCHED_ROWS)
    .map(([headerRow, cells]) => readHeaderRow(sheet, headerRow, cells))
}

function readHeaderRow(
  sheet: WorkbookSheet,
  headerRow: number,
  cells: readonly (string | null)[],
): RegisterSheet {
  const texts = Array.from(cells, withoutBlanks)
  const named = texts.flatMap((text, index) => readHeader(text, index) ?? [])
  const headers = withAmountsBeforeCut([...named, ...totalWithTax(texts, named)])
  const inOrder = [...headers, ...pricesWithoutTax(headers)].toSorted((a, b) => a.rank - b.rank)
  return { sheet, headerRow, headerMap: Map.groupBy(inOrder, ({ column }) => column) }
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
