import { type Connection, quoteIdentifier } from '../app/database/index.ts'
import { listSyncedTables, type SyncedTable, syncedSettingKeyCondition } from './tables.ts'

const NEW_SYNC_UID = 'lower(hex(randomblob(16)))'

/**
 * Gives every row of a synced table its `sync_uid`, by which both PCs know it: at once to the rows
 * that lack one, by a trigger to those still to come.
 */
export function ensureRecordIdentities(db: Connection) {
  const triggers = new Map(
    db
      .all<{ name: string; sql: string }>(
        "SELECT name, sql FROM sqlite_master WHERE type = 'trigger'",
      )
      .map(({ name, sql }) => [name, sql]),
  )
  for (const table of listSyncedTables(db)) {
    const { name, sql } = identityTrigger(table)
    // As long as the trigger stands, no row can lack its identity.
    if (triggers.get(name) === sql) continue
    db.exec(`DROP TRIGGER IF EXISTS ${quoteIdentifier(name)}`)
    backfillSyncUids(db, table)
    db.exec(sql)
  }
}

function backfillSyncUids(db: Connection, { tableName, keyWhitelistSplit }: SyncedTable) {
  db.run(`
    UPDATE ${quoteIdentifier(tableName)}
    SET sync_uid = ${NEW_SYNC_UID}
    WHERE trim(coalesce(sync_uid, '')) = ''
      ${keyWhitelistSplit ? `AND ${syncedSettingKeyCondition()}` : ''}`)
}

/** `sql` is written exactly as the database keeps it, so that the two can be compared. */
function identityTrigger({ tableName, keyWhitelistSplit }: SyncedTable) {
  const name = `sync_identity_${tableName}`
  const table = quoteIdentifier(tableName)
  const sql = `CREATE TRIGGER ${quoteIdentifier(name)}
    AFTER INSERT ON ${table}
    WHEN trim(coalesce(NEW.sync_uid, '')) = ''
      ${keyWhitelistSplit ? `AND ${syncedSettingKeyCondition('NEW')}` : ''}
    BEGIN
      UPDATE ${table}
      SET sync_uid = ${NEW_SYNC_UID}
      WHERE rowid = NEW.rowid AND trim(coalesce(sync_uid, '')) = '';
    END`
  return { name, sql }
}
