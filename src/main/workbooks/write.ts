import { PassThrough } from 'node:stream'
import { buffer } from 'node:stream/consumers'
import { setImmediate } from 'node:timers/promises'
import { assertDevIsolatedPath } from '../app/development/index.ts'
import { replaceFile } from '../app/files.ts'

type SheetRow = readonly unknown[]

/** "xls" is the binary format of Excel 97 to 2003, which the portal asks for. */
export type WorkbookFormat = 'xlsx' | 'xls'

export interface SheetContent {
  name: string
  rows: readonly SheetRow[]
  /** In characters, for xlsx only; a sheet without any keeps Excel's own. */
  widths?: readonly number[]
  /** Ranges such as "A1:D1", for xlsx only. */
  merges?: readonly string[]
  /** For xlsx only: their numbers show two decimals, and all texts of the sheet stay texts when edited. */
  moneyColumns?: readonly number[]
}

export async function writeSheetRowsXlsx(
  filePath: string,
  sheetName: string,
  rows: readonly SheetRow[],
  widths: readonly number[] = [],
) {
  saveWorkbook(filePath, await buildSheetRowsXlsx(sheetName, rows, widths))
}

export function buildSheetRowsXlsx(
  sheetName: string,
  rows: readonly SheetRow[],
  widths: readonly number[] = [],
): Promise<Buffer> {
  return buildWorkbook([{ name: sheetName, rows, widths }])
}

/** Numbers become numeric cells and texts text cells; an empty text leaves its cell empty. */
export function buildWorkbook(
  sheets: readonly SheetContent[],
  format: WorkbookFormat = 'xlsx',
): Promise<Buffer> {
  return format === 'xls' ? buildXls(sheets) : buildXlsx(sheets)
}

export function workbookExtensionOf(fileName: string): WorkbookFormat {
  return /\.xlsx$/i.test(fileName) ? 'xlsx' : 'xls'
}

export function saveWorkbook(filePath: string, bytes: Buffer) {
  assertDevIsolatedPath(filePath)
  replaceFile(filePath, bytes)
}

/** Excel takes names of up to 31 characters, without these. */
export function sanitizeSheetName(name: string, fallback = 'Sheet1'): string {
  return name.replace(/[:\\/?*[\]]/g, '').slice(0, 31) || fallback
}

async function buildXlsx(sheets: readonly SheetContent[]): Promise<Buffer> {
  const { default: excel } = await import('exceljs')
  const stream = new PassThrough()
  const bytes = buffer(stream)
  const useStyles = sheets.some(({ moneyColumns }) => moneyColumns)
  const workbook = new excel.stream.xlsx.WorkbookWriter({
    stream,
    useSharedStrings: true,
    useStyles,
  })
  for (const { name, rows, widths = [], merges = [], moneyColumns } of sheets) {
    const sheet = workbook.addWorksheet(sanitizeSheetName(name))
    if (widths.some((width) => width > 0))
      sheet.columns = widths.map((width) => ({ width: width || 12 }))
    for (const [index, row] of rows.entries()) {
      const added = sheet.addRow(cellsOf(row))
      if (moneyColumns)
        added.eachCell((cell, column) => {
          if (typeof cell.value === 'string') cell.numFmt = '@'
          else if (moneyColumns.includes(column - 1)) cell.numFmt = '0.00'
        })
      // A row that is written out can no longer be merged.
      if (!merges.length) added.commit()
      // Other requests are answered in between.
      if (index % 500 === 0) await setImmediate()
    }
    for (const range of merges) sheet.mergeCells(range)
    sheet.commit()
  }
  await workbook.commit()
  return bytes
}

async function buildXls(sheets: readonly SheetContent[]): Promise<Buffer> {
  const { utils, write } = await import('@e965/xlsx')
  const book = utils.book_new()
  for (const { name, rows } of sheets)
    utils.book_append_sheet(book, utils.aoa_to_sheet(rows.map(cellsOf)), sanitizeSheetName(name))
  // Without the table of texts long ones are cut, and without WTF so are too many rows.
  return write(book, { type: 'buffer', bookType: 'biff8', bookSST: true, WTF: true })
}

function cellsOf(row: SheetRow): unknown[] {
  return row.map((cell) => (cell === '' ? null : cell))
}
