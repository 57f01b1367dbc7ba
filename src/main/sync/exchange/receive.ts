/** Applies one package of the other PC: all of it or nothing, and every change at most once. */

import {
  compactChangeLog,
  type HistoryMonthChange,
  isHistoryMonthChange,
  isRevisionConflict,
  leavesRecordAsItIs,
  orderChangesForApply,
  type RecordChange,
} from '../../../shared/sync/changes.ts'
import type { IncrementalPayload, SyncPayload } from '../../../shared/sync/packages.ts'
import type { Connection } from '../../app/database/index.ts'
import { PAYMENT_TABLES, PEER_CONTESTED_RECORDS } from '../../app/rival-versions.ts'
import {
  contentHashOf,
  readRecordRevision,
  upsertRecordRevision,
  voidChangesOf,
} from '../capture/journal.ts'
import { withoutCapture } from '../capture/triggers.ts'
import { applyIncomingHistoryMonth } from '../history/incoming.ts'
import { guardHistoryRows } from '../history/row-changes.ts'
import { writeSyncLocalState } from '../pairing/nodes.ts'
import { isChangeReceived, markChangeReceived } from './acknowledgements.ts'
import { closeConflict, fileConflict, findOpenConflict } from './conflict-store.ts'
import { removeEmptiedRivalVersions } from './emptied-ledgers.ts'
import { RecordWriter } from './record-writer.ts'
import { hasRecord, type RecordTable, type RecordTables, readSyncRecordPayload } from './records.ts'
import { removeRevertedBatches } from './reverted-batches.ts'

export interface ApplyResult {
  applied: number
  skipped: number
  conflicts: number
}

export function applyIncrementalSyncPayload(
  db: Connection,
  payload: IncrementalPayload,
  tables: RecordTables,
  senderNodeId: string,
  manualRunId?: number,
): ApplyResult {
  for (const sequence of payload.voidedSequences ?? [])
    if (Number.isInteger(sequence) && sequence > 0)
      markChangeReceived(db, { nodeId: senderNodeId, sequence })
  const fresh = payload.changes.filter((change) => !isChangeReceived(db, change))
  guardHistoryRows(db, fresh.filter((it) => !isHistoryMonthChange(it)) as RecordChange[])

  // Only the net result counts: an insert that its author has taken back must not collide here.
  const months: HistoryMonthChange[] = []
  const records: RecordChange[] = []
  for (const change of compactChangeLog(fresh).changes)
    if (isHistoryMonthChange(change)) months.push(change)
    else records.push(checkedChange(change as RecordChange, tables))
  removeRevertedBatches(db, records)
  removeEmptiedRivalVersions(db, records, manualRunId)

  const writer = new RecordWriter(db, tables)
  const outcomes = withoutCapture(db, () => [
    ...months.map((change) => applyIncomingHistoryMonth(db, change)),
    ...applyRecordChanges(db, records, writer),
  ])
  writer.finish(payload.contestedRecords)
  for (const change of fresh) markChangeReceived(db, change, change.changedAt)

  const applied = outcomes.filter((outcome) => outcome === 'applied').length
  const conflicts = outcomes.filter((outcome) => outcome === 'conflict').length
  return { applied, skipped: payload.changes.length - applied - conflicts, conflicts }
}

/**
 * The payments of the newest package that are not written here: it lists them as in conflict, or it was
 * refused as a whole. They take the place of the earlier ones, which are settled.
 */
export function keepContestedRecords(db: Connection, payload: SyncPayload) {
  const { changes = [], contestedRecords = [] } = payload.kind === 'incremental' ? payload : {}
  const refused = (changes as RecordChange[]).flatMap((change) => {
    const { tableName, syncUid, payload } = change
    const isPayment = PAYMENT_TABLES.some((table) => table === tableName)
    if (!payload || !isPayment || isChangeReceived(db, change)) return []
    return { tableName, syncUid, values: payload.values }
  })
  const records = JSON.stringify([...contestedRecords, ...refused])
  writeSyncLocalState(db, PEER_CONTESTED_RECORDS, records)
}

function checkedChange(change: RecordChange, tables: RecordTables): RecordChange {
  const { tableName, syncUid, operation, payload, contentHash } = change
  if (!tables.has(tableName)) throw new Error(`同步包包含未登记或不可同步的数据表：${tableName}`)
  if (payload && contentHash && contentHashOf(payload) !== contentHash)
    throw new Error(`${tableName}/${syncUid} 的变更内容校验失败`)
  if (operation !== 'delete' && !payload?.values)
    throw new Error(`${tableName}/${syncUid} 缺少可应用的变更内容`)
  return change
}

function applyRecordChanges(db: Connection, changes: RecordChange[], writer: RecordWriter) {
  const { tables } = writer
  const { clear = [], contested = [] } = Object.groupBy(changes, (change) =>
    // Revisions are mere counters: once a record is in conflict, equal numbers prove nothing.
    findOpenConflict(db, change) || isRevisionConflict(change, readRecordRevision(db, change))
      ? 'contested'
      : 'clear',
  )
  const unwritten = writer.writeAll(orderChangesForApply(clear, (it) => hasRecord(db, it)))
  const written = clear.filter((change) => !unwritten.has(change))
  for (const change of written) adoptRevision(db, change)
  return [
    ...written.map(() => 'applied'),
    ...[...contested, ...unwritten].map((change) =>
      holdContestedChange(db, tables.get(change.tableName) as RecordTable, change),
    ),
  ]
}

/** Writes nothing of the record. */
function holdContestedChange(db: Connection, table: RecordTable, change: RecordChange) {
  const revision = readRecordRevision(db, change) ?? 0
  const content = readSyncRecordPayload(db, table, change.syncUid)
  if (leavesRecordAsItIs(change, content)) {
    if (change.newRevision >= revision) adoptRevision(db, change)
    const open = findOpenConflict(db, change)
    if (open) closeConflict(db, open.id, 'converged')
    return 'skipped'
  }
  // Only the outdating of a run, which is worked out again there when this PC's version arrives.
  if (change.newRevision === change.baseRevision) return 'skipped'
  fileConflict(db, change, { revision, content })
  return 'conflict'
}

/** Both PCs now hold the same version, so there is nothing left to tell the other one of it. */
function adoptRevision(db: Connection, change: RecordChange) {
  upsertRecordRevision(db, change)
  voidChangesOf(db, change, 'unpacked')
}
