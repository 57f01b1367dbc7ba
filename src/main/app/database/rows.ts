import type { Connection, Row, SqlValue } from './connection.ts'
import { quoteIdentifier } from './identifiers.ts'
import { columnNamesOf } from './structure.ts'

/** Inserts a row given by its column names and answers its id. */
export function insertRow(db: Connection, tableName: string, row: Row): number {
  const columns = Object.keys(row)
  return db.run(
    `
    INSERT INTO ${quoteIdentifier(tableName)} (${columns.map(quoteIdentifier).join(', ')})
    VALUES (${columns.map(() => '?').join(', ')})`,
    Object.values(row),
  ).lastId
}

/** Gives the row new values in the named columns. */
export function updateRow(db: Connection, tableName: string, id: SqlValue, changes: Row) {
  const assignments = Object.keys(changes).map((column) => `${quoteIdentifier(column)} = ?`)
  db.run(
    `
    UPDATE ${quoteIdentifier(tableName)}
    SET ${assignments.join(', ')}
    WHERE id = ?`,
    [...Object.values(changes), id],
  )
}

/**
 * The whole table in the order of its ids, to be worked on field by field. Copies of one blank row
 * share their layout; the driver's own rows are a hash table each, slow to read and to make JSON of.
 */
export function readAllRows<Result = Row>(db: Connection, tableName: string): Result[] {
  const columns = [...columnNamesOf(db, tableName)]
  const blank: Row = Object.fromEntries(columns.map((column) => [column, null]))
  return db.allValues(`SELECT * FROM ${quoteIdentifier(tableName)} ORDER BY id`).map((values) => {
    const row = { ...blank }
    for (let index = 0; index < columns.length; index++) row[columns[index]] = values[index]
    return row as Result
  })
}

export function countRows(db: Connection, tableName: string): number {
  return Number(db.get(`SELECT COUNT(*) AS total FROM ${quoteIdentifier(tableName)}`)?.total)
}
