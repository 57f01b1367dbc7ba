/** Every package carries all that the other PC has not acknowledged, so a lost one does no harm. */

import { readdir, readFile, unlink } from 'node:fs/promises'
import path from 'node:path'
import { parseJsonRecord } from '../../../shared/json.ts'
import { bySequence, compactChangeLog, type SyncChange } from '../../../shared/sync/changes.ts'
import {
  type ContestedRecord,
  type IncrementalPayload,
  legacyPackageLastSequence,
  type SyncPayload,
} from '../../../shared/sync/packages.ts'
import { type Connection, transact } from '../../app/database/index.ts'
import { readLastPush, readRestoreToTell } from '../../app/restore-marker/index.ts'
import { PAYMENT_TABLES } from '../../app/rival-versions.ts'
import { contentHashOf, IS_UNACKNOWLEDGED } from '../capture/journal.ts'
import { listPackageFiles, writeSyncPackageFile } from '../ferry/folder.ts'
import { isInitialSyncPackage } from '../ferry/initial-package.ts'
import { newManifest, readSyncPackage, writeSyncPackage } from '../ferry/sync-package.ts'
import { queueHistoryMonthChanges } from '../history/states.ts'
import { findPeerSyncNode, readLocalSyncIdentity, requirePeerSyncNode } from '../pairing/nodes.ts'
import { computeAckCursors, readPeerCursor } from './acknowledgements.ts'
import { listOpenConflicts } from './conflict-store.ts'
import { hasHeardFromPeer, nextPackageTime } from './parting.ts'
import { type RecordTable, type RecordTables, readSyncRecordPayload } from './records.ts'

/** What a run works with. */
export interface Ferry {
  db: Connection
  /** The pairing's folder on the ferry disk. */
  folder: string
  key: Buffer
  tables: RecordTables
  /** Absent in an automatic run, whose warnings nobody may read. */
  manualRunId?: number
}

interface JournalRow extends Omit<SyncChange, 'contentHash' | 'payload'> {
  voided: number
  /** The change as it was first packed; it is sent again exactly so. */
  snapshot: string | null
}

/**
 * Without changes to tell, a package only answers: the other PC learns from it how far this one is.
 * Contested payments are never acknowledged, so they go into every package until the decision. A restore
 * is told at once: the other PC may push before there is any change.
 */
export async function exportIncrementalPackage(ferry: Ferry, answers: boolean) {
  const payload = await transact((db) => buildIncrementalPayload(db, ferry.tables))
  const { changes, voidedSequences, contestedRecords, restoredAt } = payload
  const tellsRestore = restoredAt && !(await transact(hasHeardFromPeer))
  if (!changes.length && !voidedSequences && !contestedRecords && !tellsRestore && !answers)
    return { packages: 0, changes: 0 }
  const written = await sendPackage(ferry, payload)
  await removeSupersededOwnPackages(ferry, written)
  return { packages: 1, changes: changes.length }
}

/** Answers the path of the file. */
export async function sendPackage({ db, folder, key }: Ferry, payload: SyncPayload) {
  const createdAt = await transact(nextPackageTime)
  // A power cut must not take back what the package says: its sequences would be used twice.
  db.get('PRAGMA wal_checkpoint(PASSIVE)')
  const peer = requirePeerSyncNode(db)
  const manifest = {
    ...newManifest(readLocalSyncIdentity(db), peer.nodeId, computeAckCursors(db)),
    createdAt,
  }
  return writeSyncPackageFile(folder, await writeSyncPackage({ manifest, payload }, key))
}

/** Answers how many it deleted. */
export async function removeAcknowledgedLegacyPackages({ db, folder }: Ferry): Promise<number> {
  const { nodeId } = readLocalSyncIdentity(db)
  const cursor = readPeerCursor(db)
  const acknowledged = (await readdir(folder)).filter((name) => {
    const last = legacyPackageLastSequence(name, nodeId)
    return last && last <= cursor
  })
  const tries = await Promise.allSettled(acknowledged.map((it) => unlink(path.join(folder, it))))
  return tries.filter(({ status }) => status === 'fulfilled').length
}

function buildIncrementalPayload(db: Connection, tables: RecordTables): IncrementalPayload {
  if (!findPeerSyncNode(db)) throw new Error('尚未完成对端配对')
  queueHistoryMonthChanges(db)
  const rows = readSendableRows(db)
  const live = rows.filter(({ voided }) => !voided)
  const changes = live.filter(({ snapshot }) => snapshot).map(readSnapshot)
  const { changes: unpacked, voidedSequences: dropped } = compactChangeLog(
    live.filter(({ snapshot }) => !snapshot),
  )
  for (const row of unpacked) {
    const change = packChange(db, tables, row)
    if (change) changes.push(change)
    else dropped.push(row.sequence)
  }
  db.run(
    `
    UPDATE sync_change_log
    SET voided = 1
    WHERE node_id = ? AND sequence IN (SELECT value FROM json_each(?))`,
    [rows[0]?.nodeId, JSON.stringify(dropped)],
  )
  const voidedSequences = rows.flatMap((row) => (row.voided ? row.sequence : [])).concat(dropped)
  const contestedRecords = readContestedPayments(db, tables)
  const { restoredAt, lastPush } = readRestoreToTell()
  return {
    kind: 'incremental',
    changes: changes.sort(bySequence),
    ...(voidedSequences.length ? { voidedSequences } : {}),
    ...(contestedRecords.length ? { contestedRecords } : {}),
    ...(restoredAt && { restoredAt: [restoredAt] }),
    ...(lastPush && { pushBeforeRestore: [lastPush] }),
    lastPush: [readLastPush()],
  }
}

function readContestedPayments(db: Connection, tables: RecordTables): ContestedRecord[] {
  const conflicts = listOpenConflicts(db, 'table_name IN (SELECT value FROM json_each(?))', [
    JSON.stringify(PAYMENT_TABLES),
  ])
  return conflicts.flatMap(({ tableName, syncUid }) => {
    const payload = readSyncRecordPayload(db, tables.get(tableName) as RecordTable, syncUid)
    // What was paid by a record that is deleted here is told by the trace of its deletion.
    return payload ? { tableName, syncUid, values: payload.values } : []
  })
}

/** The changes of a record in conflict are held back until the user has decided. */
function readSendableRows(db: Connection): JournalRow[] {
  return db.all(`
    SELECT node_id AS nodeId, sequence, table_name AS tableName, sync_uid AS syncUid, operation,
      base_revision AS baseRevision, new_revision AS newRevision, changed_at AS changedAt,
      voided, payload_json AS snapshot
    FROM sync_change_log
    WHERE ${IS_UNACKNOWLEDGED}
      AND (voided OR (table_name, sync_uid) NOT IN (
        SELECT table_name, sync_uid FROM sync_conflicts WHERE status = 'open'))
    ORDER BY sequence`)
}

function readSnapshot(row: JournalRow): SyncChange {
  const change = parseJsonRecord(row.snapshot) as SyncChange | undefined
  const members = ['nodeId', 'sequence', 'tableName', 'syncUid'] as const
  if (!change || members.some((member) => change[member] !== row[member]))
    throw new Error('已导出的同步快照损坏，不能重新组包')
  return change
}

/** Nothing when there is no longer anything to tell of the record. */
function packChange(db: Connection, tables: RecordTables, row: JournalRow): SyncChange | undefined {
  const { voided, snapshot, changedAt, ...head } = row
  const table = tables.get(row.tableName)
  if (!table) return undefined
  const payload = row.operation === 'delete' ? null : readSyncRecordPayload(db, table, row.syncUid)
  if (payload === undefined) return undefined
  const change = { ...head, contentHash: contentHashOf(payload), changedAt, payload }
  db.run('UPDATE sync_change_log SET payload_json = ? WHERE node_id = ? AND sequence = ?', [
    JSON.stringify(change),
    row.nodeId,
    row.sequence,
  ])
  return change
}

async function removeSupersededOwnPackages({ db, folder, key }: Ferry, kept: string) {
  const self = readLocalSyncIdentity(db)
  const asPeer = { ...self, nodeId: requirePeerSyncNode(db).nodeId }
  const removeIfOwn = async (file: string) => {
    if (file === kept || (await isInitialSyncPackage(file))) return
    const read = await readSyncPackage(await readFile(file), key, asPeer)
    if (read.ok && read.manifest.fromNodeId === self.nodeId && read.payload.kind === 'incremental')
      await unlink(file)
  }
  // One that stays only tells the other PC again what it knows.
  for (const file of await listPackageFiles(folder)) await removeIfOwn(file).catch(() => {})
}
