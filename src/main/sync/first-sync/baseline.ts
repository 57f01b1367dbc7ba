/** The first full copy of the data, in chunks: an import that is cut short goes on at the next one. */

import { randomUUID } from 'node:crypto'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { utcTimestamp } from '../../../shared/dates.ts'
import {
  type BaselineChunk,
  type BaselinePayload,
  chunksOf,
} from '../../../shared/sync/packages.ts'
import { now } from '../../app/clock.ts'
import {
  type Connection,
  getDatabase,
  insertRow,
  quoteIdentifier,
  transact,
} from '../../app/database/index.ts'
import { adoptRestore, notePairing, readRestoredAt } from '../../app/restore-marker/index.ts'
import { createBackupNamed } from '../../backup/index.ts'
import { refreshPersonnelStatusesIn } from '../../worksheets/identity/index.ts'
import { readRecordRevision, upsertRecordRevision } from '../capture/journal.ts'
import { prepareChangeCapture, withoutCapture } from '../capture/triggers.ts'
import {
  type RecordTable,
  type RecordTables,
  readRecordTables,
  readSyncRecordPayload,
  upsertIncomingRecord,
} from '../exchange/records.ts'
import { adoptBaselineHistoryMonthStates, exportHistoryMonthStates } from '../history/states.ts'
import {
  ensureSelfSyncNode,
  readLocalSyncIdentity,
  readSyncLocalState,
  writeSyncLocalState,
} from '../pairing/nodes.ts'
import { syncedSettingKeyCondition } from '../tables.ts'

/**
 * Each chunk is applied in a transaction of its own, so this is also the number of rows that an
 * interruption can cost at most.
 */
const BASELINE_CHUNK_SIZE = 300

export interface Baseline {
  baselineId: string
  payload: BaselinePayload
  /** This PC's changes up to here are contained in it. */
  lastSequence: number
}

/**
 * `nextChunk` is the index of the first chunk not yet in place. `completedAt` stays null while the
 * baseline is under way, and that is what blocks another baseline from starting.
 */
interface Progress {
  baselineId: string
  nextChunk: number
  backupPath: string | null
  completedAt: string | null
}

/**
 * Call it inside one transaction, as `sealBaseline` does: the rows and `lastSequence` must
 * describe the same moment, or a change could be neither in the baseline nor sent later.
 */
export function buildBaselinePayload(db: Connection): Baseline {
  prepareChangeCapture(db)
  const tables = readRecordTables(db)
  const slices = [...tables.values()].flatMap((table) => sliceTable(db, table))
  // With no rows at all there is still one empty chunk. The receiver empties its tables at the
  // start of a baseline and completes it at the last chunk, and it refuses a payload without
  // chunks.
  const contents = slices.length ? slices : [{ rows: [] }]
  const baselineId = randomUUID()
  // The first chunk names the tables even where they have no rows, so the receiver can refuse a
  // table it does not know before it deletes anything.
  const baselineChunks = contents.map((content, chunkIndex) => ({
    baselineId,
    chunkIndex,
    chunkCount: contents.length,
    ...content,
    ...(chunkIndex === 0 ? { resetTables: [...tables.keys()] } : {}),
  }))
  const historyMonthStates = exportHistoryMonthStates(db)
  // Gives a list of one value, or an empty one if there was no restore. It has to be a list,
  // because `jsonPieces` writes nothing else besides `kind`.
  const restoredAt = [readRestoredAt() ?? []].flat()
  return {
    baselineId,
    payload: { kind: 'baseline', changes: [], baselineChunks, historyMonthStates, restoredAt },
    lastSequence: ensureSelfSyncNode(db).lastSequence,
  }
}

/**
 * The bound is inclusive. If `lastSequence` is 40, a change recorded as 41 while the package was
 * being written stays valid and goes out with a later sync.
 */
export function markBaselineExported(
  db: Connection,
  { baselineId, lastSequence }: Omit<Baseline, 'payload'>,
) {
  // Sent again, they would meet their own result on the other PC as a conflict.
  db.run('UPDATE sync_change_log SET voided = 1 WHERE sequence <= ?', [lastSequence])
  writeSyncLocalState(db, 'baseline_id', baselineId)
  writeSyncLocalState(db, 'baseline_status', 'exported')
}

/** Chunks that are in place already are passed over. `isWaiting`: an earlier one is missing. */
export async function applyBaseline(payload: BaselinePayload, tables: RecordTables) {
  const db = await getDatabase()
  if (readSyncLocalState(db, 'baseline_role') !== 'receiver')
    throw new Error('本机不是基线接收端，已拒绝导入基线包')
  let appliedChunks = 0
  for (const chunk of chunksOf(payload)) {
    // Read anew for each chunk, since the transaction of the previous one has moved `nextChunk`
    // on.
    const progress = readProgress(db)
    const isBegun = progress?.baselineId === chunk.baselineId
    // A half-applied baseline must not be mixed with another one. A completed one may be followed
    // by a new baseline, which then starts from chunk 0.
    if (progress && !isBegun && !progress.completedAt)
      throw new Error('本机已有未完成的其他基线，请先完成或恢复该基线')
    const expected = isBegun ? progress.nextChunk : 0
    // With `nextChunk` at 3, chunks 0 to 2 are passed over and chunk 3 is applied; if chunk 4 came
    // in its place, the loop would stop and report that it is waiting.
    if (chunk.chunkIndex < expected) continue
    if (chunk.chunkIndex > expected) return { appliedChunks, isWaiting: true }

    // Taken before the transaction that empties the tables. Once progress is recorded for this
    // pair, its path is carried on, so the backup still shows the data from before the import.
    const backupPath = progress ? progress.backupPath : await createPreBaselineSnapshot()
    // The emptying, the rows and the step of `nextChunk` are committed together. After a crash a
    // chunk is in place as a whole or not at all, and the count agrees with it.
    await transact((db) => {
      withoutCapture(db, () => {
        if (!isBegun) beginBaseline(db, tables, chunk, backupPath)
        applyBaselineChunk(db, tables, chunk)
      })
      if (chunk.chunkIndex + 1 >= chunk.chunkCount) completeBaseline(db, payload)
    })
    appliedChunks++
    // Lets other events of the process run between two chunks, which a long import would otherwise
    // hold up.
    await nextTurn()
  }
  return { appliedChunks, isWaiting: false }
}

function sliceTable(db: Connection, table: RecordTable) {
  const { tableName } = table
  const rows = db
    .all<{ syncUid: string }>(`
      SELECT sync_uid AS syncUid
      FROM ${quoteIdentifier(tableName)}
      WHERE TRIM(sync_uid) <> ''
      ORDER BY rowid`)
    .flatMap(({ syncUid }) => {
      const payload = readSyncRecordPayload(db, table, syncUid)
      // A record without a noted revision counts as revision 1, and the receiver stores that
      // number as its own.
      const revision = readRecordRevision(db, { tableName, syncUid }) ?? 1
      return payload ? [{ syncUid, revision, payload }] : []
    })
  // 650 rows give slices of 300, 300 and 50; a table without rows gives none.
  return Array.from({ length: Math.ceil(rows.length / BASELINE_CHUNK_SIZE) }, (_, index) => ({
    tableName,
    rows: rows.slice(index * BASELINE_CHUNK_SIZE, (index + 1) * BASELINE_CHUNK_SIZE),
  }))
}

/**
 * Looks under the current pair id, so the pairing must be saved before `applyBaseline` asks for
 * progress.
 */
function readProgress(db: Connection): Progress | undefined {
  return db.get(
    `
    SELECT baseline_id AS baselineId, next_chunk AS nextChunk, backup_path AS backupPath,
      completed_at AS completedAt
    FROM sync_baseline_progress
    WHERE sync_pair_id = ?`,
    [readLocalSyncIdentity(db).syncPairId],
  )
}

async function createPreBaselineSnapshot(): Promise<string> {
  const stamp = utcTimestamp(now())
  const name = `salary-system-before-unified-sync-${stamp}-${randomUUID().slice(0, 8)}.sqlite`
  return (await createBackupNamed(name)).filePath
}

function beginBaseline(
  db: Connection,
  tables: RecordTables,
  { baselineId, chunkCount }: BaselineChunk,
  backupPath: string | null,
) {
  resetSyncedTablesForBaseline(db, tables)
  // The other statements on this table have no condition and rely on the row inserted below being
  // the only one.
  db.run('DELETE FROM sync_baseline_progress')
  insertRow(db, 'sync_baseline_progress', {
    sync_pair_id: readLocalSyncIdentity(db).syncPairId,
    baseline_id: baselineId,
    chunk_count: chunkCount,
    backup_path: backupPath,
    started_at: now().toISOString(),
  })
}

function resetSyncedTablesForBaseline(db: Connection, tables: RecordTables) {
  // Tables are emptied in the reverse of the order in which the chunks fill them, so that
  // dependent rows such as the records of a month go before the month. In a table split by key,
  // the rows outside the synced keys belong to this PC and stay.
  for (const { tableName, keyWhitelistSplit } of [...tables.values()].reverse())
    db.run(`
      DELETE FROM ${quoteIdentifier(tableName)}
      ${keyWhitelistSplit ? `WHERE ${syncedSettingKeyCondition()}` : ''}`)
  db.run('DELETE FROM sync_record_revisions')
  // Voided, not deleted: the other PC acknowledges nothing beyond a gap in the sequences.
  db.run(`UPDATE sync_change_log SET voided = 1, payload_json = NULL, node_id = ?`, [
    ensureSelfSyncNode(db).nodeId,
  ])
}

function applyBaselineChunk(db: Connection, tables: RecordTables, chunk: BaselineChunk) {
  const { tableName, rows, chunkIndex } = chunk
  if (tableName) {
    const table = tables.get(tableName)
    if (!table) throw new Error(`基线包含未登记的数据表：${tableName}`)
    for (const { syncUid, revision, payload } of rows) {
      upsertIncomingRecord(db, table, syncUid, payload)
      upsertRecordRevision(db, { tableName, syncUid, operation: 'insert', newRevision: revision })
    }
  }
  // Part of the same transaction as the rows; moved on separately, it could skip a chunk that was
  // rolled back or repeat one already stored.
  db.run('UPDATE sync_baseline_progress SET next_chunk = ?', [chunkIndex + 1])
  writeSyncLocalState(db, 'baseline_status', 'importing')
}

/**
 * Runs in the transaction of the last chunk, after `applyBaselineChunk` has set the status to
 * `importing`, and replaces that by `complete`. If a step here fails, the last chunk is rolled
 * back too and the next import takes it again.
 */
function completeBaseline(
  db: Connection,
  { historyMonthStates = [], restoredAt }: BaselinePayload,
) {
  adoptBaselineHistoryMonthStates(db, historyMonthStates)
  db.run('UPDATE sync_baseline_progress SET completed_at = ?', [now().toISOString()])
  writeSyncLocalState(db, 'baseline_status', 'complete')
  prepareChangeCapture(db)
  refreshPersonnelStatusesIn(db)
  // Last before the commit, which opens this PC to all work. An earlier version does not tell.
  if (restoredAt) adoptRestore(restoredAt[0])
  notePairing(readLocalSyncIdentity(db).syncPairId)
}
