import { parseJsonList, parseJsonRecord } from '../../shared/json.ts'
import type { StoredValues } from '../../shared/sync/changes.ts'
import type { ContestedRecord } from '../../shared/sync/packages.ts'
import type { Connection } from './database/index.ts'

/** Their records tell what has been paid, or may have been. */
export const PAYMENT_TABLES = [
  'monthly_payroll_runs',
  'monthly_payroll_backpay_push_ledger',
  'reimbursement_batch',
  'invoice',
  'reimbursement_source_item',
  'temporary_payroll_outputs',
] as const

/**
 * In the local state of the pairing, as the other PC has them: those that it lists as in conflict, and
 * those of a package that was refused here.
 */
export const PEER_CONTESTED_RECORDS = 'peer_contested_records'

/**
 * By identity, the other PC's versions of a table's records between which a user has yet to choose,
 * whichever of the two PCs lists the conflict; and all that it tells while its package collides here.
 */
export function readRivalVersions(
  db: Connection,
  tableName: (typeof PAYMENT_TABLES)[number],
): Map<string, StoredValues> {
  const sql = `
    SELECT sync_uid AS syncUid, incoming_payload_json -> '$.payload.values' AS json
    FROM sync_conflicts
    WHERE status = 'open' AND table_name = ?`
  const rows = db.all<{ syncUid: string; json: string | null }>(sql, [tableName])
  const rivals = new Map<string, StoredValues>()
  for (const { syncUid, json } of rows) {
    const values = parseJsonRecord(json)
    // Where the other PC has deleted the record, there is none.
    if (values) rivals.set(syncUid, values as StoredValues)
  }
  // Of a record that both PCs list, this is the later version.
  for (const record of readPeerContestedRecords(db))
    if (record.tableName === tableName) rivals.set(record.syncUid, record.values)
  return rivals
}

function readPeerContestedRecords(db: Connection): ContestedRecord[] {
  const sql = 'SELECT value FROM sync_local_state WHERE key = ?'
  const row = db.get<{ value: string }>(sql, [PEER_CONTESTED_RECORDS])
  return parseJsonList(row?.value) as ContestedRecord[]
}
