import { PassThrough } from 'node:stream'
import { buffer } from 'node:stream/consumers'
import { setImmediate } from 'node:timers/promises'
import { assertDevIsolatedPath } from '../app/development/index.ts'
import { replaceFile } from '../app/files.ts'

type SheetRow = readonly unknown[]

interface XlsxTableColumn {
  header: string
  key: string
  width?: number
}

/** Writes a workbook of one sheet: a header row, then one row per record. */
export function writeXlsxTable(
  filePath: string,
  sheetName: string,
  columns: readonly XlsxTableColumn[],
  records: readonly Record<string, unknown>[],
): Promise<void> {
  const rows = [
    columns.map(({ header }) => header),
    ...records.map((record) => columns.map(({ key }) => record[key])),
  ]
  return writeSheetRowsXlsx(
    filePath,
    sheetName,
    rows,
    columns.map(({ width }) => width ?? 0),
  )
}

export async function writeSheetRowsXlsx(
  filePath: string,
  sheetName: string,
  rows: readonly SheetRow[],
  widths: readonly number[] = [],
) {
  saveWorkbook(filePath, await buildSheetRowsXlsx(sheetName, rows, widths))
}

/** Widths count characters; a sheet without any keeps Excel's own. */
export async function buildSheetRowsXlsx(
  sheetName: string,
  rows: readonly SheetRow[],
  widths: readonly number[] = [],
): Promise<Buffer> {
  const { default: excel } = await import('exceljs')
  const stream = new PassThrough()
  const bytes = buffer(stream)
  const workbook = new excel.stream.xlsx.WorkbookWriter({ stream, useSharedStrings: true })
  const sheet = workbook.addWorksheet(sanitizeSheetName(sheetName))
  if (widths.some((width) => width > 0))
    sheet.columns = widths.map((width) => ({ width: width || 12 }))
  for (const [index, row] of rows.entries()) {
    sheet.addRow(row).commit()
    // Other requests are answered in between.
    if (index % 500 === 0) await setImmediate()
  }
  await workbook.commit()
  return bytes
}

export function saveWorkbook(filePath: string, bytes: Buffer) {
  assertDevIsolatedPath(filePath)
  replaceFile(filePath, bytes)
}

/** Excel takes names of up to 31 characters, without these. */
export function sanitizeSheetName(name: string): string {
  return name.replace(/[:\\/?*[\]]/g, '').slice(0, 31) || 'Sheet1'
}
