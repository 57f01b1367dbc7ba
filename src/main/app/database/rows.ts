import type { Connection, Row } from './connection.ts'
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
