/*
 * Keeps both versions of a contested record in one row of `sync_conflicts`, as JSON. While that
 * row is open, a later contested change overwrites its two sides in place, so its id and creation
 * time stay. Closing a row changes its status and leaves both versions in it; the lookups here
 * read open rows only.
 */
import type { RecordIdentity, SyncChange } from '../../../shared/sync/changes.ts'
import type { SyncConflictStatus } from '../../../shared/sync/conflicts.ts'
import { now } from '../../app/clock.ts'
import { type Connection, insertRow, type SqlValue, updateRow } from '../../app/database/index.ts'

export interface OpenConflict extends RecordIdentity {
  id: number
  sourceNodeId: string
  sequence: number
  baseRevision: number
  localRevision: number
  /** The other PC's whole change. */
  incomingJson: string | null
  /**
   * The text `null`, not an SQL NULL, when `sidesOf` stored a record that is deleted here.
   */
  localJson: string | null
  createdAt: string
}

/** This PC's side of a conflict; `content` is absent when the record is deleted here. */
interface LocalSide {
  revision: number
  content: object | undefined
}

/** The newest first. */
export function listOpenConflicts(
  db: Connection,
  whereSql = '1',
  parameters: readonly SqlValue[] = [],
): OpenConflict[] {
  // `whereSql` is spliced in after an AND, so a condition with OR needs its own parentheses, and
  // values belong in `parameters`.
  return db.all(
    `
    SELECT id, table_name AS tableName, sync_uid AS syncUid, source_node_id AS sourceNodeId,
      sequence, COALESCE(base_revision, 0) AS baseRevision,
      COALESCE(local_revision, 0) AS localRevision, incoming_payload_json AS incomingJson,
      local_payload_json AS localJson, created_at AS createdAt
    FROM sync_conflicts
    WHERE status = 'open' AND ${whereSql}
    ORDER BY created_at DESC, id DESC`,
    parameters,
  )
}

/** A record has one at most. */
export function findOpenConflict(db: Connection, record: RecordIdentity): OpenConflict | undefined {
  const { tableName, syncUid } = record
  return listOpenConflicts(db, 'table_name = ? AND sync_uid = ?', [tableName, syncUid])[0]
}

/** Where the record is in conflict already, the change becomes the other PC's side of that one. */
export function fileConflict(db: Connection, change: SyncChange, local: LocalSide) {
  const open = findOpenConflict(db, change)
  if (open) updateRow(db, 'sync_conflicts', open.id, sidesOf(change, local))
  else insertConflict(db, change, local, 'open')
}

/**
 * Doesn't look for an open row first; `fileConflict` does, which keeps a record from getting a
 * second one.
 */
export function insertConflict(
  db: Connection,
  change: SyncChange,
  local: LocalSide,
  status: SyncConflictStatus,
) {
  insertRow(db, 'sync_conflicts', {
    table_name: change.tableName,
    sync_uid: change.syncUid,
    ...sidesOf(change, local),
    status,
    created_at: now().toISOString(),
  })
}

/**
 * Touches the conflict row alone: the caller writes the record or adopts its revision.
 */
export function closeConflict(db: Connection, id: number, status: SyncConflictStatus) {
  updateRow(db, 'sync_conflicts', id, { status, resolved_at: now().toISOString() })
}

function sidesOf(change: SyncChange, local: LocalSide) {
  // `JSON.stringify(undefined)` gives no string, hence the fallback to null for absent content.
  return {
    source_node_id: change.nodeId,
    sequence: change.sequence,
    base_revision: change.baseRevision,
    local_revision: local.revision,
    incoming_payload_json: JSON.stringify(change),
    local_payload_json: JSON.stringify(local.content ?? null),
  }
}
