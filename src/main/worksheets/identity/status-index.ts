import { normalizeIdCardKey } from '../../../shared/identity.ts'
import {
  findIdCardColumn,
  findNameColumn,
  type PersonnelIdentitySets,
  resolvePersonnelStatus,
} from '../../../shared/personnel.ts'
import { SALARY_WORKSHEET_NAMES } from '../../../shared/salary.ts'
import { toTrimmedText } from '../../../shared/text.ts'
import type { WorksheetDefinition } from '../../../shared/worksheets.ts'
import { now } from '../../app/clock.ts'
import { columnNamesOf } from '../../app/database/columns.ts'
import type { Connection, SqlValue } from '../../app/database/connection.ts'
import { quoteIdentifier } from '../../app/database/identifiers.ts'
import { findWorksheetByName, tableNameOf } from '../definitions/index.ts'

/** Replaces the whole index by the people whom the salary worksheets list now. */
export function rebuildPersonnelStatusIndex(db: Connection): PersonnelIdentitySets {
  const names = new Map<string, string>()
  const idsByWorksheet = SALARY_WORKSHEET_NAMES.map((worksheetName) => {
    const worksheet = findWorksheetByName(worksheetName)
    const rows = worksheet ? readWorksheetIdentityRows(db, worksheet) : []
    for (const { idCard, name } of rows) names.set(idCard, names.get(idCard) || name)
    return new Set(rows.map(({ idCard }) => idCard))
  })
  const [activeIds, retiredIds, otherIds] = idsByWorksheet as [
    Set<string>,
    Set<string>,
    Set<string>,
  ]
  const sets = { activeIds, retiredIds, otherIds }

  db.run('DELETE FROM personnel_status_index')
  const time = now().toISOString()
  for (const [idCard, name] of names) {
    const sources = SALARY_WORKSHEET_NAMES.filter((_, index) => idsByWorksheet[index]?.has(idCard))
    db.run(
      `INSERT INTO personnel_status_index
        (id_card, name, status, source_tables, is_conflict, updated_at)
      VALUES (?, ?, ?, ?, ?, ?)`,
      [
        idCard,
        name,
        resolvePersonnelStatus(idCard, sets),
        sources.join(','),
        activeIds.has(idCard) && retiredIds.has(idCard),
        time,
      ],
    )
  }
  return sets
}

/** The rows that name a person, with the number in the form in which people are compared. */
export function readWorksheetIdentityRows(
  db: Connection,
  worksheet: WorksheetDefinition,
): { idCard: string; name: string }[] {
  const present = columnNamesOf(db, worksheet.name)
  const idCardColumn = findIdCardColumn(worksheet)?.columnName
  const nameColumn = findNameColumn(worksheet)?.columnName
  if (!idCardColumn || !present.has(idCardColumn)) return []
  const name = nameColumn && present.has(nameColumn) ? quoteIdentifier(nameColumn) : `''`
  return db
    .all<{ idCard: SqlValue; name: SqlValue }>(`
      SELECT ${quoteIdentifier(idCardColumn)} AS idCard, ${name} AS name
      FROM ${tableNameOf(worksheet)}`)
    .map((row) => ({ idCard: normalizeIdCardKey(row.idCard), name: toTrimmedText(row.name) }))
    .filter(({ idCard }) => idCard)
}
