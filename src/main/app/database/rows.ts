import type { Connection, Row, SqlValue } from './connection.ts'
import { quoteIdentifier } from './identifiers.ts'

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

export function countRows(db: Connection, tableName: string): number {
  return Number(db.get(`SELECT COUNT(*) AS total FROM ${quoteIdentifier(tableName)}`)?.total)
}
