/*
 * Turns the worksheet definitions into database tables. `createWorksheetTables` makes the tables
 * that do not exist, and `addMissingWorksheetColumns` brings existing ones up to the definitions.
 * Both take names and types from the same two helpers, so a column is declared alike whichever way
 * it arrives.
 */
import {
  getWorksheetLocalColumns,
  worksheetColumnType,
} from '../../../shared/worksheets/worksheets.ts'
import { addMissingColumns, type Connection, quoteIdentifier } from '../../app/database/index.ts'
import { loadWorksheetDefinitions } from './file.ts'
import { tableNameOf } from './lookup.ts'

export function createWorksheetTables(db: Connection) {
  db.exec(buildWorksheetTablesDdl())
}

function buildWorksheetTablesDdl(): string {
  return loadWorksheetDefinitions()
    .map((worksheet) => {
      const columns = getWorksheetLocalColumns(worksheet).map(
        (column) => `${quoteIdentifier(column.columnName)} ${worksheetColumnType(column)}`,
      )
      // IF NOT EXISTS leaves an existing table untouched, even when its definition has gained
      // fields. UNIQUE still allows many rows without an `md_row_id`, since SQLite treats nulls as
      // distinct.
      return `
        CREATE TABLE IF NOT EXISTS ${tableNameOf(worksheet)} (
          ${[
            'id INTEGER PRIMARY KEY AUTOINCREMENT',
            'md_row_id TEXT UNIQUE',
            'md_created_at TEXT',
            'md_updated_at TEXT',
            ...columns,
          ].join(',\n')}
        );`
    })
    .join('\n')
}

/** Columns only ever come: one that left the definitions keeps its data. */
export function addMissingWorksheetColumns(
  db: Connection,
  worksheets = loadWorksheetDefinitions(),
) {
  for (const worksheet of worksheets)
    addMissingColumns(
      db,
      worksheet.name,
      getWorksheetLocalColumns(worksheet).map((column) => ({
        name: column.columnName,
        definition: worksheetColumnType(column),
      })),
    )
}
