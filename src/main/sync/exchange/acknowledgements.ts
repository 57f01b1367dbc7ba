/** Which of the other PC's changes have arrived here, and how many of ours have arrived there. */

import { type SyncChange, syncChangeId } from '../../../shared/sync/changes.ts'
import type { SyncPackageManifest } from '../../../shared/sync/packages.ts'
import { now } from '../../app/clock.ts'
import type { Connection } from '../../app/database/index.ts'
import { IS_UNACKNOWLEDGED, PEER_CURSOR } from '../capture/journal.ts'

type ChangeNumber = Pick<SyncChange, 'nodeId' | 'sequence'>

export function isChangeReceived(db: Connection, { nodeId, sequence }: ChangeNumber): boolean {
  const id = syncChangeId(nodeId, sequence)
  return Boolean(db.get('SELECT 1 FROM sync_received_changes WHERE change_id = ?', [id]))
}

/** A change that was made at another time has come under that number. */
export function isNumberUsedAgain(db: Connection, { nodeId, sequence, changedAt }: SyncChange) {
  const sql = 'SELECT 1 FROM sync_received_changes WHERE change_id = ? AND changed_at <> ?'
  return Boolean(db.get(sql, [syncChangeId(nodeId, sequence), changedAt]))
}

/** Without the time of the change when it was voided, and so will never come. */
export function markChangeReceived(db: Connection, change: ChangeNumber, changedAt?: string) {
  const { nodeId, sequence } = change
  db.run(
    `
    INSERT INTO sync_received_changes
      (change_id, source_node_id, sequence, voided, changed_at, applied_at)
    VALUES (?, ?, ?, ?, ?, ?)
    ON CONFLICT DO NOTHING`,
    [
      syncChangeId(nodeId, sequence),
      nodeId,
      sequence,
      changedAt === undefined,
      changedAt ?? null,
      now().toISOString(),
    ],
  )
}

/** By sender: the sequence up to which none is missing. */
export function computeAckCursors(db: Connection): Record<string, number> {
  const sources = db.all<{ nodeId: string; total: number; last: number }>(`
    SELECT source_node_id AS nodeId, COUNT(*) AS total, MAX(sequence) AS last
    FROM sync_received_changes
    GROUP BY source_node_id`)
  return Object.fromEntries(
    sources.map(({ nodeId, total, last }) => [
      nodeId,
      total === last ? last : contiguousAckCursor(db, nodeId),
    ]),
  )
}

/** Up to which sequence the package's sender has all changes of that node. */
export function acknowledgedSequence({ ackCursors }: SyncPackageManifest, nodeId: string): number {
  return Math.max(Math.floor(Number(ackCursors?.[nodeId])) || 0, 0)
}

/** Nobody can have a change that has not been in any package yet. */
export function wasAllSent(db: Connection, upToSequence: number): boolean {
  const sql = `
    SELECT 1
    FROM sync_change_log
    WHERE ${IS_UNACKNOWLEDGED} AND sequence <= ? AND voided = 0 AND payload_json IS NULL`
  return !db.get(sql, [upToSequence])
}

/** A cursor only ever rises: an old package may turn up late. */
export function recordPeerAckCursors(db: Connection, manifest: SyncPackageManifest) {
  for (const sourceNodeId of Object.keys(manifest.ackCursors ?? {})) {
    const cursor = acknowledgedSequence(manifest, sourceNodeId)
    db.run(
      `
      INSERT INTO sync_peer_cursors (peer_node_id, source_node_id, cursor, updated_at)
      VALUES (?, ?, ?, ?)
      ON CONFLICT (peer_node_id, source_node_id) DO UPDATE SET
        cursor = MAX(cursor, excluded.cursor), updated_at = excluded.updated_at`,
      [manifest.fromNodeId, sourceNodeId, cursor, now().toISOString()],
    )
  }
}

/** A change is kept as it was first packed only as long as it may have to be sent again. */
export function releaseAcknowledgedSnapshots(db: Connection) {
  db.run(
    `
    UPDATE sync_change_log INDEXED BY idx_sync_change_log_packed
    SET payload_json = NULL
    WHERE payload_json IS NOT NULL AND sequence <= ?`,
    [readPeerCursor(db)],
  )
}

export function readPeerCursor(db: Connection): number {
  return Number(db.get(`SELECT (${PEER_CURSOR}) AS cursor`)?.cursor)
}

function contiguousAckCursor(db: Connection, nodeId: string): number {
  const row = db.get(
    `
    SELECT COUNT(*) AS cursor
    FROM (
      SELECT sequence, ROW_NUMBER() OVER (ORDER BY sequence) AS place
      FROM sync_received_changes
      WHERE source_node_id = ?)
    WHERE sequence = place`,
    [nodeId],
  )
  return Number(row?.cursor)
}
