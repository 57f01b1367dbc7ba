import type { Connection } from './connection.ts'
import { quoteIdentifier } from './identifiers.ts'

export interface ColumnAddition {
  name: string
  definition: string
}

/** In the byte order of their names; those that SQLite keeps for itself are left out. */
export function tableNamesOf(db: Connection): string[] {
  return db
    .all<{ name: string }>(`
      SELECT name
      FROM sqlite_master
      WHERE type = 'table' AND name NOT GLOB 'sqlite_*'
      ORDER BY name`)
    .map(({ name }) => name)
}

/** Empty when there is no such table. */
export function columnNamesOf(db: Connection, table: string): Set<string> {
  const columns = db.all<{ name: string }>('SELECT name FROM pragma_table_info(?)', [table])
  return new Set(columns.map(({ name }) => name))
}

/** Answers the names of the columns that were absent, in the given order. */
export function addMissingColumns(
  db: Connection,
  table: string,
  columns: readonly ColumnAddition[],
): string[] {
  const present = columnNamesOf(db, table)
  const missing = columns.filter(({ name }) => !present.has(name))
  for (const { name, definition } of missing)
    db.exec(
      `ALTER TABLE ${quoteIdentifier(table)} ADD COLUMN ${quoteIdentifier(name)} ${definition}`,
    )
  return missing.map(({ name }) => name)
}

/** True only when it added the column, so that a caller can mend the rows it holds already. */
export function tryAddColumn(
  db: Connection,
  table: string,
  name: string,
  definition: string,
): boolean {
  return addMissingColumns(db, table, [{ name, definition }]).length > 0
}

export function addColumnIfMissing(
  db: Connection,
  table: string,
  name: string,
  definition: string,
) {
  tryAddColumn(db, table, name, definition)
}
