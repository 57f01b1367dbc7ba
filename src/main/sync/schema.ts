/*
 * Brings the database into the shape that the sync needs: its own bookkeeping tables, a sync_uid
 * column with a unique index on each table classed as 'sync', and identities for the rows. It can
 * run again on a database that already has all this, since each step adds just what is missing.
 * Which tables get the column is decided by the shared classification together with the worksheet
 * names, so a new worksheet is covered once it is classified.
 */
import { classifySyncTable, isSyncExemptTable } from '../../shared/syncTableRegistry.ts'
import {
  addColumnIfMissing,
  type Connection,
  quoteIdentifier,
  runInTransaction,
  tableNamesOf,
  tryAddColumn,
} from '../app/database/index.ts'
import { writeLog } from '../app/log/index.ts'
import { worksheetNames } from '../worksheets/definitions/index.ts'
import { ensureRecordIdentities } from './identity.ts'

/** Everything the sync keeps in the database, and an identity for every row that can travel. */
export function prepareUnifiedSyncSchema(db: Connection): { addedSyncUidTables: string[] } {
  // One transaction for all three steps, so a failure leaves no half-prepared schema. The
  // identities come last because they need the sync_uid columns. The log entry is written after
  // the commit and thus reports only columns that are really there.
  const addedSyncUidTables = runInTransaction(db, () => {
    ensureSyncSchema(db)
    const added = addSyncUidColumns(db)
    ensureRecordIdentities(db)
    return added
  })
  if (addedSyncUidTables.length)
    writeLog('info', 'sync-schema', `已为 ${addedSyncUidTables.length} 张同步表补建 sync_uid 列`)
  return { addedSyncUidTables }
}

/** Answers the tables that had no `sync_uid` yet. */
export function addSyncUidColumns(db: Connection): string[] {
  // The last filter does the work: it adds the column and keeps the table only if the column was
  // new. The filters before it must therefore stay in front, or local and derived tables would get
  // a sync_uid as well.
  const worksheets = worksheetNames()
  return tableNamesOf(db)
    .filter((table) => !isSyncExemptTable(table))
    .filter((table) => classifySyncTable(table, worksheets)?.syncClass === 'sync')
    .filter((table) => addSyncUidColumn(db, table))
}

function addSyncUidColumn(db: Connection, table: string): boolean {
  // The index is made only together with the column; a table that already has sync_uid is passed
  // over entirely.
  if (!tryAddColumn(db, table, 'sync_uid', 'TEXT')) return false
  // Letters, digits, underscores and common Chinese characters stay, anything else becomes an
  // underscore: "pay-list 1" gives uniq_sync_uid_pay_list_1.
  const index = `uniq_sync_uid_${table.replace(/[^A-Za-z0-9_\u4e00-\u9fff]/g, '_')}`
  // Rows that have no identity yet are left out of the index, so the column can be added to a
  // filled table before the identities are given.
  db.exec(`
    CREATE UNIQUE INDEX IF NOT EXISTS ${quoteIdentifier(index)}
    ON ${quoteIdentifier(table)} (sync_uid)
    WHERE sync_uid IS NOT NULL`)
  return true
}

function ensureSyncSchema(db: Connection) {
  // Several rules of the sync rest on the keys here. A node cannot use a sequence number twice, a
  // change_id can be recorded as received only once, and each record has one revision row, with
  // deleted as a flag in it. Cursors are kept per pair of peer and source node, and baseline
  // progress per pairing. The index on packed changes covers only rows that still have a payload,
  // so it shrinks as payloads are set to NULL.
  db.exec(`
    CREATE TABLE IF NOT EXISTS sync_nodes (
      node_id TEXT PRIMARY KEY,
      role TEXT NOT NULL,
      sync_pair_id TEXT,
      display_name TEXT,
      last_sequence INTEGER NOT NULL DEFAULT 0,
      key_ref TEXT,
      paired_at TEXT,
      created_at TEXT DEFAULT CURRENT_TIMESTAMP,
      updated_at TEXT DEFAULT CURRENT_TIMESTAMP
    );
    CREATE TABLE IF NOT EXISTS sync_change_log (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      node_id TEXT NOT NULL,
      sequence INTEGER NOT NULL,
      table_name TEXT NOT NULL,
      sync_uid TEXT NOT NULL,
      operation TEXT NOT NULL,
      base_revision INTEGER NOT NULL DEFAULT 0,
      new_revision INTEGER NOT NULL DEFAULT 0,
      content_hash TEXT NOT NULL DEFAULT '',
      changed_at TEXT NOT NULL,
      payload_json TEXT,
      voided INTEGER NOT NULL DEFAULT 0,
      UNIQUE (node_id, sequence)
    );
    CREATE INDEX IF NOT EXISTS idx_sync_change_log_uid
      ON sync_change_log (table_name, sync_uid);
    CREATE INDEX IF NOT EXISTS idx_sync_change_log_packed
      ON sync_change_log (sequence) WHERE payload_json IS NOT NULL;
    CREATE TABLE IF NOT EXISTS sync_peer_cursors (
      peer_node_id TEXT NOT NULL,
      source_node_id TEXT NOT NULL,
      cursor INTEGER NOT NULL DEFAULT 0,
      updated_at TEXT DEFAULT CURRENT_TIMESTAMP,
      PRIMARY KEY (peer_node_id, source_node_id)
    );
    CREATE TABLE IF NOT EXISTS sync_received_changes (
      change_id TEXT PRIMARY KEY,
      source_node_id TEXT NOT NULL,
      sequence INTEGER NOT NULL,
      voided INTEGER NOT NULL DEFAULT 0,
      applied_at TEXT DEFAULT CURRENT_TIMESTAMP
    );
    CREATE INDEX IF NOT EXISTS idx_sync_received_source
      ON sync_received_changes (source_node_id, sequence);
    CREATE TABLE IF NOT EXISTS sync_conflicts (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      table_name TEXT NOT NULL,
      sync_uid TEXT NOT NULL,
      source_node_id TEXT NOT NULL,
      sequence INTEGER NOT NULL,
      base_revision INTEGER,
      local_revision INTEGER,
      incoming_payload_json TEXT,
      local_payload_json TEXT,
      status TEXT NOT NULL DEFAULT 'open',
      resolved_at TEXT,
      created_at TEXT DEFAULT CURRENT_TIMESTAMP
    );
    CREATE INDEX IF NOT EXISTS idx_sync_conflicts_status
      ON sync_conflicts (status, created_at DESC);
    CREATE INDEX IF NOT EXISTS idx_sync_conflicts_record
      ON sync_conflicts (table_name, sync_uid, status, created_at);
    CREATE TABLE IF NOT EXISTS sync_runtime_flags (
      key TEXT PRIMARY KEY,
      value TEXT
    );
    CREATE TABLE IF NOT EXISTS sync_local_state (
      key TEXT PRIMARY KEY,
      value TEXT,
      updated_at TEXT DEFAULT CURRENT_TIMESTAMP
    );
    CREATE TABLE IF NOT EXISTS sync_record_revisions (
      table_name TEXT NOT NULL,
      sync_uid TEXT NOT NULL,
      revision INTEGER NOT NULL DEFAULT 1,
      content_hash TEXT NOT NULL DEFAULT '',
      deleted INTEGER NOT NULL DEFAULT 0,
      updated_at TEXT DEFAULT CURRENT_TIMESTAMP,
      PRIMARY KEY (table_name, sync_uid)
    );
    CREATE TABLE IF NOT EXISTS sync_baseline_progress (
      sync_pair_id TEXT PRIMARY KEY,
      baseline_id TEXT NOT NULL,
      next_chunk INTEGER NOT NULL DEFAULT 0,
      chunk_count INTEGER NOT NULL,
      backup_path TEXT,
      started_at TEXT DEFAULT CURRENT_TIMESTAMP,
      completed_at TEXT
    );
    CREATE TABLE IF NOT EXISTS sync_runs (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      started_at TEXT NOT NULL,
      finished_at TEXT,
      status TEXT NOT NULL,
      received_packages INTEGER NOT NULL DEFAULT 0,
      received_changes INTEGER NOT NULL DEFAULT 0,
      sent_packages INTEGER NOT NULL DEFAULT 0,
      sent_changes INTEGER NOT NULL DEFAULT 0,
      conflict_count INTEGER NOT NULL DEFAULT 0,
      failed_packages INTEGER NOT NULL DEFAULT 0,
      message TEXT
    );`)
  // The CREATE TABLE above does not have this column, so new and existing databases both get it
  // here, after the table is sure to exist. Rows received before that have NULL in it.
  addColumnIfMissing(db, 'sync_received_changes', 'changed_at', 'TEXT')
}
