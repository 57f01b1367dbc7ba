/*
 * Keeps the stored totals of a salary row in step with an edit by recomputing them on a merged
 * copy of the row and writing them into the caller's pending changes.
 */
import { recomputeSalaryRowTotals, salaryTotalColumns } from '../../../shared/worksheets/salary.ts'
import {
  getWorksheetLocalColumns,
  type WorksheetDefinition,
  type WorksheetRecordValues,
} from '../../../shared/worksheets/worksheets.ts'
import type { Connection } from '../../app/database/index.ts'
import { tableNameOf } from '../definitions/index.ts'

/** Adds the totals that the row will have after the changes; only salary worksheets have totals. */
export function recomputeSalaryTotalsForUpdate(
  db: Connection,
  worksheet: WorksheetDefinition,
  recordId: number,
  changes: WorksheetRecordValues,
) {
  const columns = getWorksheetLocalColumns(worksheet)
  const totalColumns = salaryTotalColumns(worksheet.name, columns)
  if (!totalColumns.length) return
  // The full row is needed, since a total can also draw on amounts that the edit leaves alone.
  const stored = db.get(`SELECT * FROM ${tableNameOf(worksheet)} WHERE id = ?`, [recordId])
  const row: Record<string, unknown> = { ...stored, ...changes }
  recomputeSalaryRowTotals(worksheet.name, columns, row)
  // The caller's object is altered in place, so this has to run before the changes are saved.
  for (const { columnName } of totalColumns) changes[columnName] = row[columnName] as number
}
