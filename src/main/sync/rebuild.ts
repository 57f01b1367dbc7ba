/*
 * Ends a pairing: a backup comes first, then one transaction wipes the sync bookkeeping. What has
 * to outlive the wipe is read or folded into the records before the deletes, and written back
 * after them where the deletes would have taken it along. A PC whose first sync was complete ends
 * up unpaired, while one that was cut short halfway is put back as a receiver with a failed
 * baseline.
 */
import { joinPushes } from '../../shared/sync/pushes.ts'
import type { UnifiedSyncStatus } from '../../shared/sync/status.ts'
import { messageOf } from '../../shared/text.ts'
import { now } from '../app/clock.ts'
import { type Connection, transact } from '../app/database/index.ts'
import { isFirstSyncBaselineIncomplete } from '../app/requests/index.ts'
import { clearSyncRebuildRequired } from '../app/restore-marker/index.ts'
import { PAYMENT_TABLES, readRivalVersions } from '../app/rival-versions.ts'
import { createBackup } from '../backup/index.ts'
import { setCaptureSuppressed } from './capture/triggers.ts'
import { readRecordTables, readSyncRecordPayload, updateRecord } from './exchange/records.ts'
import { HEARD_PUSH } from './exchange/restores.ts'
import { runSyncOperation } from './operation.ts'
import {
  ensureSelfSyncNode,
  LEFT_PAIRINGS,
  markBaselineFailed,
  readLeftPairings,
  writeSyncLocalState,
} from './pairing/nodes.ts'
import { readUnifiedSyncStatus } from './status.ts'

/** Ends the pairing of this PC. Its business data stays as it is, identities included. */
export function rebuildFirstSync(): Promise<UnifiedSyncStatus> {
  return runSyncOperation('备份并重建同步', async () => {
    // When the backup fails, the error ends the run here, with the sync tables still untouched.
    const { filePath } = await createBackup().catch((cause) => {
      throw new Error(`未取得重建前备份，已停止重建：${messageOf(cause)}`, { cause })
    })
    // The required rebuild is cleared only after this has gone through. Had it thrown,
    // startSyncRun would go on refusing to run.
    await transact((db) => clearSyncRelationship(db, filePath))
    clearSyncRebuildRequired()
    return transact(readUnifiedSyncStatus)
  })
}

function clearSyncRelationship(db: Connection, backupPath: string) {
  // These reads must come before the deletes, which empty the local state with its list of left
  // pairings and the conflicts with their rival versions.
  const wasIncomplete = isFirstSyncBaselineIncomplete(db)
  const leftPairings = readLeftPairings(db)
  keepRivalPushes(db)
  // An import that was cut short may still be continued with its file.
  if (!wasIncomplete) leftPairings.push(ensureSelfSyncNode(db).syncPairId ?? '')
  db.exec(`
    DELETE FROM sync_change_log;
    DELETE FROM sync_peer_cursors;
    DELETE FROM sync_received_changes;
    DELETE FROM sync_conflicts;
    DELETE FROM sync_record_revisions;
    DELETE FROM sync_baseline_progress;
    DELETE FROM sync_runs;
    DELETE FROM sync_local_state WHERE key <> '${HEARD_PUSH}';
    DELETE FROM sync_nodes WHERE role = 'peer'`)
  // Numbering may start from 0 again because the change log is empty by now; its UNIQUE (node_id,
  // sequence) would refuse a number used twice. No WHERE is needed, as the peers are gone.
  db.run(
    `
    UPDATE sync_nodes
    SET sync_pair_id = NULL, key_ref = NULL, last_sequence = 0, paired_at = NULL, updated_at = ?`,
    [now().toISOString()],
  )
  setCaptureSuppressed(db, true)
  writeSyncLocalState(db, 'last_reset_backup', backupPath)
  // A PC that had no pair id adds '', which the filter drops: ['A', ''] is stored as "A", ['A',
  // 'B'] as "A,B".
  writeSyncLocalState(db, LEFT_PAIRINGS, leftPairings.filter(Boolean).join())
  if (!wasIncomplete) return
  // Half of a baseline is still no data to work with.
  writeSyncLocalState(db, 'baseline_role', 'receiver')
  markBaselineFailed(db, '首次同步尚未完成，重建后仍须导入完整同步包或恢复备份')
}

/** The conflicts end undecided, and nobody will tell again what the other PC has pushed in them. */
function keepRivalPushes(db: Connection) {
  const tables = readRecordTables(db)
  for (const tableName of PAYMENT_TABLES)
    for (const [syncUid, rival] of readRivalVersions(db, tableName)) {
      const table = tables.get(tableName)
      // A record that is not here gives nothing to join into, so no row is made up for it.
      const own = table && readSyncRecordPayload(db, table, syncUid)
      if (own) updateRecord(db, { tableName, syncUid }, joinPushes(tableName, own.values, rival))
    }
}
