/*
 * Reads the months that the rows of a source sheet cover and tallies the rows by range. The
 * columns are looked up once from the header row, and the returned function then reads row after
 * row. Its result fits addPeriodRange, which changes the caller's array in place. A cell that
 * names no month gives undefined instead of an error.
 */
import type { PeriodHeaders } from '../../../shared/payroll/sources/source-headers.ts'
import type { SourcePeriodRange } from '../../../shared/payroll/sources/sources.ts'
import { payrollPeriodKey } from '../../../shared/periods.ts'
import { toTrimmedText } from '../../../shared/text.ts'
import type { WorkbookSheet } from '../../workbooks/index.ts'
import { findHeaderColumn, type Grid, mergedCellValue } from './grid.ts'

/** Month keys; absent where the cell names no month. */
export interface RowPeriod {
  start?: string
  end?: string
}

export function rowPeriodReader(
  sheet: WorkbookSheet,
  grid: Grid,
  headerRow: number,
  { start, end, single }: PeriodHeaders,
): (row: number) => RowPeriod {
  const [startColumn, endColumn, singleColumn] = [start, end, single].map((names) =>
    findHeaderColumn(grid[headerRow], names),
  )
  const monthAt = (row: number, column: number) =>
    parseYearMonthCell(mergedCellValue(sheet, grid, row, column))
  // A start or end cell of its own goes before the single column, which fills whichever is absent;
  // with the single column alone, both ends are the same month.
  return (row) => ({
    start: monthAt(row, startColumn) ?? monthAt(row, singleColumn),
    end: monthAt(row, endColumn) ?? monthAt(row, singleColumn),
  })
}

/** Counts a row under its range; false when neither end names a month. */
export function addPeriodRange(ranges: SourcePeriodRange[], { start, end }: RowPeriod): boolean {
  // A row with one end counts as that month alone: only an end of 2024-03 gives March to March.
  const [startMonth, endMonth] = [start ?? end, end ?? start]
  if (!startMonth || !endMonth) return false
  const known = ranges.find(
    (range) => range.startMonth === startMonth && range.endMonth === endMonth,
  )
  if (known) known.rowCount += 1
  else ranges.push({ startMonth, endMonth, rowCount: 1 })
  return true
}

/** The month key of a date, a spreadsheet's day number or a text: 2024年3月, 2024/3/1, 202403. */
export function parseYearMonthCell(value: unknown): string | undefined {
  if (value instanceof Date) return formatYearMonth(value.getFullYear(), value.getMonth() + 1)
  if (typeof value === 'number') {
    // Day 0 is 30 December 1899, so 45352 becomes 1 March 2024. Building and reading the date both
    // in UTC keeps the local time zone from shifting the month.
    const day = new Date(Date.UTC(1899, 11, 30 + value))
    return formatYearMonth(day.getUTCFullYear(), day.getUTCMonth() + 1)
  }
  const text = toTrimmedText(value)
  // The last pattern sees the digits alone and needs exactly six or eight of them. Without a match
  // both parts become NaN, which fails the range check below.
  const [, year, month] =
    /(\d{4})\s*年\s*(\d{1,2})\s*月/.exec(text) ??
    /(\d{4})[-/.](\d{1,2})/.exec(text) ??
    /^(\d{4})(\d\d)(\d\d)?$/.exec(text.replace(/\D/g, '')) ??
    []
  return formatYearMonth(Number(year), Number(month))
}

function formatYearMonth(year: number, month: number): string | undefined {
  return year >= 1900 && month >= 1 && month <= 12 ? payrollPeriodKey({ year, month }) : undefined
}
