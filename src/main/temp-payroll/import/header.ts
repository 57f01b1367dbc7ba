/** The names of a school-hired sheet's columns, which may take several rows. */

import { TEMPORARY_AMOUNT_FIELDS } from '../../../shared/temp-payroll/fields.ts'
import { toTrimmedText } from '../../../shared/text.ts'
import {
  findHeaderColumn,
  findHeaderRowContainingAll,
  findMergedRange,
  type Grid,
} from '../../payroll/sources/index.ts'
import type { WorkbookSheet } from '../../workbooks/index.ts'

export interface ColumnHeader {
  name: string
  /** The title that the column shares with its neighbours. */
  group: string
}

const AMOUNT_LABELS = TEMPORARY_AMOUNT_FIELDS.map(({ label }) => label)

export function readColumnHeaders(sheet: WorkbookSheet, grid: Grid) {
  const row = findHeaderRowContainingAll(grid, ['姓名', '证件号码'])
  if (row < 0) throw new Error('临时人员工资表缺少「姓名」或「证件号码」列名行')
  const nameColumn = findHeaderColumn(grid[row], ['姓名'])
  const lastRow = lastHeaderRow(sheet, grid, row, nameColumn)
  const firstRow = lastRow > row ? row : Math.max(row - 1, 0)
  const width = Math.max(...grid.slice(firstRow, lastRow + 1).map((cells) => cells.length))

  const headers = Array.from({ length: width }, (_, column): ColumnHeader => {
    const range = findMergedRange(sheet, firstRow, column)
    const isShared = range && range.lastColumn > range.firstColumn
    // A title that also stands over 姓名 is that of the whole sheet.
    const isGroup = isShared && !(range.firstColumn <= nameColumn && nameColumn <= range.lastColumn)
    return {
      name: nameOf(sheet, grid.slice(0, lastRow + 1), firstRow, column, width),
      group: isGroup ? textAt(grid, range.firstRow, range.firstColumn) : '',
    }
  })
  return { row, lastRow, headers }
}

/** 姓名 may be merged downwards, with the names of single amounts in the rows beside it. */
function lastHeaderRow(sheet: WorkbookSheet, grid: Grid, row: number, nameColumn: number): number {
  const mergedTo = findMergedRange(sheet, row, nameColumn)?.lastRow ?? row
  if (mergedTo > row) return Math.min(mergedTo, grid.length - 1)
  const isLowerHalf =
    !textAt(grid, row + 1, nameColumn) && findHeaderColumn(grid[row + 1] ?? [], AMOUNT_LABELS) >= 0
  return isLowerHalf ? row + 1 : row
}

/** The lowest text in the column's header, unless it is the title of several columns. */
function nameOf(
  sheet: WorkbookSheet,
  head: Grid,
  firstRow: number,
  column: number,
  width: number,
): string {
  const row = head.findLastIndex((_, at) => at >= firstRow && textAt(head, at, column))
  if (row < 0) return ''
  const range = findMergedRange(sheet, row, column)
  const isGroupTitle = range
    ? range.lastColumn > range.firstColumn
    : // Unmerged, it is told by the empty cell to its right.
      column + 1 < width && !textAt(head, row, column + 1)
  return row < head.length - 1 && isGroupTitle ? '' : textAt(head, row, column)
}

function textAt(grid: Grid, row: number, column: number): string {
  return toTrimmedText(grid[row]?.[column])
}
