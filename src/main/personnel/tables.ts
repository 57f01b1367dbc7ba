import type { FieldRow, FieldTable } from '../../shared/personnel/table.ts'
import {
  getWorksheetLocalColumns,
  type WorksheetDefinition,
} from '../../shared/worksheets/worksheets.ts'
import { now } from '../app/clock.ts'
import {
  type Connection,
  insertRow,
  quoteIdentifier,
  type Row,
  updateRow,
} from '../app/database/index.ts'
import {
  findWorksheetByName,
  getWorksheetByName,
  tableNameOf,
} from '../worksheets/definitions/index.ts'

export function readFieldTable(db: Connection, name: string): FieldTable {
  const worksheet = getWorksheetByName(name)
  const columns = buildWorksheetColumnMap(worksheet)
  const selected = [...columns].map(
    ([field, column]) => `${quoteIdentifier(column)} AS ${quoteIdentifier(field)}`,
  )
  const rows = db.all<FieldRow>(`
    SELECT ${[...selected, 'id', 'md_updated_at'].join(', ')}
    FROM ${tableNameOf(worksheet)}
    ORDER BY id`)
  return { name, fields: [...columns.keys()], rows }
}

export function findFieldTable(db: Connection, name: string): FieldTable | undefined {
  return findWorksheetByName(name) && readFieldTable(db, name)
}

/** Writes values given by field name; those of fields that the worksheet lacks are left out. */
export function fieldWriter(db: Connection, name: string) {
  const columns = buildWorksheetColumnMap(getWorksheetByName(name))
  const time = now().toISOString()
  const toRow = (values: Row): Row => {
    const row: Row = { md_updated_at: time }
    for (const [field, column] of columns)
      if (Object.hasOwn(values, field)) row[column] = values[field]
    return row
  }
  return {
    insert: (values: Row) => insertRow(db, name, { ...toRow(values), md_created_at: time }),
    update: (id: number, values: Row) => updateRow(db, name, id, toRow(values)),
  }
}

/** Of two fields with one name the first counts. */
function buildWorksheetColumnMap(worksheet: WorksheetDefinition): Map<string, string> {
  const columns = new Map<string, string>()
  for (const { name, columnName } of getWorksheetLocalColumns(worksheet))
    if (!columns.has(name)) columns.set(name, columnName)
  return columns
}
