/** The database itself records every change of a synced table, so that no writer can forget to. */

import { createHash } from 'node:crypto'
import type { SyncOperation } from '../../../shared/sync/changes.ts'
import { now } from '../../app/clock.ts'
import { type Connection, quoteIdentifier, runInTransaction } from '../../app/database/index.ts'
import { isDevIsolationMode } from '../../app/development/index.ts'
import { historyMonthMarkTriggers } from '../history/marks.ts'
import { assignIdentitySql, ensureRecordIdentities } from '../identity.ts'
import {
  listSyncedTables,
  readTriggers,
  type SyncedTable,
  sqlStringLiteral,
  syncedSettingKeyCondition,
  type Trigger,
} from '../tables.ts'
import { listCaptureColumns } from './columns.ts'

const OPERATIONS: readonly SyncOperation[] = ['insert', 'update', 'delete']
/**
 * Serves both as a query here and inside the WHEN of each capture trigger, so one row in the flags
 * table pauses capture without dropping a trigger.
 */
const SUPPRESSION = `SELECT 1 FROM sync_runtime_flags WHERE key = 'suppress_capture' AND value = '1'`
/**
 * Has the shape of toISOString, such as 2026-01-10T09:00:00.000Z, because the same columns are
 * also filled from TypeScript.
 */
const TIME = `strftime('%Y-%m-%dT%H:%M:%fZ', 'now')`

/** From here on every row has a revision and every change is recorded. Cheap when that holds. */
export function prepareChangeCapture(db: Connection) {
  runInTransaction(db, () => {
    // Has to come before the seeding, which passes over rows without a sync_uid.
    ensureRecordIdentities(db)
    // Read before the flag is cleared at the end: rows written under suppression have passed the
    // triggers by and may lack a revision.
    const wasSuppressed = db.get(SUPPRESSION) !== undefined
    const standing = readTriggers(db)
    // Compares the whole SQL text, so a trigger built for an older set of columns is replaced as
    // well as one that is absent.
    const isMissing = ({ name, sql }: Trigger) => standing.get(name) !== sql
    for (const table of listSyncedTables(db)) {
      const missing = captureTriggers(db, table).filter(isMissing)
      if (wasSuppressed || missing.length) seedRevisions(db, table)
      installTriggers(db, missing)
    }
    installTriggers(db, historyMonthMarkTriggers().filter(isMissing))
    setCaptureSuppressed(db, false)
  })
}

/** For whoever adds a column while the program runs: an edit of that column must travel too. */
export function followColumnChanges(db: Connection, tableName: string) {
  const table = listSyncedTables(db).find((table) => table.tableName === tableName)
  // Without a standing update trigger there is nothing to renew; prepareChangeCapture installs the
  // current one.
  if (table && readTriggers(db).has(captureTriggerName(tableName, 'update')))
    installTriggers(db, captureTriggers(db, table))
}

/** For writing what came from the other PC, which must not go back as a change of this one. */
export function withoutCapture<Result>(db: Connection, work: () => Result): Result {
  // The work must be synchronous, since capture is switched on again as soon as it returns. For
  // the same reason calls must not be nested: the inner one would end the suppression for the rest
  // of the outer work.
  return runInTransaction(db, () => {
    setCaptureSuppressed(db, true)
    const result = work()
    setCaptureSuppressed(db, false)
    return result
  })
}

export function setCaptureSuppressed(db: Connection, isSuppressed: boolean) {
  db.run(`DELETE FROM sync_runtime_flags WHERE key = 'suppress_capture'`)
  // In dev isolation mode the flag is set even when false is asked for, so capture stays off
  // there.
  if (isSuppressed || isDevIsolationMode())
    db.run(`INSERT INTO sync_runtime_flags (key, value) VALUES ('suppress_capture', '1')`)
}

function seedRevisions(db: Connection, { tableName, keyWhitelistSplit }: SyncedTable) {
  // Rows that already have a revision keep it. The others get the table's default revision and no
  // entry in the change log.
  db.run(
    `
    INSERT INTO sync_record_revisions (table_name, sync_uid, updated_at)
    SELECT ?, sync_uid, ?
    FROM ${quoteIdentifier(tableName)}
    WHERE sync_uid IS NOT NULL ${keyWhitelistSplit ? `AND ${syncedSettingKeyCondition()}` : ''}
    ON CONFLICT DO NOTHING`,
    [tableName, now().toISOString()],
  )
}

function installTriggers(db: Connection, triggers: readonly Trigger[]) {
  for (const { name, sql } of triggers)
    db.exec(`DROP TRIGGER IF EXISTS ${quoteIdentifier(name)}; ${sql}`)
}

function captureTriggerName(tableName: string, operation: SyncOperation): string {
  // The hash gives any table name, Chinese ones included, a short ASCII trigger name. The first
  // letters i, u and d keep the three operations apart.
  const digest = createHash('sha1').update(tableName).digest('hex')
  return `sync_capture_${operation[0]}_${digest.slice(0, 12)}`
}

function captureTriggers(db: Connection, table: SyncedTable): Trigger[] {
  const tableSql = quoteIdentifier(table.tableName)
  const columns = listCaptureColumns(db, table).map(({ name }) => quoteIdentifier(name))
  // With no captured column both sides of the update condition become 0, so an update is never
  // recorded.
  const content = (row: string) => columns.map((column) => `${row}.${column}`).join(', ') || '0'
  const travels = (row: 'NEW' | 'OLD') =>
    table.keyWhitelistSplit ? syncedSettingKeyCondition(row) : '1'
  // An update counts if the key belongs to the synced ones before or after it, so a renamed key is
  // not missed. IS NOT compares NULL like a value: a change from NULL to 5 is recorded, while one
  // that touches excluded columns alone is not.
  const conditions = {
    insert: travels('NEW'),
    update: `(${travels('NEW')} OR ${travels('OLD')}) AND NEW.sync_uid IS NOT NULL
      AND (${content('NEW')}) IS NOT (${content('OLD')})`,
    delete: `${travels('OLD')} AND OLD.sync_uid IS NOT NULL`,
  }
  const identities = {
    // The identity's own trigger may fire before this one or after it.
    insert: `(SELECT sync_uid FROM ${tableSql} WHERE rowid = NEW.rowid)`,
    update: 'NEW.sync_uid',
    delete: 'OLD.sync_uid',
  }
  return OPERATIONS.map((operation) => {
    const name = captureTriggerName(table.tableName, operation)
    // On insert the identity is assigned first, because the statements after it look the sync_uid
    // up in the table.
    const sql = `CREATE TRIGGER ${quoteIdentifier(name)}
    AFTER ${operation.toUpperCase()} ON ${tableSql}
    WHEN NOT EXISTS (${SUPPRESSION}) AND ${conditions[operation]}
    BEGIN
      ${operation === 'insert' ? assignIdentitySql(table.tableName) : ''}
      ${recordChangeSql(table.tableName, operation, identities[operation])}
    END`
    return { name, sql }
  })
}

/** Not OR REPLACE: an outer INSERT OR IGNORE would make it IGNORE, and the revision stand still. */
function recordChangeSql(tableName: string, operation: SyncOperation, identity: string): string {
  const table = sqlStringLiteral(tableName)
  // A record without a revision row counts as being at 1, so its first recorded update or delete
  // goes from 1 to 2. An insert goes from 0 to 1.
  const firstRevision = operation === 'insert' ? 1 : 2
  // The order matters: the log entry reads the revision and the sequence that the two statements
  // before it have just raised. A record at revision 4 that is edited moves to 5 and is logged
  // with base 4 and new 5. The content hash is emptied because it belonged to the old content.
  return `INSERT INTO sync_record_revisions (table_name, sync_uid, revision, deleted, updated_at)
      VALUES (${table}, ${identity}, ${firstRevision}, ${Number(operation === 'delete')}, ${TIME})
      ON CONFLICT (table_name, sync_uid) DO UPDATE SET
        revision = revision + 1, content_hash = '', deleted = excluded.deleted,
        updated_at = excluded.updated_at;
      UPDATE sync_nodes
      SET last_sequence = last_sequence + 1, updated_at = ${TIME}
      WHERE role = 'self';
      INSERT INTO sync_change_log
        (node_id, sequence, table_name, sync_uid, operation, base_revision, new_revision, changed_at)
      SELECT node_id, last_sequence, table_name, sync_uid, '${operation}', revision - 1, revision,
        ${TIME}
      FROM sync_nodes, sync_record_revisions
      WHERE role = 'self' AND table_name = ${table} AND sync_uid = ${identity};`
}
