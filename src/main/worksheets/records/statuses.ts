import { normalizeIdCardKey } from '../../../shared/identity.ts'
import { toTrimmedText } from '../../../shared/text.ts'
import {
  findIdCardColumn,
  findNameColumn,
  findStatusColumn,
  isPersonnelWorksheet,
  isSalaryWorksheetName,
} from '../../../shared/worksheets/personnel.ts'
import type {
  StatusCorrection,
  WorksheetDefinition,
} from '../../../shared/worksheets/worksheets.ts'
import { getDatabase, quoteIdentifier, type Row } from '../../app/database/index.ts'
import { tableNameOf } from '../definitions/index.ts'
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

/** For after the refresh. Who gives no status has nothing to be told. */
export async function findStatusCorrection(
  worksheet: WorksheetDefinition,
  recordId: number,
  values: Row,
): Promise<StatusCorrection | undefined> {
  const column = findStatusColumn(worksheet)?.columnName ?? ''
  const given = toTrimmedText(values[column])
  if (!given || !isPersonnelWorksheet(worksheet)) return undefined
  const sql = `SELECT ${quoteIdentifier(column)} AS status FROM ${tableNameOf(worksheet)} WHERE id = ?`
  const stored = toTrimmedText((await getDatabase()).get(sql, [recordId])?.status)
  return stored && stored !== given ? { given, stored } : undefined
}

/** Statuses depend on nothing else in a row. */
export function changesPerson(worksheet: WorksheetDefinition, before: Row, after: Row): boolean {
  return [findIdCardColumn, findNameColumn, findStatusColumn]
    .map((find) => find(worksheet)?.columnName ?? '')
    .some((column) => before[column] !== after[column])
}
