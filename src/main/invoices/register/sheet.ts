import { isTotalLabel, withoutBlanks } from '../../../shared/text.ts'
import { readExternalWorkbook, type Workbook, type WorkbookSheet } from '../../workbooks/index.ts'
import {
  type Header,
  type HeaderCell,
  isPlainAmount,
  isTellingAmount,
  mayBelongTo,
  nameBelow,
  namesColumn,
  readHeader,
  type TextColumn,
} from './header.ts'
import { isAmount } from './payments.ts'

/** Neither the “/” of a cell that does not apply, nor the number in 收款人电话 or 开户行行号. */
const NAME = /\p{L}{2}/u
const ANY_TEXT = /[\p{L}\p{N}]/u
const NAME_COLUMNS: TextColumn[] = ['payee_name', 'payee_bank']
const ACCOUNT_COLUMNS: TextColumn[] = ['payee_account', 'payee_bank']
/** 2025 or 单位：元 in place of a name; 开票日期（8位数字） and 其中：税额 are names. */
const VALUE = /^(?!其中)[^（(]*(\d|[:：].)/
const REGISTER_SHEET_NAME = '发票登记'
const SEARCHED_ROWS = 20

/** Rows and columns count from 0, as in `WorkbookSheet`. */
export interface RegisterSheet {
  sheet: WorkbookSheet
  /** The lower one where the header has two. */
  headerRow: number
  header: Header
}

export interface RowRange {
  firstRow: number
  /** Behind the last one. */
  endRow: number
}

/** Whether a workbook is a list of invoices to reimburse rather than a worksheet's rows. */
export async function shouldRouteToInvoiceWorkbookFile(filePath: string): Promise<boolean> {
  const workbook = await readExternalWorkbook(filePath).catch(() => undefined)
  return workbook !== undefined && shouldRouteToInvoiceWorkbook(workbook)
}

export function shouldRouteToInvoiceWorkbook(workbook: Workbook): boolean {
  return (
    detectInvoiceWorkbookSheet(workbook) !== undefined ||
    sheetsNamedAsRegister(workbook).some((sheet) => {
      const headers = possibleHeaders(sheet).map(({ header }) => header)
      const texts = new Set(headers.flatMap((header) => [...header.texts.keys()]))
      return texts.size + Number(headers.some((header) => amountsOf(header).length)) >= 2
    })
  )
}

export function detectInvoiceWorkbookSheet(workbook: Workbook): RegisterSheet | undefined {
  const named = sheetsNamedAsRegister(workbook)
  const headers = (named.length ? named : workbook.sheets).flatMap(possibleHeaders)
  const whole = (register: RegisterSheet) => withNamesBelow(register) ?? register
  const first = headers.find(
    (it) =>
      isRecognised(it) &&
      (named.length || it.header.names.some(isPlainAmount) || hasDate(whole(it))),
  )
  // The row above may say whose account each is: 付款信息, 收款信息.
  const above = first && headers[headers.indexOf(first) - 1]
  const titled = above?.sheet === first?.sheet && above && withNamesBelow(above)
  const found = titled || (first && whole(first))
  const register = found && withoutNextTable(found)
  // No other workbook becomes a register by two rows that only together have its columns.
  if (register ? hasDate(register) : !named.length) return register
  return headers.flatMap((it) => withNamesBelow(it) ?? []).find(hasDate) ?? register
}

/** Behind an empty column another table may lie, unless what is paid stands there. */
function withoutNextTable(register: RegisterSheet): RegisterSheet {
  const { sheet, headerRow, header } = register
  const gap = header.names.findIndex((name, at) => {
    if (name || sheet.rows.slice(headerRow).some((cells) => cells[at])) return false
    const isMerged = sheet.merges.some(
      ({ firstRow, firstColumn, lastColumn }) =>
        firstRow === headerRow && firstColumn < at && at <= lastColumn,
    )
    const own = readHeaderRow(sheet, headerRow, header.names.slice(0, at))
    const next = header.names.slice(at).find(Boolean) ?? ''
    return !isMerged && !isTellingAmount(next) && isRecognised(own) && hasDate(own)
  })
  return gap < 0 ? register : readHeaderRow(sheet, headerRow, header.names.slice(0, gap))
}

function hasDate({ header }: RegisterSheet): boolean {
  return header.texts.has('invoice_date')
}

function amountsOf({ amounts }: Header) {
  return amounts.filter(isAmount)
}

function isRecognised({ header }: RegisterSheet): boolean {
  const { texts } = header
  return (
    texts.has('payee_name') && texts.has('reimbursement_subject') && amountsOf(header).length > 0
  )
}

/**
 * The register when its 金额 stands above several columns, whose names lie one row lower, or when a
 * needed column is named only there: 开票日期 below 发票.
 */
function withNamesBelow(register: RegisterSheet): RegisterSheet | undefined {
  const { sheet, headerRow, header } = register
  const titles = header.names
  const below = (sheet.rows[headerRow + 1] ?? []).map(withoutBlanks)
  const isHeader = isRecognised(register)
  if ([...below, ...(isHeader ? [] : titles)].some((text) => VALUE.test(text))) return undefined
  // It may be a total that stands above the lines.
  if (below.every((text) => !/\p{L}/u.test(text) || isTotalLabel(text))) return undefined

  const titleOf = (index: number) => titles.findLastIndex((text, at) => at <= index && text)
  const isUnderAmount = (index: number) =>
    amountsOf(header).some((it) => it.index === titleOf(index))
  const width = Math.max(titles.length, below.length)
  const names = Array.from({ length: width }, (_, at) => {
    const title = titles[at] ?? ''
    if (!below[at]) return title
    const name = nameBelow(titles[titleOf(at)] ?? '', below[at])
    // Below the label 收款人 of a form, 序号 is no payee.
    const isPart = isHeader && title && !isUnderAmount(at) && !namesColumn(name)
    return isPart ? title : name
  })
  const found = readHeaderRow(sheet, headerRow + 1, names)
  const isAmountDivided = amountsOf(found.header).some(({ index }) => below[index])
  const isCompleted = !isHeader || (!hasDate(register) && hasDate(found))
  if (!isRecognised(found) || !(isAmountDivided || isCompleted)) return undefined
  return withNamesBelow(found) ?? found
}

export function sheetsNamedAsRegister({ sheets }: Workbook): WorkbookSheet[] {
  return sheets.filter((sheet) => withoutBlanks(sheet.name) === REGISTER_SHEET_NAME)
}

/** Where the line has the column's text. One that is empty gives way to the next of its kind. */
export function placeInLine(
  { sheet, header }: RegisterSheet,
  row: number,
  column: TextColumn,
): number {
  const isFilled = (cell: HeaderCell) => {
    const [shown, held] = [sheet.rows, sheet.values].map((cells) => cells[row]?.[cell.index])
    const text = withoutBlanks(shown) + withoutBlanks(held)
    return (NAME_COLUMNS.includes(cell.column) ? NAME : ANY_TEXT).test(text)
  }
  const payee = header.texts.get('payee_name')?.find(isFilled)
  const cells = (header.texts.get(column) ?? []).filter(
    (cell) => !ACCOUNT_COLUMNS.includes(column) || !payee || mayBelongTo(payee, cell),
  )
  return (cells.find(isFilled) ?? cells.at(0))?.index ?? -1
}

/** Each of the first filled rows, read as if it were the header. */
function possibleHeaders(sheet: WorkbookSheet): RegisterSheet[] {
  return [...sheet.rows.entries()]
    .map(([headerRow, cells]) => ({ headerRow, texts: cells.map(withoutBlanks) }))
    .filter(({ texts }) => texts.some(Boolean))
    .slice(0, SEARCHED_ROWS)
    .map(({ headerRow, texts }) => readHeaderRow(sheet, headerRow, texts))
}

function readHeaderRow(sheet: WorkbookSheet, headerRow: number, names: string[]): RegisterSheet {
  return { sheet, headerRow, header: readHeader(names) }
}
