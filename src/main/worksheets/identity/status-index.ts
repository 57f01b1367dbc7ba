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
} from '../../app/database/index.ts'
import { findWorksheetByName, getWorksheetByName, tableNameOf } from '../definitions/index.ts'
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
  /** Their names, with commas between. */
  worksheets: string
}

/** Indexes whom the salary worksheets list now; given one person's key, only that person. */
export function rebuildPersonnelStatusIndex(
  db: Connection,
  personKey?: string,
): PersonnelIdentitySets {
  const people = readListedPeople(db, personKey)
  // Most rebuilds, and nearly all at a start, find everybody as they were.
  if (personKey !== undefined || !isIndexOf(db, people)) writeIndex(db, people, personKey)
  const ids: Record<string, Set<string>> = { 在职: new Set(), 退休: new Set(), 其他: new Set() }
  for (const [idCard, { status }] of people) ids[status].add(idCard)
  return { activeIds: ids.在职, retiredIds: ids.退休, otherIds: ids.其他 }
}

/** Compares one text, for reading the index row by row would take as long as reading the people. */
function isIndexOf(db: Connection, people: Map<string, ListedPerson>): boolean {
  const stored = db.get(`
    SELECT group_concat(concat(id_card, ' ', name, ' ', status, ' ', source_tables), '\t') AS text
    FROM personnel_status_index`)
  const lines = Array.from(
    people,
    ([idCard, { name, status, worksheets }]) => `${idCard} ${name} ${status} ${worksheets}`,
  )
  return (stored?.text ?? '') === lines.join('\t')
}

function writeIndex(db: Connection, people: Map<string, ListedPerson>, personKey?: string) {
  const time = now().toISOString()
  if (personKey === undefined) db.run('DELETE FROM personnel_status_index')
  else db.run('DELETE FROM personnel_status_index WHERE id_card = ?', [personKey])
  for (const [idCard, { name, status, worksheets }] of people)
    insertRow(db, 'personnel_status_index', {
      id_card: idCard,
      name,
      status,
      source_tables: worksheets,
      is_conflict: worksheets.includes('在职工资') && worksheets.includes('退休工资'),
      updated_at: time,
    })
}

function readListedPeople(db: Connection, personKey?: string): Map<string, ListedPerson> {
  const people = new Map<string, ListedPerson>()
  for (const [worksheetName, status] of SALARY_WORKSHEET_STATUSES) {
    const worksheet = findWorksheetByName(worksheetName)
    const rows = worksheet ? readWorksheetIdentityRows(db, worksheet, personKey) : []
    for (const { idCard, name } of rows) {
      const person = people.get(idCard)
      if (!person) {
        people.set(idCard, { name, status, worksheets: worksheetName })
        continue
      }
      person.name ||= name
      if (!person.worksheets.includes(worksheetName)) person.worksheets += `,${worksheetName}`
    }
  }
  return people
}

/** The identity numbers in a worksheet, in the form in which people are compared. */
export function listIdCards(db: Connection, worksheetName: string): Set<string> {
  const people = readWorksheetIdentityRows(db, getWorksheetByName(worksheetName))
  return new Set(people.map(({ idCard }) => idCard))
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
  // Two texts, for a row of its own for each person would take longer than reading them.
  const lists = db.get<{ idCards: string; names: string }>(
    `
    SELECT json_group_array(CAST(${quoteIdentifier(idCardColumn)} AS TEXT)) AS idCards,
      json_group_array(CAST(${name} AS TEXT)) AS names
    FROM ${tableNameOf(worksheet)}
    WHERE ${mayNamePersonSql(idCardColumn)}`,
    [personPattern(personKey)],
  )
  const [idCards, names]: unknown[][] = [lists?.idCards, lists?.names].map((list) =>
    JSON.parse(list ?? '[]'),
  )
  return idCards
    .map((idCard, row) => ({ idCard: normalizeIdCardKey(idCard), name: toTrimmedText(names[row]) }))
    .filter(({ idCard }) => idCard && isPerson(idCard, personKey))
}
