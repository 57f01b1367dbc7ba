/*
 * Keeps the two sides of a pairing in sync_nodes, one row for this PC and one for its peer, and
 * small named values in sync_local_state. This PC's row is created when it is first asked for and
 * has no pair until savePairing fills it in. Only then do the functions that need a pair or a peer
 * stop throwing. Other sync code stores its own states through the same reader and writer, so
 * their keys must not overlap.
 */
import { randomUUID } from 'node:crypto'
import {
  type LocalSyncIdentity,
  SYNC_PROTOCOL_VERSION,
  SYNC_SCHEMA_VERSION,
  type SyncVersions,
} from '../../../shared/sync/packages.ts'
import { now } from '../../app/clock.ts'
import { type Connection, insertRow } from '../../app/database/index.ts'
import { refuseInDevIsolation } from '../../app/development/index.ts'
import { shell } from '../../app/environment.ts'
import { appInstance } from '../../app/instance/index.ts'

/** One of the two installations. */
export interface SyncNode {
  nodeId: string
  /**
   * Null until a pairing is saved; readLocalSyncIdentity refuses to answer before that.
   */
  syncPairId: string | null
  displayName: string | null
  /** Names the file of the pairing key. */
  keyRef: string | null
  lastSequence: number
}

interface Pairing {
  syncPairId: string
  keyRef: string
  /** This PC's node id from now on. */
  nodeId: string
  peerNodeId: string
  peerName: string
}

/**
 * The refusal comes first, so an isolated development copy gets no row here. The triggers that
 * mark history months depend on this, as they fire only where sync_nodes has one.
 */
export function ensureSelfSyncNode(db: Connection): SyncNode {
  refuseInDevIsolation('同步身份')
  const self = findNode(db, 'self')
  if (self) return self
  const time = now().toISOString()
  insertRow(db, 'sync_nodes', {
    node_id: randomUUID(),
    role: 'self',
    display_name: appInstance().displayName,
    created_at: time,
    updated_at: time,
  })
  // Reads the new row back, so that columns filled by the table itself are in the answer too. The
  // second call finds the row and ends there.
  return ensureSelfSyncNode(db)
}

export function findPeerSyncNode(db: Connection): SyncNode | undefined {
  return findNode(db, 'peer')
}

export function requirePeerSyncNode(db: Connection): SyncNode {
  const peer = findPeerSyncNode(db)
  if (!peer) throw new Error('未找到已配对的对端节点')
  return peer
}

/** True on one PC of the pair: of a record that both have entered, its version is the one to keep. */
export function keepsItsTwins(db: Connection): boolean {
  // Both PCs compare the same two ids from opposite sides. With ids a1 and b2, a1 < b2 holds on
  // the first PC and b2 < a1 fails on the second, so they agree without asking each other.
  return ensureSelfSyncNode(db).nodeId < requirePeerSyncNode(db).nodeId
}

export function localSyncVersions(): SyncVersions {
  return {
    protocolVersion: SYNC_PROTOCOL_VERSION,
    schemaVersion: SYNC_SCHEMA_VERSION,
    appVersion: shell().programVersion,
  }
}

export function readLocalSyncIdentity(db: Connection): LocalSyncIdentity {
  const { nodeId, syncPairId } = ensureSelfSyncNode(db)
  if (!syncPairId) throw new Error('尚未完成同步配对')
  return { ...localSyncVersions(), syncPairId, nodeId }
}

/**
 * This PC's row must exist already: the first statement only updates, and would change nothing
 * without it. The node id may change here, so one read earlier is no longer valid.
 */
export function savePairing(db: Connection, pairing: Pairing) {
  const { syncPairId, keyRef, nodeId, peerNodeId, peerName } = pairing
  const time = now().toISOString()
  db.run(
    `
    UPDATE sync_nodes
    SET node_id = ?, sync_pair_id = ?, key_ref = ?, updated_at = ?
    WHERE role = 'self'`,
    [nodeId, syncPairId, keyRef, time],
  )
  // Pairing again with a known peer updates its row and keeps the time at which it was created.
  db.run(
    `
    INSERT INTO sync_nodes
      (node_id, role, sync_pair_id, display_name, paired_at, created_at, updated_at)
    VALUES (?, 'peer', ?, ?, ?, ?, ?)
    ON CONFLICT (node_id) DO UPDATE SET
      sync_pair_id = excluded.sync_pair_id,
      display_name = excluded.display_name,
      paired_at = excluded.paired_at,
      updated_at = excluded.updated_at`,
    [peerNodeId, syncPairId, peerName, time, time, time],
  )
  writeSyncLocalState(db, 'pairing_status', 'paired')
}

export const LEFT_PAIRINGS = 'left_pairings'

/** The pairings that this PC has completed and then rebuilt: their first-sync files would split it off. */
export function readLeftPairings(db: Connection): string[] {
  // With nothing stored this gives a list of one empty text, not an empty list, so look for an id
  // in it and do not go by its length.
  return readSyncLocalState(db, LEFT_PAIRINGS).split(',')
}

/** An absent key reads as an empty text. */
export function readSyncLocalState(db: Connection, key: string): string {
  // A key stored without a value, like the marks of touched months, also reads as an empty text
  // and cannot be told from an absent one here.
  return String(db.get('SELECT value FROM sync_local_state WHERE key = ?', [key])?.value ?? '')
}

export function writeSyncLocalState(db: Connection, key: string, value: string) {
  db.run(
    `
    INSERT INTO sync_local_state (key, value, updated_at)
    VALUES (?, ?, ?)
    ON CONFLICT (key) DO UPDATE SET value = excluded.value, updated_at = excluded.updated_at`,
    [key, value, now().toISOString()],
  )
}

export function markBaselineFailed(db: Connection, reason: string) {
  // Status and reason are two separate keys, so they should be written in one transaction to stay
  // together.
  writeSyncLocalState(db, 'baseline_status', 'failed')
  writeSyncLocalState(db, 'baseline_error', reason)
}

function findNode(db: Connection, role: 'self' | 'peer'): SyncNode | undefined {
  return db.get(
    `
    SELECT node_id AS nodeId, sync_pair_id AS syncPairId, display_name AS displayName,
      key_ref AS keyRef, last_sequence AS lastSequence
    FROM sync_nodes
    WHERE role = ?`,
    [role],
  )
}
