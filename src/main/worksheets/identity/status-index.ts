import { normalizeIdCardKey } from '../../../shared/identity.ts'
import { toTrimmedText } from '../../../shared/text.ts'
import {
  findIdCardColumn,
  findNameColumn,
  type PersonnelIdentitySets,
  type PersonnelStatus,
} from '../../../shared/worksheets/personnel.ts'
import type { WorksheetDefinition } from '../../../shared/worksheets/worksheets.ts'
import { now } from '../../app/clock.ts'
import {
  type Connection,
  columnNamesOf,
  insertRow,
  quoteIdentifier,
  type SqlValue,
} from '../../app/database/index.ts'
import { findWorksheetByName, tableNameOf } from '../definitions/index.ts'
import { isPerson, mayNamePersonSql, personPattern } from './one-person.ts'

/** In the order of precedence: the first worksheet that lists a person decides. */
const SALARY_WORKSHEET_STATUSES = [
  ['在职工资', '在职'],
  ['退休工资', '退休'],
  ['其他工资', '其他'],
] as const

interface ListedPerson {
  name: string
  status: PersonnelStatus
  worksheets: Set<string>
}

/** Indexes whom the salary worksheets list now; given one person's key, only that person. */
export function rebuildPersonnelStatusIndex(
  db: Connection,
  personKey?: string,
): PersonnelIdentitySets {
  const people = readListedPeople(db, personKey)
  const time = now().toISOString()
  if (personKey === undefined) db.run('DELETE FROM personnel_status_index')
  else db.run('DELETE FROM personnel_status_index WHERE id_card = ?', [personKey])
  for (const [idCard, { name, status, worksheets }] of people) {
    const isConflict = worksheets.has('在职工资') && worksheets.has('退休工资')
    insertRow(db, 'personnel_status_index', {
      id_card: idCard,
      name,
      status,
      source_tables: [...worksheets].join(','),
      is_conflict: isConflict,
      updated_at: time,
    })
  }
  const idsWith = (wanted: PersonnelStatus) =>
    new Set([...people].filter(([, { status }]) => status === wanted).map(([idCard]) => idCard))
  return { activeIds: idsWith('在职'), retiredIds: idsWith('退休'), otherIds: idsWith('其他') }
}

function readListedPeople(db: Connection, personKey?: string): Map<string, ListedPerson> {
  const people = new Map<string, ListedPerson>()
  for (const [worksheetName, status] of SALARY_WORKSHEET_STATUSES) {
    const worksheet = findWorksheetByName(worksheetName)
    const rows = worksheet ? readWorksheetIdentityRows(db, worksheet, personKey) : []
    for (const { idCard, name } of rows) {
      const person = people.get(idCard) ?? { name, status, worksheets: new Set() }
      person.name ||= name
      person.worksheets.add(worksheetName)
      people.set(idCard, person)
    }
  }
  return people
}

/** The rows that name a person, with the number in the form in which people are compared. */
export function readWorksheetIdentityRows(
  db: Connection,
  worksheet: WorksheetDefinition,
  personKey?: string,
): { idCard: string; name: string }[] {
  const present = columnNamesOf(db, worksheet.name)
  const idCardColumn = findIdCardColumn(worksheet)?.columnName
  const nameColumn = findNameColumn(worksheet)?.columnName
  if (!idCardColumn || !present.has(idCardColumn)) return []
  const name = nameColumn && present.has(nameColumn) ? quoteIdentifier(nameColumn) : `''`
  return db
    .all<{ idCard: SqlValue; name: SqlValue }>(
      `
      SELECT ${quoteIdentifier(idCardColumn)} AS idCard, ${name} AS name
      FROM ${tableNameOf(worksheet)}
      WHERE ${mayNamePersonSql(idCardColumn)}`,
      [personPattern(personKey)],
    )
    .map((row) => ({ idCard: normalizeIdCardKey(row.idCard), name: toTrimmedText(row.name) }))
    .filter(({ idCard }) => idCard && isPerson(idCard, personKey))
}
