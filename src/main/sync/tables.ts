import { classifySyncTable, isSyncExemptTable } from '../../shared/syncTableRegistry.ts'
import { type Connection, tableNamesOf } from '../app/database/index.ts'
import { SYNCED_SETTING_KEY_PREFIXES, SYNCED_SETTING_KEYS } from '../app/settings/index.ts'
import { worksheetNames } from '../worksheets/definitions/index.ts'

/** A table whose rows travel between the paired PCs. */
export interface SyncedTable {
  tableName: string
  hasFilePathColumns: boolean
  /** Only its rows with a synced settings key travel. */
  keyWhitelistSplit: boolean
}

export interface TableColumn {
  name: string
  type: string
  /** The column's place in the primary key from 1, else 0. */
  pk: number
  /** An insert must give it a value. */
  isRequired: 0 | 1
}

export interface TableForeignKey {
  /** The parent table. */
  table: string
  from: string
  to: string
}

/** `sql` is written exactly as the database keeps it, so that the two can be compared. */
export interface Trigger {
  name: string
  sql: string
}

export function listSyncedTables(db: Connection): SyncedTable[] {
  const worksheets = worksheetNames()
  return tableNamesOf(db).flatMap((tableName) => {
    const entry = classifySyncTable(tableName, worksheets)
    if (entry?.syncClass !== 'sync' || entry.deprecated || isSyncExemptTable(tableName)) return []
    const { hasFilePathColumns = false, keyWhitelistSplit = false } = entry
    return [{ tableName, hasFilePathColumns, keyWhitelistSplit }]
  })
}

export function tableColumnInfo(db: Connection, table: string): TableColumn[] {
  return db.all(
    `
    SELECT name, type, pk, "notnull" AND dflt_value IS NULL AS isRequired
    FROM pragma_table_info(?)`,
    [table],
  )
}

export function tableForeignKeys(db: Connection, table: string): TableForeignKey[] {
  return db.all('SELECT "table", "from", "to" FROM pragma_foreign_key_list(?)', [table])
}

/** The text of every trigger, by its name. */
export function readTriggers(db: Connection): Map<string, string> {
  const triggers = db.all<Trigger>("SELECT name, sql FROM sqlite_master WHERE type = 'trigger'")
  return new Map(triggers.map(({ name, sql }) => [name, sql]))
}

/** Parents first; tables that refer to each other or to themselves come last. */
export function orderSyncTablesByForeignKeys(
  db: Connection,
  tables: readonly SyncedTable[] = listSyncedTables(db),
): SyncedTable[] {
  const byPinyin = (a: SyncedTable, b: SyncedTable) =>
    a.tableName.localeCompare(b.tableName, 'zh-CN')
  const parents = new Map(
    tables.map(({ tableName }) => [
      tableName,
      tableForeignKeys(db, tableName).map(({ table }) => table),
    ]),
  )
  const ordered: SyncedTable[] = []
  let remaining = [...tables].sort(byPinyin)
  while (remaining.length) {
    const waiting = new Set(remaining.map(({ tableName }) => tableName))
    const ready = remaining.filter(
      ({ tableName }) => !parents.get(tableName)?.some((parent) => waiting.has(parent)),
    )
    if (!ready.length) return [...ordered, ...remaining]
    ordered.push(...ready)
    remaining = remaining.filter((table) => !ready.includes(table))
  }
  return ordered
}

/** Selects the synced rows of the settings table; in a trigger `row` says which of its two rows. */
export function syncedSettingKeyCondition(row?: 'NEW' | 'OLD'): string {
  const key = row ? `${row}.key` : 'key'
  const keys = [...SYNCED_SETTING_KEYS].map(sqlStringLiteral).join(', ')
  const prefixes = SYNCED_SETTING_KEY_PREFIXES.map(
    (prefix) => `${key} LIKE ${sqlStringLiteral(`${prefix}%`)}`,
  )
  return `(${key} IN (${keys}) OR ${prefixes.join(' OR ')})`
}

/** For the texts of triggers, which take no parameters. */
export function sqlStringLiteral(text: string): string {
  return `'${text.replaceAll("'", "''")}'`
}
