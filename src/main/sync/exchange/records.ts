/** A row as it travels, and a travelling record as a row of this PC. */

import {
  adviseOnTwins,
  formatBusinessKeyConflictMessage,
  parseUniqueConstraintError,
} from '../../../shared/sync/business-keys.ts'
import type { RecordIdentity, RecordPayload, StoredValues } from '../../../shared/sync/changes.ts'
import { messageOf } from '../../../shared/text.ts'
import { type Connection, insertRow, quoteIdentifier } from '../../app/database/index.ts'
import { isSyncedSettingKey } from '../../app/settings/index.ts'
import { isCaptureColumn } from '../capture/columns.ts'
import { keepsItsTwins } from '../pairing/nodes.ts'
import {
  orderSyncTablesByForeignKeys,
  type SyncedTable,
  type TableColumn,
  type TableForeignKey,
  tableColumnInfo,
  tableForeignKeys,
} from '../tables.ts'

/** What is known of a synced table, read once for all records of a package. */
export interface RecordTable extends SyncedTable {
  /**
   * Holds all columns of the table, also those that do not travel: findUnknownColumn measures an
   * incoming record against this map.
   */
  columns: ReadonlyMap<string, TableColumn>
  /**
   * The names of the columns that travel. What is not among them is neither sent nor written from
   * a package.
   */
  captured: ReadonlySet<string>
  /** Only those that lead to synced tables. */
  foreignKeys: readonly TableForeignKey[]
}

/** By name, parents first. */
export type RecordTables = ReadonlyMap<string, RecordTable>

/** Another change of the same package may still clear the way for this one. */
export class RecordBlockedError extends Error {
  /** The unique key that is taken; empty when a referenced record is missing. */
  readonly keyColumns: readonly string[]

  /**
   * A missing parent passes no keyColumns, a taken unique key passes its columns; a catcher tells
   * the two cases apart by that.
   */
  constructor(message: string, keyColumns: readonly string[] = []) {
    super(message)
    this.keyColumns = keyColumns
  }
}

export function readRecordTables(db: Connection): RecordTables {
  const synced = orderSyncTablesByForeignKeys(db)
  const names = new Set(synced.map(({ tableName }) => tableName))
  const describe = (table: SyncedTable): RecordTable => {
    const columns = tableColumnInfo(db, table.tableName)
    return {
      ...table,
      columns: new Map(columns.map((column) => [column.name, column])),
      captured: new Set(columns.filter((it) => isCaptureColumn(it, table)).map(({ name }) => name)),
      foreignKeys: tableForeignKeys(db, table.tableName).filter((key) => names.has(key.table)),
    }
  }
  // A Map keeps the order of insertion, so the order that orderSyncTablesByForeignKeys gave is
  // also the one in which callers iterate.
  return new Map(synced.map((table) => [table.tableName, describe(table)]))
}

/** Nothing when the record is gone, or is a setting that stays on this PC. */
export function readSyncRecordPayload(
  db: Connection,
  table: RecordTable,
  syncUid: string,
): RecordPayload | undefined {
  const row = db.get<StoredValues>(
    `SELECT * FROM ${quoteIdentifier(table.tableName)} WHERE sync_uid = ?`,
    [syncUid],
  )
  // Undefined means there is nothing to tell. In send.ts packChange drops such a change, whereas a
  // deletion travels with null as its payload; the two must stay distinct.
  if (!row || (table.keyWhitelistSplit && !isSyncedSettingKey(String(row.key)))) return undefined
  const references = collectRecordReferences(db, table, row)
  // A column goes either into values or into references. One whose parent was not found, as with
  // NULL, stays in values with what the row holds.
  const columns = [...table.captured].filter((column) => !references.has(column))
  const values = Object.fromEntries(columns.map((column) => [column, row[column]]))
  // The payload is stored and sent as JSON, which would turn a Map into an empty object; hence the
  // conversion. Without references the member is absent, and readers have to allow for that.
  return references.size ? { values, references: Object.fromEntries(references) } : { values }
}

export function hasRecord(db: Connection, { tableName, syncUid }: RecordIdentity): boolean {
  return Boolean(
    db.get(`SELECT 1 FROM ${quoteIdentifier(tableName)} WHERE sync_uid = ?`, [syncUid]),
  )
}

export function upsertIncomingRecord(
  db: Connection,
  table: RecordTable,
  syncUid: string,
  payload: RecordPayload,
) {
  const record = { tableName: table.tableName, syncUid }
  // Stands outside the try: its errors already say what is wrong and must not be taken for a
  // failed write.
  const values = mapIncomingRecordValues(db, table, payload)
  try {
    // An update touches only the columns that came, so local ones keep their content. An insert
    // needs placeholders for these; the order of the spreads lets incoming values win over
    // placeholders, and the given sync_uid over both.
    if (hasRecord(db, record)) updateRecord(db, record, values)
    else insertRow(db, table.tableName, { ...placeholdersOf(table), ...values, sync_uid: syncUid })
  } catch (error) {
    // Only a violated unique key is translated into a RecordBlockedError. Any other failure is
    // thrown on unchanged.
    throw describeUniqueKeyFailure(db, record, values, error) ?? error
  }
}

export function updateRecord(db: Connection, record: RecordIdentity, values: StoredValues) {
  // Object.keys and Object.values run in the same order, so each question mark meets its own
  // value; the sync_uid fills the last one.
  const assignments = Object.keys(values).map((column) => `${quoteIdentifier(column)} = ?`)
  // With no columns the statement would have an empty SET, which SQL does not allow.
  if (assignments.length)
    db.run(
      `UPDATE ${quoteIdentifier(record.tableName)} SET ${assignments.join(', ')} WHERE sync_uid = ?`,
      [...Object.values(values), record.syncUid],
    )
}

export function deleteRecordBySyncUid(db: Connection, { tableName, syncUid }: RecordIdentity) {
  db.run(`DELETE FROM ${quoteIdentifier(tableName)} WHERE sync_uid = ?`, [syncUid])
}

/** The synced records that hang on this one. */
export function listDependentRecords(
  db: Connection,
  tables: RecordTables,
  record: RecordIdentity,
): RecordIdentity[] {
  // Looks through every synced table for keys that lead to the record's table, including that
  // table itself. A row that points at the record through two columns is listed twice. If the
  // record is gone, the inner SELECT yields NULL and nothing matches.
  return [...tables.values()].flatMap(({ tableName, foreignKeys }) =>
    foreignKeys
      .filter(({ table }) => table === record.tableName)
      .flatMap(({ table, from, to }) =>
        db.all<RecordIdentity>(
          `
          SELECT ? AS tableName, sync_uid AS syncUid
          FROM ${quoteIdentifier(tableName)}
          WHERE ${quoteIdentifier(from)} = (
            SELECT ${quoteIdentifier(to)} FROM ${quoteIdentifier(table)} WHERE sync_uid = ?)`,
          [tableName, record.syncUid],
        ),
      ),
  )
}

export function findUnknownColumn(table: RecordTable, payload: RecordPayload): string | undefined {
  const named = [...Object.keys(payload.values), ...Object.keys(payload.references ?? {})]
  // Compares with all columns, not just the captured ones: a column that exists here but does not
  // travel is no error and is left out later.
  return named.find((column) => !table.columns.has(column))
}

function collectRecordReferences(db: Connection, { foreignKeys }: RecordTable, row: StoredValues) {
  const references = new Map<string, RecordIdentity>()
  for (const { table, from, to } of foreignKeys) {
    // Row ids may differ between the PCs, so a reference travels as the parent's sync_uid. If the
    // column holds 7 and the parent with 7 has the sync_uid "abc", then "abc" is sent, and
    // mapIncomingRecordValues looks up the id that "abc" has on the receiving side.
    const syncUid = db.get<{ syncUid: string | null }>(
      `SELECT sync_uid AS syncUid FROM ${quoteIdentifier(table)} WHERE ${quoteIdentifier(to)} = ?`,
      [row[from]],
    )?.syncUid
    if (syncUid) references.set(from, { tableName: table, syncUid })
  }
  return references
}

function mapIncomingRecordValues(db: Connection, table: RecordTable, payload: RecordPayload) {
  const { tableName, captured, foreignKeys } = table
  const unknown = findUnknownColumn(table, payload)
  // Fails before anything is read or written for the record. A plain Error, since no other change
  // of the package can add a column.
  if (unknown !== undefined)
    throw new Error(
      `同步数据表 ${tableName} 缺少字段 ${unknown}；本次未写入，请核对两端字段结构并升级重启后重试`,
    )
  const values = Object.entries(payload.values).filter(([column]) => captured.has(column))
  for (const [column, parent] of Object.entries(payload.references ?? {})) {
    if (!captured.has(column)) continue
    // Both the column and the parent's table have to match, as one column may carry several
    // foreign keys.
    const key = foreignKeys.find(({ from, table }) => from === column && table === parent.tableName)
    if (!key) throw new Error(`${tableName}.${column} 的同步关联定义不一致`)
    const row = db.get<StoredValues>(
      `SELECT ${quoteIdentifier(key.to)} AS id FROM ${quoteIdentifier(key.table)} WHERE sync_uid = ?`,
      [parent.syncUid],
    )
    // The parent may come with a later change of the same package, so this is a RecordBlockedError
    // and not a final failure.
    if (!row)
      throw new RecordBlockedError(
        `${tableName}.${column} 找不到关联记录 ${parent.tableName}/${parent.syncUid}`,
      )
    // The alias id stands for whichever column the foreign key points to. Being appended last, it
    // also wins over a plain value of the same column.
    values.push([column, row.id])
  }
  return Object.fromEntries(values)
}

/** For the columns that do not travel but must hold something. */
function placeholdersOf({ columns, captured }: RecordTable): StoredValues {
  // Goes by the declared type: INTEGER or DECIMAL(10,2) gets 0, since the pattern finds INT and
  // DEC in them. Primary keys are left out, and captured columns are expected from the payload.
  return Object.fromEntries(
    [...columns.values()]
      .filter(({ name, isRequired, pk }) => isRequired && !pk && !captured.has(name))
      .map(({ name, type }) => [name, /INT|REAL|FLOA|DOUB|NUM|DEC/i.test(type) ? 0 : '']),
  )
}

function describeUniqueKeyFailure(
  db: Connection,
  { tableName, syncUid }: RecordIdentity,
  values: StoredValues,
  error: unknown,
): Error | undefined {
  // Works from the text of the database error. If that names no unique constraint, undefined lets
  // the caller throw the original error.
  const constraint = parseUniqueConstraintError(messageOf(error))
  if (!constraint) return undefined
  // The error names either the columns or an index. For an index its columns are asked from
  // SQLite; parts that are expressions have no name there and drop out.
  const columns =
    constraint.kind === 'columns'
      ? constraint.columns
      : db
          .all<{ name: string | null }>('SELECT name FROM pragma_index_info(?)', [
            constraint.indexName,
          ])
          .flatMap(({ name }) => name ?? [])
  const key = columns.map((column) => ({ column, value: values[column] }))
  const isTwin = columns.map((column) => `${quoteIdentifier(column)} = ?`).join(' AND ')
  // Reads the whole row that holds the key, because the advice compares it with the incoming
  // record and not just the key.
  const twins = db.all<StoredValues>(
    `SELECT * FROM ${quoteIdentifier(tableName)} WHERE ${isTwin}`,
    key.map(({ value }) => value),
  )
  // The lines of reverted batches are in nobody's way.
  const twin = twins.find(({ cancelled }) => !cancelled)
  // The sync_uid is no part of values but is added so that the incoming side looks like a stored
  // row.
  const incoming = { ...values, sync_uid: syncUid }
  const advice = twin && adviseOnTwins(tableName, twin, incoming, keepsItsTwins(db))
  return new RecordBlockedError(formatBusinessKeyConflictMessage(tableName, key, advice), columns)
}
