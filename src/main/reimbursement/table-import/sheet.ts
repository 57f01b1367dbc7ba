/*
 * Turns the first sheet of an .xlsx file into headers, a short preview or the records of an
 * import. All three go through readFirstSheet, which checks path, existence and archive before
 * exceljs reads the contents. Row 1 holds the headers, and their exact text decides which column a
 * cell belongs to. The preview shows cells as they are read, while the import drops empty ones and
 * refuses numbers with lost digits.
 */
import path from 'node:path'
import type { Cell, Worksheet } from 'exceljs'
import {
  type ImportMapping,
  type ImportRecord,
  validatePreviewMapping,
} from '../../../shared/reimbursement/table-import.ts'
import { isFile } from '../../app/files.ts'
import {
  assertSafeImportArchive,
  excelCellToValue,
  hasLostDigits,
  readWorkbookModel,
} from '../../workbooks/index.ts'
import { assertImportWorkbookPath } from './chosen-file.ts'

const PREVIEW_ROWS = 10

interface Header {
  text: string
  /** From 1. */
  position: number
}

export async function readImportHeaders(filePath: string): Promise<string[]> {
  return headersOf(await readFirstSheet(filePath)).map(({ text }) => text)
}

export async function previewImport(
  filePath: string,
  mapping: ImportMapping,
): Promise<ImportRecord[]> {
  const columns = validatePreviewMapping(mapping)
  const sheet = await readFirstSheet(filePath)
  const headers = mappedHeadersOf(sheet, columns)
  // Data starts in row 2. A sheet of 4 rows yields min(10, 3) = 3 rows, one with only headers
  // yields none.
  const rows = sheet.getRows(2, Math.min(PREVIEW_ROWS, sheet.rowCount - 1)) ?? []
  return rows.map((row) =>
    Object.fromEntries(
      headers.map(({ column, position }) => [column, readCell(row.getCell(position))]),
    ),
  )
}

/** One record for each row with a value under a mapped header; empty cells are left out. */
export async function readImportRecords(
  filePath: string,
  columns: Map<string, string>,
): Promise<ImportRecord[]> {
  const sheet = await readFirstSheet(filePath)
  const headers = mappedHeadersOf(sheet, columns)
  const records: ImportRecord[] = []
  sheet.eachRow((row, rowNumber) => {
    if (rowNumber === 1) return
    const record: ImportRecord = {}
    for (const { text, column, position } of headers) {
      const value = readCell(row.getCell(position))
      // Throws while reading, before the import opens its transaction. The sign is removed because
      // only the count of digits matters.
      if (typeof value === 'number' && hasLostDigits(Math.abs(value), null))
        throw new Error(
          `第 ${rowNumber} 行的“${text}”在 Excel 中是超过 15 位的数字，末尾几位已经丢失，没有导入任何记录。请把该列设为文本格式并重新填写`,
        )
      // 0 and false are values and stay. A column left out here is not named in the insert, so the
      // database applies its default.
      if (value !== null && value !== '') record[column] = value
    }
    if (Object.keys(record).length) records.push(record)
  })
  return records
}

async function readFirstSheet(filePath: string): Promise<Worksheet> {
  const file = assertImportWorkbookPath(filePath)
  if (!isFile(file)) throw new Error(`找不到“${path.basename(file)}”，请重新选择文件`)
  await assertSafeImportArchive(file, 'Excel 文件')
  // Loaded on first use; the import at the top brings in types only.
  const { default: excel } = await import('exceljs')
  const workbook = new excel.Workbook()
  await readWorkbookModel(file, workbook)
  const [sheet] = workbook.worksheets
  if (!sheet) throw new Error('No worksheets found')
  return sheet
}

function headersOf(sheet: Worksheet): Header[] {
  const headers: Header[] = []
  sheet.getRow(1).eachCell((cell, position) => {
    // The position is noted before blank headers are filtered out, so a gap does not shift the
    // cells: 收款人, blank, 2025 keep positions 1 and 3.
    headers.push({ text: String(readCell(cell) ?? ''), position })
  })
  return headers.filter(({ text }) => text)
}

function mappedHeadersOf(sheet: Worksheet, columns: Map<string, string>) {
  return headersOf(sheet).flatMap((header) => {
    const column = columns.get(header.text)
    return column ? { ...header, column } : []
  })
}

/** A formula's result of 0 is to be had only from the cell itself. */
function readCell(cell: Cell) {
  return excelCellToValue(cell.result ?? cell.value)
}
