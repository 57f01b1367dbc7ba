import { utcTimestamp } from '../../../shared/dates.ts'
import { toTrimmedText, withoutReservedSigns } from '../../../shared/text.ts'
import {
  getVisibleColumns,
  type WorksheetExportResult,
} from '../../../shared/worksheets/worksheets.ts'
import { now } from '../../app/clock.ts'
import { getDatabase, quoteIdentifier } from '../../app/database/index.ts'
import { dataOutputFilePath } from '../../app/instance/index.ts'
import { buildSheetRowsXlsx, saveWorkbook } from '../../workbooks/index.ts'
import { getWorksheetById, tableNameOf } from '../definitions/index.ts'
import { worksheetViewFilterSql } from './views.ts'

/** Writes the rows of a view, oldest first, into a new workbook. */
export async function exportWorksheet(
  worksheetId: string,
  viewName = '',
): Promise<WorksheetExportResult> {
  const worksheet = getWorksheetById(worksheetId)
  const columns = getVisibleColumns(worksheet)
  const filter = worksheetViewFilterSql(worksheet, toTrimmedText(viewName))
  const db = await getDatabase()
  // With the id, for every field may be hidden.
  const records = db.all(`
    SELECT ${['id', ...columns.map(({ columnName }) => quoteIdentifier(columnName))].join(', ')}
    FROM ${tableNameOf(worksheet)}
    ${filter && `WHERE ${filter}`}
    ORDER BY id`)
  const bytes = await buildSheetRowsXlsx(worksheet.name, [
    columns.map(({ name }) => name),
    ...records.map((record) => columns.map(({ columnName }) => record[columnName])),
  ])

  // Only now, so that no other export can take the name meanwhile.
  const filePath = dataOutputFilePath(exportFileName(worksheet.name))
  saveWorkbook(filePath, bytes)
  return { filePath, rowCount: records.length }
}

function exportFileName(worksheetName: string): string {
  return `${withoutReservedSigns(worksheetName)}_${utcTimestamp(now(), '_')}.xlsx`
}
