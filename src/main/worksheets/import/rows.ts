/*
 * Turns the sheet that fits a worksheet into rows keyed by header text. A sheet with the title of
 * a special layout is read by that layout's labels and people; any other is searched for its
 * header row and read from there down. Both ways read through one CellReader and ask it to assert
 * that all is usable after the last row, so a refusal there returns no rows at all. The small
 * header lookups work on the rows that result.
 */
import { isWithoutData } from '../../../shared/columns.ts'
import type { WorksheetDefinition } from '../../../shared/worksheets/worksheets.ts'
import { readExternalWorkbook, type WorkbookSheet } from '../../workbooks/index.ts'
import { CellReader, isAmountOfPay } from './cell-reader.ts'
import {
  assertNoUnregisteredHeaders,
  findBestHeaderRow,
  headerKey,
  headersOf,
  importColumnMap,
  mapLayoutHeadersToColumns,
} from './headers.ts'
import { findLayoutPeople } from './layout-people.ts'
import {
  findSpecialLayout,
  type SheetLayout,
  selectImportSheet,
  sheetHasLayoutTitle,
} from './layouts.ts'
import { type FileCell, type FileRow, sameImportValue } from './values.ts'

export async function readWorksheetRowsFromWorkbookFile(
  filePath: string,
  worksheet: WorksheetDefinition,
  { allowUnknownHeaders = false, allowStarredHeaders = false } = {},
): Promise<FileRow[]> {
  const found = selectImportSheet(await readExternalWorkbook(filePath), worksheet)
  // Stars go before the layout title is checked and the header row is sought, so both work on the
  // plain names.
  const sheet = allowStarredHeaders ? withoutHeaderStars(found, worksheet) : found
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
  // The exact name is tried first and the normalized headers only after it. A missing header gives
  // null, which callers cannot tell from an empty cell.
  const header = fieldName in row ? fieldName : findHeader(Object.keys(row), fieldName)
  return header === undefined ? null : row[header]
}

/**
 * Only the header is normalized, so fieldName must already be in the form that headerKey returns.
 */
export function findHeader(headers: readonly string[], fieldName: string): string | undefined {
  return headers.find((header) => headerKey(header) === fieldName)
}

/** An office's form marks its required columns, as in "*证件号码". */
function withoutHeaderStars(sheet: WorkbookSheet, worksheet: WorksheetDefinition): WorkbookSheet {
  const fields = importColumnMap(worksheet)
  // Runs over every cell, as the header row is not known yet. A starred text changes only if it
  // names a field without its stars; other text in the data keeps them.
  const unstarred = (cell: string | null) => {
    const plain = cell?.replace(/[*＊]/g, '')
    return plain && plain !== cell && fields.has(headerKey(plain)) ? plain : cell
  }
  return { ...sheet, rows: sheet.rows.map((cells) => cells.map(unstarred)) }
}

function readGenericSheetRows(
  sheet: WorkbookSheet,
  worksheet: WorksheetDefinition,
  allowUnknownHeaders: boolean,
): FileRow[] {
  // When no row is recognized as the header the first one is taken, so the error below is left for
  // a sheet without rows.
  const headerRow = findBestHeaderRow(sheet.rows, [worksheet])?.index ?? 0
  const headers = sheet.rows[headerRow]
  if (!headers) throw new Error('Excel 中没有可读取的表头')
  if (!allowUnknownHeaders) assertNoUnregisteredHeaders(headersOf(headers), worksheet)

  assertAmountsAgree(headers, sheet.rows.slice(headerRow + 1), worksheet)
  const reader = new CellReader(sheet, worksheet, uniqueKeys(headers, sheet))
  reader.checkMergedRows(headerRow + 1)
  const head = sheet.rows.slice(0, headerRow + 1)
  const rows: FileRow[] = []
  for (let row = headerRow + 1; row < sheet.rows.length; row++)
    if (!isWithoutData(sheet.rows[row], head)) rows.push(reader.readRow(row))
  reader.assertAllUsable()
  return rows
}

/** Of two differing columns for the same amount one would be left out of everybody's pay. */
function assertAmountsAgree(
  headers: readonly (string | null)[],
  rows: WorkbookSheet['rows'],
  worksheet: WorksheetDefinition,
) {
  const fields = importColumnMap(worksheet)
  const amounts = headers.map((header) => {
    const field = fields.get(headerKey(header))
    return field && isAmountOfPay(field, worksheet.name) ? field.name : undefined
  })
  // Each column is compared with the first one for the same amount: with one name at indexes 3 and
  // 7, index 7 finds 3 and the two cells are compared in every row. Columns that agree throughout
  // may stay, and columns that are no amount are skipped.
  const repeated = amounts.find((name, column) => {
    const first = amounts.indexOf(name)
    return name && first < column && rows.some((row) => !sameImportValue(row[first], row[column]))
  })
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
  const people = findLayoutPeople(sheet, layout, labels)
  const reader = new CellReader(people.sheet, worksheet, labels)
  const rows: FileRow[] = []
  for (const index of people.rows) {
    const row = reader.readRow(index)
    // Empty cells are removed instead of kept as null, so a person for whom nothing was read has
    // no keys left and adds no row.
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

/**
 * A repeated header gets _1, _2 …; a column without one is told by its place. One that holds nothing
 * gets no key: a stray cell at the sheet's edge would give every person 16,384 of them.
 */
function uniqueKeys(headers: readonly (string | null)[], { rows, firstColumn }: WorkbookSheet) {
  // Text in any row counts, also above the header, and not just in the header row.
  const filled = new Set<number>()
  for (const row of rows)
    row.forEach((text, column) => {
      if (text !== null) filled.add(column)
    })
  const occurrences = new Map<string, number>()
  // The position in the result is the column's index, so an empty column keeps its place with ''
  // and the keys after it do not shift.
  return Array.from({ length: Math.max(...filled) + 1 }, (_, index) => {
    if (!filled.has(index)) return ''
    // Counted from 1 in the columns of the file: with firstColumn 2, the column at index 0 is
    // called 第 3 列.
    const header = headers[index] || `（第 ${firstColumn + index + 1} 列）`
    const repeats = occurrences.get(header) ?? 0
    occurrences.set(header, repeats + 1)
    return repeats ? `${header}_${repeats}` : header
  })
}
