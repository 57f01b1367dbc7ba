import { normalizeIdCardKey, normalizeNameKey } from '../../shared/identity.ts'
import { distinct } from '../../shared/lists.ts'
import {
  findIdCardColumn,
  findNameColumn,
  findStatusColumn,
} from '../../shared/worksheets/personnel.ts'
import { type Connection, quoteIdentifier } from '../app/database/index.ts'
import { findWorksheetByName, tableNameOf } from '../worksheets/definitions/index.ts'

/** The names, as `normalizeNameKey` has them, that two people of the unit bear, neither 调出. */
export function listNamesakes(db: Connection): string[] {
  const worksheet = findWorksheetByName('人事信息')
  if (!worksheet) return []
  const columns = [findNameColumn, findIdCardColumn, findStatusColumn].map((find) =>
    find(worksheet),
  )
  const [name, idCard, status] = columns.map((it) => (it ? quoteIdentifier(it.columnName) : 'NULL'))
  const people = db.all<{ name: unknown; idCard: unknown }>(`
    SELECT ${name} AS name, ${idCard} AS idCard
    FROM ${tableNameOf(worksheet)}
    WHERE ${status} IS NOT '调出'`)
  return [...Map.groupBy(people, (it) => normalizeNameKey(it.name))].flatMap(([key, own]) => {
    const idCards = own.map((it) => normalizeIdCardKey(it.idCard))
    const count = distinct(idCards.filter(Boolean)).length + idCards.filter((it) => !it).length
    return key && count > 1 ? key : []
  })
}
