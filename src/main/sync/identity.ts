import { type Connection, quoteIdentifier } from '../app/database/index.ts'
import {
  listSyncedTables,
  readTriggers,
  type SyncedTable,
  syncedSettingKeyCondition,
  type Trigger,
} from './tables.ts'

/**
 * Rows that both PCs may create under the same key, and that no page can delete. With an identity
 * made from that key they are one record, where two would collide for good.
 */
const NATURAL_KEYS: ReadonlyMap<string, string> = new Map([
  ['app_settings', `'setting' || key`],
  ['mobile_invoice_captures', `'capture' || id`],
  [
    'monthly_payroll_identity_aliases',
    `'alias' || json_array(worksheet_name, source_id_card, target_id_card)`,
  ],
])

/**
 * Gives every row of a synced table its `sync_uid`, by which both PCs know it: at once to the rows
 * that lack one, by a trigger to those still to come.
 */
export function ensureRecordIdentities(db: Connection) {
  const triggers = readTriggers(db)
  for (const table of listSyncedTables(db)) {
    const { name, sql } = identityTrigger(table)
    // As long as the trigger stands, no row can lack its identity.
    if (triggers.get(name) === sql) continue
    db.exec(`DROP TRIGGER IF EXISTS ${quoteIdentifier(name)}`)
    backfillSyncUids(db, table)
    db.exec(sql)
  }
}

/** A statement for a trigger that follows an insert; it leaves an identity that is there already. */
export function assignIdentitySql(tableName: string): string {
  return `UPDATE ${quoteIdentifier(tableName)}
      SET sync_uid = ${newIdentitySql(tableName)}
      WHERE rowid = NEW.rowid AND trim(coalesce(sync_uid, '')) = '';`
}

function newIdentitySql(tableName: string): string {
  return `lower(hex(${NATURAL_KEYS.get(tableName) ?? 'randomblob(16)'}))`
}

function backfillSyncUids(db: Connection, { tableName, keyWhitelistSplit }: SyncedTable) {
  db.run(`
    UPDATE ${quoteIdentifier(tableName)}
    SET sync_uid = ${newIdentitySql(tableName)}
    WHERE trim(coalesce(sync_uid, '')) = ''
      ${keyWhitelistSplit ? `AND ${syncedSettingKeyCondition()}` : ''}`)
}

function identityTrigger({ tableName, keyWhitelistSplit }: SyncedTable): Trigger {
  const name = `sync_identity_${tableName}`
  const sql = `CREATE TRIGGER ${quoteIdentifier(name)}
    AFTER INSERT ON ${quoteIdentifier(tableName)}
    WHEN trim(coalesce(NEW.sync_uid, '')) = ''
      ${keyWhitelistSplit ? `AND ${syncedSettingKeyCondition('NEW')}` : ''}
    BEGIN
      ${assignIdentitySql(tableName)}
    END`
  return { name, sql }
}
