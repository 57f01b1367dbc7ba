import { withoutBlanks } from '../../../shared/text.ts'
import { readExternalWorkbook, type Workbook, type WorkbookSheet } from '../../workbooks/index.ts'
import {
  type HeaderCell,
  type HeaderMap,
  isAfterCut,
  isTotal,
  mayBelongTo,
  nameBelow,
  namesAmount,
  namesColumn,
  type RegisterColumn,
  readHeader,
} from './header.ts'

/** Neither the “/” of a cell that does not apply, nor the number in 收款人电话 or 开户行行号. */
const NAME = /\p{L}{2}/u
const ANY_TEXT = /[\p{L}\p{N}]/u
const NOT_ZERO = /\p{L}{2}|(?![0０])\p{N}/u
const NAME_COLUMNS: RegisterColumn[] = ['payee_name', 'payee_bank']
const ACCOUNT_COLUMNS: RegisterColumn[] = ['payee_account', 'payee_bank']
const RECOGNISED_BY: RegisterColumn[] = ['payee_name', 'reimbursement_subject', 'pay_amount']
const NEEDED: RegisterColumn[] = [...RECOGNISED_BY, 'invoice_date']
/** 2025 or 单位：元 in place of a name; 开票日期（8位数字） is one. */
const VALUE = /^[^（(]*(\d|[:：].)/
const REGISTER_SHEET_NAME = '发票登记'
const SEARCHED_ROWS = 20

/** Rows and columns count from 0, as in `WorkbookSheet`. */
export interface RegisterSheet {
  sheet: WorkbookSheet
  /** The lower one where the header has two. */
  headerRow: number
  header: string[]
  headerMap: HeaderMap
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
  // Lists of wages have payees, taxes and totals too.
  const first = headers.find(
    (it) => isRecognised(it) && (named.length || namesAmount(it.headerMap)),
  )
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
    const isPart = isHeader && title && !isUnderAmount(at) && !namesColumn(name)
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

/** Each of the first filled rows, read as if it were the header. */
function possibleHeaders(sheet: WorkbookSheet): RegisterSheet[] {
  return [...sheet.rows.entries()]
    .map(([headerRow, cells]) => ({ headerRow, texts: cells.map(withoutBlanks) }))
    .filter(({ texts }) => texts.some(Boolean))
    .slice(0, SEARCHED_ROWS)
    .map(({ headerRow, texts }) => readHeaderRow(sheet, headerRow, texts))
}

function readHeaderRow(sheet: WorkbookSheet, headerRow: number, header: string[]): RegisterSheet {
  return { sheet, headerRow, header, headerMap: readHeader(header) }
}
