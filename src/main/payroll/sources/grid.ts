/** The cells of a source workbook. Rows and columns count from 0 at A1, wherever its data begins. */

import { columnLetter } from '../../../shared/columns.ts'
import { parseNumberLoose, parseNumberOrKeepText, roundMoney } from '../../../shared/money.ts'
import { normalizeHeaderText, toTrimmedText } from '../../../shared/text.ts'
import {
  assertRangeFits,
  readExternalWorkbook,
  type Workbook,
  type WorkbookSheet,
} from '../../workbooks/index.ts'

export type GridRow = readonly (string | null)[]
export type Grid = readonly GridRow[]

export async function readWorkbookForParsing(filePath: string): Promise<Workbook> {
  try {
    return await readExternalWorkbook(filePath, { cellDates: false })
  } catch (cause) {
    if ((cause as NodeJS.ErrnoException).code !== 'ENOENT') throw cause
    throw new Error(`找不到“${filePath}”，文件可能已被移动或改名。请重新选择后重试`, { cause })
  }
}

/** `fileLabel` names the file in the refusal: 社保文件. */
export async function readFirstSheet(filePath: string, fileLabel: string): Promise<WorkbookSheet> {
  const [sheet] = (await readWorkbookForParsing(filePath)).sheets
  if (!sheet) throw new Error(`${fileLabel}没有可读取的工作表`)
  return sheet
}

/** What each cell shows. */
export function sheetToRowArrays(sheet: WorkbookSheet): Grid {
  const { rows, firstRow, firstColumn } = sheet
  assertRangeFits(sheet, rows.length, firstColumn)
  const margin = Array<null>(firstColumn).fill(null)
  return [...Array<GridRow>(firstRow).fill([]), ...rows.map((row) => [...margin, ...row])]
}

/** An empty cell inside a merged range shows what the range's first cell holds. */
export function mergedCellValue(
  sheet: WorkbookSheet,
  grid: Grid,
  row: number,
  column: number,
): string | null {
  const value = grid[row]?.[column] ?? null
  if (toTrimmedText(value)) return value
  const merge = findMergedRange(sheet, row, column)
  return merge ? (grid[merge.firstRow]?.[merge.firstColumn] ?? null) : value
}

/** The merged range that a cell belongs to. */
export function findMergedRange(
  { merges, firstRow, firstColumn }: WorkbookSheet,
  row: number,
  column: number,
) {
  const [r, c] = [row - firstRow, column - firstColumn]
  const range = merges.find(
    (merge) =>
      merge.firstRow <= r && r <= merge.lastRow && merge.firstColumn <= c && c <= merge.lastColumn,
  )
  if (!range) return undefined
  return {
    firstRow: range.firstRow + firstRow,
    lastRow: range.lastRow + firstRow,
    firstColumn: range.firstColumn + firstColumn,
    lastColumn: range.lastColumn + firstColumn,
  }
}

/** The amount as the cell shows it, also as "(300.00)" or "¥1,234.50"; a cell without one gives its text. */
export function amountCell(sheet: WorkbookSheet, row: number, column: number): number | string {
  const text = sheet.rows[row - sheet.firstRow]?.[column - sheet.firstColumn] ?? ''
  const held = cellNumber(sheet, row, column)
  if (held === undefined) return parseNumberOrKeepText(text)
  const digits = text.replace(/[^\d.]/g, '')
  const decimals = digits.split('.')[1]?.length ?? 0
  // Other digits than the amount's stand in a percentage, or in a format with a text of its own.
  const isAmount = Math.abs(Number(digits) - Math.abs(held)) <= 0.50001 * 10 ** -decimals
  const amount = digits && isAmount ? Number(digits) : roundMoney(Math.abs(held))
  // Brackets tell a negative amount as well as a minus, and one of Excel's own formats only a colour.
  return held < 0 ? -amount + 0 : amount
}

/** The number that a cell holds, whatever it shows. */
export function cellNumber(sheet: WorkbookSheet, row: number, column: number): number | undefined {
  const value = sheet.values[row - sheet.firstRow]?.[column - sheet.firstColumn]
  return typeof value === 'number' ? value : undefined
}

/** Empty cells and texts count 0; a formula that gave no amount must not pass for one of them. */
export function readAmount(sheet: WorkbookSheet, row: number, column: number): number {
  assertCellHasResult(sheet, row, column)
  return parseNumberLoose(amountCell(sheet, row, column))
}

export function assertCellHasResult(sheet: WorkbookSheet, row: number, column: number) {
  const failed = findFailedCell(sheet, row, column)
  if (!failed) return
  const cell = `工作表“${sheet.name}”的 ${columnLetter(column)}${row + 1} 单元格`
  throw new Error(
    failed.error
      ? `${cell}是公式错误 ${failed.error}，读不出金额。请在 Excel 中改正并保存后重试`
      : `${cell}的公式没有保存计算结果，读不出金额。请用 Excel 打开并重新保存后重试`,
  )
}

/** A formula that gave an error, or was saved without its result. */
export function findFailedCell(sheet: WorkbookSheet, row: number, column: number) {
  return sheet.failedCells.find(
    (cell) => cell.row + sheet.firstRow === row && cell.column + sheet.firstColumn === column,
  )
}

/** The leftmost column that bears one of the names; -1 without any. */
export function findHeaderColumn(headers: GridRow, names: readonly string[]): number {
  const wanted = names.map(normalizeHeaderText)
  return headers.findIndex((header) => header && wanted.includes(normalizeHeaderText(header)))
}

export function findHeaderRowContainingAll(grid: Grid, names: readonly string[]): number {
  return grid.findIndex((row) => names.every((name) => findHeaderColumn(row, [name]) >= 0))
}
