/** This PC's own changes, and the revision that each record has here. */

import { syncCanonicalJson } from '../../../shared/sync/canonical-json.ts'
import type { RecordIdentity, SyncChange } from '../../../shared/sync/changes.ts'
import { now } from '../../app/clock.ts'
import { type Connection, insertRow } from '../../app/database/index.ts'
import { sha256Hex } from '../../app/digests.ts'

type NewChange = Omit<SyncChange, 'nodeId' | 'sequence' | 'changedAt' | 'contentHash' | 'payload'>

const SELF = `SELECT node_id FROM sync_nodes WHERE role = 'self'`

/** The sequence up to which the other PC has all changes of this one. */
export const PEER_CURSOR = `
  SELECT COALESCE(MAX(cursor), 0)
  FROM sync_peer_cursors
  WHERE peer_node_id = (SELECT node_id FROM sync_nodes WHERE role = 'peer')
    AND source_node_id = (${SELF})`

export const IS_UNACKNOWLEDGED = `node_id = (${SELF}) AND sequence > (${PEER_CURSOR})`

export function contentHashOf(payload: object | null | undefined): string {
  return payload ? sha256Hex(syncCanonicalJson(payload)) : ''
}

/** For a change that no trigger records. Without a payload the record is read when it is packed. */
export function appendChange(db: Connection, change: NewChange, payload?: SyncChange['payload']) {
  const next = db.get<{ nodeId: string; sequence: number }>(`
    UPDATE sync_nodes
    SET last_sequence = last_sequence + 1
    WHERE role = 'self'
    RETURNING node_id AS nodeId, last_sequence AS sequence`)
  if (!next) throw new Error(payload ? '无法分配整月同步序号' : '无法分配冲突处理变更序号')
  const contentHash = contentHashOf(payload)
  const changedAt = now().toISOString()
  insertRow(db, 'sync_change_log', {
    node_id: next.nodeId,
    sequence: next.sequence,
    table_name: change.tableName,
    sync_uid: change.syncUid,
    operation: change.operation,
    base_revision: change.baseRevision,
    new_revision: change.newRevision,
    content_hash: contentHash,
    changed_at: changedAt,
    payload_json:
      payload && JSON.stringify({ ...next, ...change, contentHash, changedAt, payload }),
  })
}

/**
 * These changes of the record will never be sent: all of them, or those in no package yet. Where an
 * earlier one is in a package, that would be told again as the last word, so then they all stay.
 */
export function voidChangesOf(db: Connection, record: RecordIdentity, which: 'all' | 'unpacked') {
  const changes = `sync_change_log INDEXED BY idx_sync_change_log_uid`
  const isOpen = `table_name = ?1 AND sync_uid = ?2 AND ${IS_UNACKNOWLEDGED} AND NOT voided`
  db.run(
    `
    UPDATE ${changes}
    SET voided = 1
    WHERE ${isOpen}
      AND (?3 OR NOT EXISTS (SELECT 1 FROM ${changes} WHERE ${isOpen} AND payload_json IS NOT NULL))`,
    [record.tableName, record.syncUid, which === 'all'],
  )
}

export function countPendingChanges(db: Connection): number {
  const sql = `SELECT COUNT(*) AS total FROM sync_change_log WHERE voided = 0 AND ${IS_UNACKNOWLEDGED}`
  return Number(db.get(sql)?.total)
}

/** Nothing for a record that this PC has never seen. A revision never falls. */
export function readRecordRevision(db: Connection, record: RecordIdentity): number | undefined {
  return db.get<{ revision: number }>(
    'SELECT revision FROM sync_record_revisions WHERE table_name = ? AND sync_uid = ?',
    [record.tableName, record.syncUid],
  )?.revision
}

export function upsertRecordRevision(
  db: Connection,
  change: Omit<NewChange, 'baseRevision'> & { contentHash?: string },
) {
  const { tableName, syncUid, newRevision, contentHash = '', operation } = change
  db.run(
    `
    INSERT INTO sync_record_revisions
      (table_name, sync_uid, revision, content_hash, deleted, updated_at)
    VALUES (?, ?, ?, ?, ?, ?)
    ON CONFLICT (table_name, sync_uid) DO UPDATE SET
      revision = excluded.revision, content_hash = excluded.content_hash,
      deleted = excluded.deleted, updated_at = excluded.updated_at`,
    [tableName, syncUid, newRevision, contentHash, operation === 'delete', now().toISOString()],
  )
}
