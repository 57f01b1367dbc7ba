/*
 * Detects the worksheet of a workbook, reads its rows and returns two views of them: counts of
 * what an import would change, and a sample to look at. Detection comes first because reading,
 * mapping and planning all need the worksheet. The counts and the total cover every row read,
 * while the headers and the sample rows come from the first SHOWN_ROWS only.
 */
import path from 'node:path'
import type { ImportPreview } from '../../../shared/worksheets/import.ts'
import type { WorksheetColumn } from '../../../shared/worksheets/worksheets.ts'
import { transact } from '../../app/database/index.ts'
import { detectImportWorksheet } from './detect.ts'
import { headerKey, importColumnMap } from './headers.ts'
import { mapImportRows } from './map-rows.ts'
import { planImportRows, summarizeImportPlan } from './plan.ts'
import { headersIn, readWorksheetRowsFromWorkbookFile } from './rows.ts'
import { type FileRow, normalizeImportCell } from './values.ts'

const SHOWN_ROWS = 50

/** Tells what an import of the file would do, without writing it. */
export async function previewWorksheetImport(filePath: string): Promise<ImportPreview> {
  const { worksheet, reason } = await detectImportWorksheet(filePath)
  if (!worksheet) throw new Error(reason)
  const fileRows = await readWorksheetRowsFromWorkbookFile(filePath, worksheet, {
    allowUnknownHeaders: true,
  })
  const diff = await transact((db) => {
    const { rows, key } = mapImportRows(db, path.basename(filePath), worksheet, fileRows)
    return summarizeImportPlan(planImportRows(db, worksheet, rows, key), key)
  })

  const shownRows = fileRows.slice(0, SHOWN_ROWS)
  const columnMap = importColumnMap(worksheet)
  const headers = headersIn(shownRows).map((source) => ({
    source,
    column: columnMap.get(headerKey(source)),
  }))
  // A Map keeps the last entry written for a key, so the list is reversed to let the first of
  // several headers for one column win. The reversal on return turns the order back.
  const matchedHeaders = new Map(
    headers
      .flatMap(({ source, column }) =>
        column ? { source, columnName: column.columnName, fieldName: column.name } : [],
      )
      .reverse()
      .map((header) => [header.columnName, header]),
  )
  return {
    worksheetId: worksheet.worksheetId,
    worksheetName: worksheet.name,
    matchedHeaders: [...matchedHeaders.values()].reverse(),
    unknownHeaders: headers.filter(({ column }) => !column).map(({ source }) => source),
    rows: shownRows.map((row, index) => previewRow(row, index, columnMap)),
    totalRows: fileRows.length,
    diff,
  }
}

function previewRow(row: FileRow, index: number, columnMap: ReadonlyMap<string, WorksheetColumn>) {
  // Cells whose header leads to no column are dropped here; a row left without any value gets the
  // warning.
  const values = Object.entries(row).flatMap(([header, cell]) => {
    const column = columnMap.get(headerKey(header))
    return column ? [[column.columnName, normalizeImportCell(cell)] as const] : []
  })
  // The first row gets number 2, which leaves 1 for the header.
  return {
    rowNumber: index + 2,
    values: Object.fromEntries(values),
    warnings: values.length ? [] : ['该行没有匹配到任何字段'],
  }
}
