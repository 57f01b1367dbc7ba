import type { StoredRow } from '../../../shared/adjustments/corrections/changes.ts'
import { localTimestamp } from '../../../shared/dates.ts'
import { requireWorksheetColumn } from '../../../shared/worksheets/worksheets.ts'
import { now } from '../../app/clock.ts'
import { type Connection, readAllRows } from '../../app/database/index.ts'
import { dataOutputFilePath } from '../../app/instance/index.ts'
import { buildSheetRowsXlsx, saveWorkbook } from '../../workbooks/index.ts'
import { getWorksheetByName } from '../../worksheets/definitions/index.ts'

/** Whole rows, as the log keeps them, of a worksheet that must have these fields. */
export function readWorksheetRows(db: Connection, name: string, fields: readonly string[]) {
  const worksheet = getWorksheetByName(name)
  for (const field of fields) requireWorksheetColumn(worksheet, field)
  return readAllRows<StoredRow>(db, worksheet.name)
}

/** Writes a list into the output folder, named by its stem and the time; answers its path. */
export async function exportList(
  stem: string,
  sheetName: string,
  rows: unknown[][],
): Promise<string> {
  const bytes = await buildSheetRowsXlsx(sheetName, rows)
  const filePath = dataOutputFilePath(`${stem}_${localTimestamp(now(), '_')}.xlsx`)
  saveWorkbook(filePath, bytes)
  return filePath
}
