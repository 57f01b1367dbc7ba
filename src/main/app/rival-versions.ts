import { parseJsonRecord } from '../../shared/json.ts'
import type { StoredValues } from '../../shared/sync/changes.ts'
import type { Connection } from './database/index.ts'

/** By identity, the other PC's versions of a table's records between which the user has yet to choose. */
export function readRivalVersions(db: Connection, tableName: string): Map<string, StoredValues> {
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
  return rivals
}
