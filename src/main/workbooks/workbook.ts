import { columnLetter } from '../../shared/columns.ts'

export interface Workbook {
  sheets: WorkbookSheet[]
}

/** Every row and column number counts from 0 at the first cell of the sheet's used range. */
export interface WorkbookSheet {
  name: string
  /** Where the used range begins in the sheet itself, for messages that name a row. */
  firstRow: number
  firstColumn: number
  /** What each cell shows; null where it shows nothing. */
  rows: (string | null)[][]
  /** The numbers, dates and truth values behind the shown texts; null where there is only text. */
  values: (number | boolean | Date | null)[][]
  /** Cells whose formula gave an error or was saved without its result. */
  failedCells: FailedCell[]
  /** Only when read with `cellFormula`. */
  formulaCells?: { row: number; column: number }[]
  merges: CellRange[]
  /** Only when read with `cellStyles`. */
  columns?: { pixelWidth?: number; isHidden: boolean }[]
  /** Only with `cellStyles`: how wide the used range is, empty columns included. */
  columnCount?: number
}

interface FailedCell {
  row: number
  column: number
  /** The error as the cell shows it; absent for a formula without result. */
  error?: string
}

interface CellRange {
  firstRow: number
  firstColumn: number
  lastRow: number
  lastColumn: number
}

const MAX_FILLED_CELLS = 1_000_000

/** For whoever fills out a range of a sheet: one stray cell far out would take all memory. */
export function assertRangeFits(
  { name, firstRow, firstColumn }: WorkbookSheet,
  rowCount: number,
  columnCount: number,
  mostColumns = columnCount,
) {
  if (rowCount * columnCount <= MAX_FILLED_CELLS && columnCount <= mostColumns) return
  throw new Error(tooFarOut(name, firstRow + rowCount - 1, firstColumn + columnCount - 1))
}

export function tooFarOut(sheetName: string, row: number, column: number): string {
  return `工作表“${sheetName}”的内容一直到 ${columnLetter(column)}${row + 1} 单元格，超出了能处理的范围。请在 Excel 中把表格右边的列和下面的行整列整行删除，或拆分表格，保存后重试`
}

type CellValue = string | number | boolean | Date | null

export function findSheet(workbook: Workbook, name: string): WorkbookSheet | undefined {
  return workbook.sheets.find((sheet) => sheet.name === name)
}

export function cellValue(sheet: WorkbookSheet, row: number, column: number): CellValue {
  return sheet.values[row]?.[column] ?? sheet.rows[row]?.[column] ?? null
}

/** A cell of the model that `readWorkbookModel` gives, as a plain value. */
export function excelCellToValue(cell: unknown): string | number | boolean | null {
  if (cell === null || cell === undefined) return null
  if (cell instanceof Date)
    return Number.isNaN(cell.getTime()) ? null : cell.toISOString().slice(0, 10)
  if (typeof cell !== 'object') return cell as string | number | boolean
  // The text of a link may itself be rich text.
  if ('text' in cell) return excelCellToValue(cell.text)
  if ('richText' in cell && Array.isArray(cell.richText))
    return cell.richText.map((run) => run?.text ?? '').join('')
  if ('result' in cell) return excelCellToValue(cell.result)
  // The reader leaves out a formula's result of 0.
  if ('error' in cell || 'formula' in cell || 'sharedFormula' in cell) return null
  return String(cell)
}
