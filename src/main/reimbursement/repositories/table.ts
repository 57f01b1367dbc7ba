/*
 * Builds the common find, insert, update and delete for a table, and the pieces from which other
 * repositories make their searches. Writes pass through `writableValuesOf`, which rejects foreign
 * keys in a record before any SQL is built. Reads of several rows go through `selectRows`, which
 * joins the filters that have a value and binds those values. Order and condition texts become
 * part of the SQL, so they must come from the code.
 */
import type { StoredRow, TableQuery, TableRow } from '../../../shared/reimbursement/tables.ts'
import {
  type Connection,
  columnNamesOf,
  insertRow,
  quoteIdentifier,
  transact,
  updateRow,
} from '../../app/database/index.ts'

/** One table, written by records whose keys must be its columns. */
export interface TableRepository<Found extends StoredRow = StoredRow> {
  findAll(db: Connection): Found[]
  findById(db: Connection, id: number): Found | undefined
  search?(db: Connection, query: TableQuery): Found[]
  /** Answers the id of the new row. */
  insert(db: Connection, row: TableRow): number
  update(db: Connection, id: number, patch: TableRow): void
  /** A transaction of its own, for a file may have to follow the row. */
  delete(id: number): Promise<void>
}

/** A condition with the value for each of its `?`; without a value it does not count. */
export type Filter = [condition: string, value: string | undefined]

/**
 * Insert refuses a record with nothing to write, but update takes an empty patch as nothing to do.
 * Except for `delete`, the methods join whatever transaction the caller has open.
 */
export function createTableRepository(table: string, order = 'id DESC'): TableRepository {
  const quoted = quoteIdentifier(table)
  return {
    findAll: (db) => selectRows(db, table, [], order),
    findById: (db, id) => db.get(`SELECT * FROM ${quoted} WHERE id = ?`, [id]),
    insert(db, row) {
      const values = writableValuesOf(db, table, row)
      if (!Object.keys(values).length) throw new Error('没有可写入字段')
      return insertRow(db, table, values)
    },
    update(db, id, patch) {
      const values = writableValuesOf(db, table, patch)
      if (Object.keys(values).length) updateRow(db, table, id, values)
    },
    async delete(id) {
      await transact((db) => db.run(`DELETE FROM ${quoted} WHERE id = ?`, [id]))
    },
  }
}

/**
 * A limit of -1 means no limit in SQLite.
 */
export function selectRows(
  db: Connection,
  table: string,
  filters: Filter[],
  order: string,
  limit = -1,
): StoredRow[] {
  // An empty string counts as no value too, so a cleared search field does not filter.
  const given = filters.filter(([, value]) => value)
  // A condition may hold several `?` for one value: a keyword over four columns is bound four
  // times, in the order of the conditions.
  const values = given.flatMap(([condition, value]) => condition.match(/\?/g)?.map(() => value))
  // The brackets keep the `OR` of a keyword search from mixing with the `AND` between filters, and
  // `TRUE` stands in when no filter is left.
  return db.all(
    `
    SELECT *
    FROM ${quoteIdentifier(table)}
    WHERE ${given.map(([condition]) => `(${condition})`).join(' AND ') || 'TRUE'}
    ORDER BY ${order}
    LIMIT ?`,
    [...values, limit],
  )
}

/**
 * An empty keyword is passed on as it is, without `%` signs; wrapped, it would become `%%` and no
 * longer be dropped by `selectRows`.
 */
export function containing(keyword: string | undefined, columns: string[]): Filter {
  const condition = columns.map((column) => `${quoteIdentifier(column)} LIKE ?`).join(' OR ')
  return [condition, keyword && `%${keyword}%`]
}

export function withoutKeys(row: TableRow, ...keys: string[]): TableRow {
  return Object.fromEntries(Object.entries(row).filter(([key]) => !keys.includes(key)))
}

/**
 * `id` is accepted as a column but then left out, so a row read earlier can be sent back without
 * changing its key.
 */
function writableValuesOf(db: Connection, table: string, row: TableRow): TableRow {
  const columns = columnNamesOf(db, table)
  const strangers = Object.keys(row).filter((key) => !columns.has(key))
  if (strangers.length) throw new Error(`字段不属于 ${table}: ${strangers.join(', ')}`)
  return withoutKeys(row, 'id')
}
