/*
 * Models a report sheet as plain rows and turns it into a flat or printable form. Row 0 is the
 * title and row 1 the headers, and the code relies on that order: the header row sets the column
 * count for merges and print widths. For print, amounts become text first, then the notes are
 * appended as rows.
 */
import { columnLetter } from '../columns.ts'
import type { ReportRow } from '../payroll/outputs/report.ts'
import type { PrintableSheet } from '../print/jobs.ts'
import type { TemporaryAmountSource } from './row.ts'

export type ColumnGroup =
  | 'identity'
  | 'earnings'
  | 'personalInsurance'
  | 'otherDeductions'
  | 'employer'
  | 'totals'
  | 'remark'
  | ''

export interface TemporaryReportSheet {
  name: string
  /** The title, the headers, then the body. */
  rows: ReportRow[]
  moneyColumns: number[]
  groups: ColumnGroup[]
  /** Under "row:column". */
  sources?: Record<string, TemporaryAmountSource>
  notes: string[]
}

const PRINTED_WIDTHS: Record<number, number> = { 0: 32, 1: 54, 4: 142 }

/**
 * The with call copies the rows, so the given sheet is unchanged; the title row is rebuilt from
 * its first cell alone.
 */
export function withTitleEnding(sheet: TemporaryReportSheet, ending: string): TemporaryReportSheet {
  return { ...sheet, rows: sheet.rows.with(0, [`${sheet.rows[0][0]}${ending}`]) }
}

/** The notes become last rows; they and the title run across all columns. */
export function flattenSheet({ name, rows, notes }: TemporaryReportSheet) {
  const last = columnLetter(rows[1].length - 1)
  // Sheet rows count from 1: with 10 rows and 2 notes, the merged rows are 1, 11 and 12.
  const wideRows = [1, ...notes.map((_, index) => rows.length + index + 1)]
  return {
    name,
    rows: [...rows, ...notes.map((note): ReportRow => [note])],
    merges: wideRows.map((row) => `A${row}:${last}${row}`),
  }
}

export function toPrintSheet(sheet: TemporaryReportSheet): PrintableSheet {
  const rows = sheet.rows.map((row) =>
    row.map((cell, column) => (isAmountCell(sheet, cell, column) ? cell.toFixed(2) : cell)),
  )
  const columnWidths = rows[1].map((_, column) => PRINTED_WIDTHS[column] ?? 60)
  return { ...flattenSheet({ ...sheet, rows }), columnWidths }
}

/**
 * Both the column and the value type decide, so text in a money column stays as it is.
 */
export function isAmountCell(
  { moneyColumns }: TemporaryReportSheet,
  cell: unknown,
  column: number,
): cell is number {
  return typeof cell === 'number' && moneyColumns.includes(column)
}

export function columnsFrom(first: number, count: number): number[] {
  return Array.from({ length: count }, (_, index) => first + index)
}
