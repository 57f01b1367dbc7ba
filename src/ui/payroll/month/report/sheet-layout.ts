/** How a report sheet is drawn as a plain table. */

import { columnIndex } from '../../../../shared/columns.ts'
import { sum } from '../../../../shared/lists.ts'
import { formatMoneyZh } from '../../../../shared/money.ts'
import type { ReportRow, ReportSheet } from '../../../../shared/payroll/outputs/report.ts'
import { isSalaryAmountField } from '../../../../shared/worksheets/salary.ts'

/** The least width of the sheets whose lines are never broken. */
const WIDE_SHEETS_MM: ReadonlyMap<string, number> = new Map([
  ['补发工资', 430],
  ['保险导入', 330],
])

/**
 * Undefined for a sheet without a set least width.
 */
export function wideSheetMm({ name }: ReportSheet): number | undefined {
  return WIDE_SHEETS_MM.get(name)
}

/**
 * Widths are relative: 1 and 3 become 25.000% and 75.000%. Without widths the columns share
 * equally, and a total of 0 is replaced by the column count so that nothing is divided by zero.
 */
export function columnShares({ columns, columnWidths }: ReportSheet): string[] {
  const widths = columnWidths?.length ? columnWidths : columns.map(() => 1)
  const total = sum(widths) || columns.length
  return widths.map((width) => `${((width / total) * 100).toFixed(3)}%`)
}

export function sheetCellText({ columns }: ReportSheet, row: ReportRow, column: number): string {
  const [title = '', value] = [columns.at(column), row[column]]
  // Both tests must hold: text in an amount column is shown as it stands, and so is a number in
  // any other column.
  const isAmount = isSalaryAmountField(title) || title.endsWith('金额')
  return isAmount && typeof value === 'number' ? formatMoneyZh(value) : String(value ?? '')
}

/** The cells of one row that no merged range covers, each with what it spans. */
export function visibleCells(sheet: ReportSheet, row: number) {
  const ranges = (sheet.merges ?? [])
    .map(readRange)
    .filter(({ first, last }) => first.row <= row && row <= last.row)
  // A row may be longer than the list of titles, which can even be empty; its extra cells are
  // still drawn.
  const length = Math.max(sheet.columns.length, sheet.rows[row].length)
  return Array.from({ length }, (_, column) => column).flatMap((column) => {
    const range = ranges.find(({ first, last }) => first.column <= column && column <= last.column)
    if (!range) return { column, rowspan: 1, colspan: 1 }
    const { first, last } = range
    // Only the top left cell of a range is drawn. For A1:B2, row 0 gives one cell spanning 2 by 2
    // and row 1 starts at column 2.
    if (first.row !== row || first.column !== column) return []
    return { column, rowspan: last.row - row + 1, colspan: last.column - column + 1 }
  })
}

/**
 * Turns A1:B2 into rows and columns counted from 0. A single reference is both first and last, and
 * one that cannot be read counts as A1.
 */
function readRange(range: string) {
  const [first, last = first] = range.split(':').map((reference) => {
    const [, letters = 'A', digits = '1'] = /^([A-Z]+)(\d+)$/.exec(reference.toUpperCase()) ?? []
    return { row: Number(digits) - 1, column: columnIndex(letters) }
  })
  return { first, last }
}
