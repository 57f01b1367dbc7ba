/*
 * Records in the database how each known table is treated by the sync, and checks that no live
 * table lacks such a class. The two halves run in opposite directions: the upsert goes from the
 * classifications in the code to the registry table, the inspection from the tables that exist
 * back to the classifications. The inspection asks the shared classifier and does not read the
 * registry table, so the rows written here have no say in its result.
 */
import {
  classifySyncTable,
  findUnclassifiedTables,
  isSyncExemptTable,
  STATIC_SYNC_CLASSIFICATIONS,
  type SyncClass,
  type SyncTableClassification,
} from '../../shared/syncTableRegistry.ts'
import { now } from '../app/clock.ts'
import { type Connection, runInTransaction, tableNamesOf } from '../app/database/index.ts'
import { worksheetNames } from '../worksheets/definitions/index.ts'

export interface SyncRegistryInspection {
  liveTables: string[]
  /**
   * These are in no count: with 10 live tables and 2 unclassified ones, the counts add up to 8.
   */
  unclassified: string[]
  /** Live tables per class, those of removed features included. */
  counts: Record<SyncClass, number>
}

/**
 * Writes down the class of every table. Strict, it fails when the database holds a table without
 * one: its rows would never reach the other PC, and nobody would notice.
 */
export function ensureSyncTableRegistry(
  db: Connection,
  { strict }: { strict: boolean },
): SyncRegistryInspection {
  createSyncTableRegistryTable(db)
  upsertSyncTableRegistry(db)
  const inspection = inspectSyncTableClassification(db)
  const { unclassified } = inspection
  // The known entries are already written at this point, so a strict failure does not take them
  // back by itself. Without strict, the caller gets the same list in the result.
  if (unclassified.length) {
    const message = `[sync] 发现 ${unclassified.length} 张未登记同步分类的表：${unclassified.join('、')}。请在 src/shared/syncTableRegistry 中登记分类（同步/本地/派生）。`
    if (strict) throw new Error(message)
    console.error(message)
  }
  return inspection
}

function createSyncTableRegistryTable(db: Connection) {
  // An existing table is left as it is, so a column added to this statement would not reach
  // databases that already have the table.
  db.exec(`
    CREATE TABLE IF NOT EXISTS sync_table_registry (
      table_name TEXT PRIMARY KEY,
      sync_class TEXT NOT NULL,
      needs_review INTEGER NOT NULL DEFAULT 0,
      has_file_path_columns INTEGER NOT NULL DEFAULT 0,
      deprecated INTEGER NOT NULL DEFAULT 0,
      key_whitelist_split INTEGER NOT NULL DEFAULT 0,
      note TEXT,
      updated_at TEXT DEFAULT CURRENT_TIMESTAMP
    )`)
}

function upsertSyncTableRegistry(db: Connection) {
  const worksheets = worksheetNames()
  // A worksheet without a class becomes an empty list and drops out, so upsertEntry gets no
  // undefined entry.
  const ofWorksheets = [...worksheets].flatMap((name) => classifySyncTable(name, worksheets) ?? [])
  const updatedAt = now().toISOString()
  runInTransaction(db, () => {
    // The worksheets come last, so their entry wins for a name in both lists. Nothing is deleted:
    // an entry that the code no longer has keeps its row and its old updated_at.
    for (const entry of [...STATIC_SYNC_CLASSIFICATIONS, ...ofWorksheets])
      upsertEntry(db, entry, updatedAt)
  })
}

function inspectSyncTableClassification(db: Connection): SyncRegistryInspection {
  const worksheets = worksheetNames()
  // Exempt tables are left out first, so they can neither be counted nor make a strict check fail.
  const liveTables = tableNamesOf(db).filter((table) => !isSyncExemptTable(table))
  const counts = { sync: 0, local: 0, derived: 0 }
  for (const table of liveTables) {
    const entry = classifySyncTable(table, worksheets)
    if (entry) counts[entry.syncClass] += 1
  }
  return { liveTables, unclassified: findUnclassifiedTables(liveTables, worksheets), counts }
}

function upsertEntry(db: Connection, entry: SyncTableClassification, updatedAt: string) {
  // Boolean() turns a flag that is left out into false. A null would be refused by the NOT NULL
  // columns, whose defaults apply only when a column is not named in the INSERT.
  db.run(
    `
    INSERT INTO sync_table_registry (
      table_name, sync_class, needs_review, has_file_path_columns, deprecated,
      key_whitelist_split, note, updated_at
    )
    VALUES (?, ?, ?, ?, ?, ?, ?, ?)
    ON CONFLICT (table_name) DO UPDATE SET
      sync_class = excluded.sync_class,
      needs_review = excluded.needs_review,
      has_file_path_columns = excluded.has_file_path_columns,
      deprecated = excluded.deprecated,
      key_whitelist_split = excluded.key_whitelist_split,
      note = excluded.note,
      updated_at = excluded.updated_at`,
    [
      entry.table,
      entry.syncClass,
      Boolean(entry.needsReview),
      Boolean(entry.hasFilePathColumns),
      Boolean(entry.deprecated),
      Boolean(entry.keyWhitelistSplit),
      entry.note,
      updatedAt,
    ],
  )
}
