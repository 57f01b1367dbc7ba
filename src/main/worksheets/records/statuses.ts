import { normalizeIdCardKey } from '../../../shared/identity.ts'
import {
  findIdCardColumn,
  findNameColumn,
  findStatusColumn,
  isPersonnelWorksheet,
  isSalaryWorksheetName,
} from '../../../shared/worksheets/personnel.ts'
import type { WorksheetDefinition } from '../../../shared/worksheets/worksheets.ts'
import type { Row } from '../../app/database/index.ts'
import { refreshAllPersonnelStatuses, refreshStatusesOf } from '../identity/index.ts'

/**
 * For after the commit: the write stands even if the statuses cannot be brought up to date. Give the
 * few rows it touched, as they were and as they are; without them anybody's status may change.
 */
export async function refreshStatusesAfterRecordWrite(
  worksheet: WorksheetDefinition,
  touchedRows?: readonly Row[],
) {
  if (!isSalaryWorksheetName(worksheet.name) && !isPersonnelWorksheet(worksheet)) return
  if (!touchedRows) return refreshAllPersonnelStatuses()

  const idCardColumn = findIdCardColumn(worksheet)?.columnName ?? ''
  const personKeys = new Set(touchedRows.map((row) => normalizeIdCardKey(row[idCardColumn])))
  if (personKeys.size) await refreshStatusesOf(personKeys)
}

/** Statuses depend on nothing else in a row. */
export function changesPerson(worksheet: WorksheetDefinition, before: Row, after: Row): boolean {
  return [findIdCardColumn, findNameColumn, findStatusColumn]
    .map((find) => find(worksheet)?.columnName ?? '')
    .some((column) => before[column] !== after[column])
}
