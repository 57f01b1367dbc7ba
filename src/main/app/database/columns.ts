import type { Connection } from './connection.ts'
import { quoteIdentifier } from './identifiers.ts'

export interface ColumnAddition {
  name: string
  definition: string
}

/** In the byte order of their names; those that SQLite keeps for itself are left out. */
export function tableNamesOf(connection: Connection): string[] {
  return connection
    .all<{ name: string }>(`
      SELECT name
      FROM sqlite_master
      WHERE type = 'table' AND name NOT GLOB 'sqlite_*'
      ORDER BY name`)
    .map(({ name }) => name)
}

/** Empty when there is no such table. */
export function columnNamesOf(connection: Connection, table: string): Set<string> {
  const columns = connection.all<{ name: string }>('SELECT name FROM pragma_table_info(?)', [table])
  return new Set(columns.map(({ name }) => name))
}

/** Answers the names of the columns that were absent, in the given order. */
export function addMissingColumns(
  connection: Connection,
  table: string,
  columns: readonly ColumnAddition[],
): string[] {
  const present = columnNamesOf(connection, table)
  const missing = columns.filter(({ name }) => !present.has(name))
  for (const { name, definition } of missing)
    connection.exec(
      `ALTER TABLE ${quoteIdentifier(table)} ADD COLUMN ${quoteIdentifier(name)} ${definition}`,
    )
  return missing.map(({ name }) => name)
}

/** True only when it added the column, so that a caller can mend the rows it holds already. */
export function tryAddColumn(
  connection: Connection,
  table: string,
  name: string,
  definition: string,
): boolean {
  return addMissingColumns(connection, table, [{ name, definition }]).length > 0
}

export function addColumnIfMissing(
  connection: Connection,
  table: string,
  name: string,
  definition: string,
) {
  tryAddColumn(connection, table, name, definition)
}
