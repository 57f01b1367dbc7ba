import { normalizeIdCardKey, normalizeNameKey } from '../../shared/identity.ts'
import { distinct } from '../../shared/lists.ts'
import {
  findIdCardColumn,
  findNameColumn,
  findStatusColumn,
} from '../../shared/worksheets/personnel.ts'
import { type Connection, quoteIdentifier } from '../app/database/index.ts'
import { findWorksheetByName, tableNameOf } from '../worksheets/definitions/index.ts'

interface Person {
  name: unknown
  idCard: unknown
}

/** The names, as `normalizeNameKey` has them, that two people of the unit bear, neither 调出. */
export function listNamesakes(db: Connection): string[] {
  return [...groupByName(db)].flatMap(([key, own]) => {
    const idCards = own.map((it) => normalizeIdCardKey(it.idCard))
    const count = distinct(idCards.filter(Boolean)).length + idCards.filter((it) => !it).length
    return key && count > 1 ? key : []
  })
}

/** The names of all of them. */
export function listColleagues(db: Connection): string[] {
  return [...groupByName(db).keys()].filter(Boolean)
}

function groupByName(db: Connection) {
  const worksheet = findWorksheetByName('人事信息')
  if (!worksheet) return new Map<string, Person[]>()
  const columns = [findNameColumn, findIdCardColumn, findStatusColumn].map((find) =>
    find(worksheet),
  )
  const [name, idCard, status] = columns.map((it) => (it ? quoteIdentifier(it.columnName) : 'NULL'))
  const people = db.all<Person>(`
    SELECT ${name} AS name, ${idCard} AS idCard
    FROM ${tableNameOf(worksheet)}
    WHERE ${status} IS NOT '调出'`)
  return Map.groupBy(people, ({ name }) => normalizeNameKey(name))
}
