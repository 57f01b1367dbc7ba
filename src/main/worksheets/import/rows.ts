import { parseNumberOrKeepText } from '../../../shared/money.ts'
import { isSalaryWorksheetName } from '../../../shared/personnel.ts'
import { SUMMED_SALARY_FIELDS } from '../../../shared/salary.ts'
import {
  type WorksheetColumn,
  type WorksheetDefinition,
  worksheetColumnType,
} from '../../../shared/worksheets.ts'
import { readExternalWorkbook, type WorkbookSheet } from '../workbooks/index.ts'
import {
  assertNoUnregisteredHeaders,
  findBestHeaderRow,
  headerKey,
  headersOf,
  importColumnMap,
  mapLayoutHeadersToColumns,
} from './headers.ts'
import {
  findSpecialLayout,
  isLayoutDataRow,
  type SheetLayout,
  selectImportSheet,
  sheetHasLayoutTitle,
} from './layouts.ts'

export type FileCell = string | number | null

/** A row of a file under its header texts. They come from outside: it must have no prototype. */
export type FileRow = Record<string, FileCell>

/** Excel keeps 15 digits of a number; an account or identity number beyond that has lost its end. */
const FIRST_NUMBER_WITH_LOST_DIGITS = 1e15
/** So the same number stands in a csv file that Excel has saved. */
const TEXT_WITH_LOST_DIGITS = /^\d(\.\d+)?E\+(1[5-9]|[2-9]\d)$/i

export async function readWorksheetRowsFromWorkbookFile(
  filePath: string,
  worksheet: WorksheetDefinition,
  { allowUnknownHeaders = false } = {},
): Promise<FileRow[]> {
  const sheet = selectImportSheet(await readExternalWorkbook(filePath), worksheet)
  const layout = findSpecialLayout(worksheet.name)
  return layout && sheetHasLayoutTitle(sheet, layout)
    ? readSpecialLayoutRows(sheet, worksheet, layout)
    : readGenericSheetRows(sheet, worksheet, allowUnknownHeaders)
}

/** Every header of the rows once, in the order in which they meet. */
export function headersIn(rows: readonly FileRow[]): string[] {
  const headers = new Set<string>()
  for (const row of rows) for (const header in row) headers.add(header)
  return [...headers]
}

/** The cell under a header, also when the file writes the header with blanks. */
export function cellUnder(row: FileRow, fieldName: string): FileCell {
  const header = fieldName in row ? fieldName : findHeader(Object.keys(row), fieldName)
  return header === undefined ? null : row[header]
}

export function findHeader(headers: readonly string[], fieldName: string): string | undefined {
  return headers.find((header) => headerKey(header) === fieldName)
}

function readGenericSheetRows(
  sheet: WorkbookSheet,
  worksheet: WorksheetDefinition,
  allowUnknownHeaders: boolean,
): FileRow[] {
  const headerRow = findBestHeaderRow(sheet.rows, [worksheet])?.index ?? 0
  const headers = sheet.rows[headerRow]
  if (!headers) throw new Error('Excel 中没有可读取的表头')
  if (!allowUnknownHeaders) assertNoUnregisteredHeaders(headersOf(headers), worksheet)

  assertAmountsStandOnce(headers, worksheet)
  const reader = new CellReader(sheet, worksheet, uniqueKeys(headers, sheet))
  reader.checkMergedRows(headerRow + 1)
  const rows: FileRow[] = []
  for (let row = headerRow + 1; row < sheet.rows.length; row++)
    if (sheet.rows[row].some((cell) => cell !== null)) rows.push(reader.readRow(row))
  reader.assertAllUsable()
  return rows
}

/** Of two columns for the same amount one would be left out of everybody's pay. */
function assertAmountsStandOnce(
  headers: readonly (string | null)[],
  worksheet: WorksheetDefinition,
) {
  if (!isSalaryWorksheetName(worksheet.name)) return
  const fields = importColumnMap(worksheet)
  const amounts = headers.flatMap((header) => {
    const name = fields.get(headerKey(header))?.name
    return name && SUMMED_SALARY_FIELDS.has(name) ? name : []
  })
  const repeated = amounts.find((name, index) => amounts.indexOf(name) < index)
  if (repeated)
    throw new Error(
      `导入已暂停：${worksheet.name} 的 Excel 中有两列“${repeated}”，无法确定以哪一列为准。请只保留一列后，再重新导入。`,
    )
}

function readSpecialLayoutRows(
  sheet: WorkbookSheet,
  worksheet: WorksheetDefinition,
  layout: SheetLayout,
): FileRow[] {
  const labels = layout.hardcodedHeaders ?? mapLeafHeaders(sheet, worksheet, layout)
  const reader = new CellReader(sheet, worksheet, labels)
  const rows: FileRow[] = []
  for (let index = layout.dataStartRow; index < sheet.rows.length; index++) {
    if (!isLayoutDataRow(layout, sheet.rows[index])) continue
    const row = reader.readRow(index)
    for (const label in row) if (row[label] === null) delete row[label]
    if (Object.keys(row).length) rows.push(row)
  }
  reader.assertAllUsable()
  return rows
}

function mapLeafHeaders(
  sheet: WorkbookSheet,
  worksheet: WorksheetDefinition,
  { leafHeaderRow }: SheetLayout,
): string[] {
  const headers = sheet.rows[leafHeaderRow]
  if (!headers) throw new Error(`未找到第 ${leafHeaderRow + 1} 行表头`)
  return mapLayoutHeadersToColumns(headersOf(headers), worksheet)
}

/** A repeated header gets _1, _2 …; a column without one is told by its place. */
function uniqueKeys(headers: readonly (string | null)[], sheet: WorkbookSheet): string[] {
  const width = sheet.rows.reduce((widest, row) => Math.max(widest, row.length), 0)
  const occurrences = new Map<string, number>()
  return Array.from({ length: width }, (_, index) => {
    const header = headers[index] || `（第 ${sheet.firstColumn + index + 1} 列）`
    const repeats = occurrences.get(header) ?? 0
    occurrences.set(header, repeats + 1)
    return repeats ? `${header}_${repeats}` : header
  })
}

class CellReader {
  readonly #sheet: WorkbookSheet
  readonly #worksheetName: string
  readonly #columns: { label: string; index: number; field?: WorksheetColumn; isNumber: boolean }[]
  readonly #failedCells: ReadonlyMap<string, string>
  readonly #problems: string[] = []

  /** A column whose label is "" is not read. */
  constructor(sheet: WorkbookSheet, worksheet: WorksheetDefinition, labels: readonly string[]) {
    const fields = importColumnMap(worksheet)
    this.#sheet = sheet
    this.#worksheetName = worksheet.name
    this.#columns = labels.flatMap((label, index) => {
      const field = fields.get(headerKey(label))
      const isNumber = field !== undefined && worksheetColumnType(field) === 'REAL'
      return label ? { label, index, field, isNumber } : []
    })
    this.#failedCells = new Map(
      sheet.failedCells.map(({ row, column, error }) => [
        `${row} ${column}`,
        error ? `公式结果为 ${error}` : '公式没有保存计算结果',
      ]),
    )
  }

  readRow(row: number): FileRow {
    const texts = this.#sheet.rows[row]
    const values = this.#sheet.values[row]
    const result: FileRow = Object.create(null)
    for (const { label, index, field, isNumber } of this.#columns) {
      const text = texts[index] ?? null
      const value = values[index]
      if (isNumber) result[label] = typeof value === 'number' ? value : numberOrText(text)
      else result[label] = text
      if (!field) continue
      const failure = this.#failedCells.size && this.#failedCells.get(`${row} ${index}`)
      if (failure) this.#report(row, field, failure)
      else if (!isNumber && hasLostDigits(value, text))
        this.#report(row, field, `长编号按数字保存，末几位已丢失（${text}）`)
      else if (isNumber && this.#isMisreadAmount(field, result[label]))
        this.#report(row, field, `“${text}”不是数字`)
    }
    return result
  }

  /** Only the first of merged rows has the value; the next person would be paid nothing. */
  checkMergedRows(firstDataRow: number) {
    if (!isSalaryWorksheetName(this.#worksheetName)) return
    for (const { firstRow, lastRow, firstColumn } of this.#sheet.merges) {
      const field = this.#columns.find(({ index }) => index === firstColumn)?.field
      if (field && firstRow >= firstDataRow && lastRow > firstRow)
        this.#report(firstRow, field, '与下面的行合并成一格，无法确定各人的数据')
    }
  }

  /** No amount may turn into none without a word, nor two numbers cut short into one person. */
  assertAllUsable() {
    if (!this.#problems.length) return
    throw new Error(
      [
        `导入已暂停：${this.#worksheetName} 的 Excel 中有 ${this.#problems.length} 个单元格无法使用。`,
        ...this.#problems.slice(0, 6),
        '请在 Excel 中更正（长编号请先设为文本格式再重新填写）并保存后，再重新导入。',
      ].join('\n'),
    )
  }

  /** "1000元" would count 0 in the person's pay; "—" or "无" is meant to. */
  #isMisreadAmount(field: WorksheetColumn, cell: FileCell) {
    return (
      typeof cell === 'string' &&
      /[\d０-９]/.test(cell) &&
      SUMMED_SALARY_FIELDS.has(field.name) &&
      isSalaryWorksheetName(this.#worksheetName)
    )
  }

  #report(row: number, field: WorksheetColumn, problem: string) {
    this.#problems.push(`第 ${this.#sheet.firstRow + row + 1} 行「${field.name}」：${problem}`)
  }
}

function hasLostDigits(value: unknown, text: string | null): boolean {
  return typeof value === 'number'
    ? value >= FIRST_NUMBER_WITH_LOST_DIGITS
    : text !== null && TEXT_WITH_LOST_DIGITS.test(text.trim())
}

/** Without its commas "1.000,50" or "1,50" would be another amount. */
function numberOrText(text: string | null): FileCell {
  if (text === null) return null
  const hasStrangeComma = /,(?!\d{3})|\..*,/.test(text.normalize('NFKC'))
  return hasStrangeComma ? text : parseNumberOrKeepText(text)
}
