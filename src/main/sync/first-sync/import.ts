/*
 * Imports the package of a first sync and turns this PC into the receiver of the other one's data.
 * The file is opened and checked in full, then the key is stored and the pairing saved, and after
 * that `applyBaseline` replaces the data chunk by chunk. Errors before the pairing leave the data
 * and the pairing status alone. An error after it is noted as a failed baseline, and choosing the
 * same file again goes on at the first chunk that is not yet in place.
 */
import { readFile } from 'node:fs/promises'
import {
  type BaselineChunk,
  chunksOf,
  type InitialSyncOffer,
} from '../../../shared/sync/packages.ts'
import type { InitialSyncResult } from '../../../shared/sync/status.ts'
import { messageOf } from '../../../shared/text.ts'
import { type Connection, transact } from '../../app/database/index.ts'
import { shell } from '../../app/environment.ts'
import { isFirstSyncBaselineIncomplete } from '../../app/requests/index.ts'
import { noteUnknownPushes } from '../../app/restore-marker/index.ts'
import { assertFileWithinImportLimit } from '../../workbooks/index.ts'
import { findUnknownColumn, type RecordTables, readRecordTables } from '../exchange/records.ts'
import {
  INITIAL_PACKAGE_LABEL,
  INITIAL_PACKAGE_MAX_BYTES,
  PACKAGE_FILE_FILTERS,
  readInitialSyncPackage,
} from '../ferry/initial-package.ts'
import { readSyncPackage } from '../ferry/sync-package.ts'
import { runSyncOperation } from '../operation.ts'
import { storePairingKey } from '../pairing/key.ts'
import {
  ensureSelfSyncNode,
  findPeerSyncNode,
  localSyncVersions,
  markBaselineFailed,
  readLeftPairings,
  readSyncLocalState,
  savePairing,
  writeSyncLocalState,
} from '../pairing/nodes.ts'
import { isOwnOffer } from '../pairing/own-offers.ts'
import { addSyncUidColumns } from '../schema.ts'
import { readUnifiedSyncStatus } from '../status.ts'
import { assertRebuiltAfterRestore } from './after-restore.ts'
import { applyBaseline } from './baseline.ts'

/** Replaces this PC's synced data by the other one's. The same file again goes on where it ended. */
export function importInitialSyncPackage(): Promise<InitialSyncResult> {
  return runSyncOperation('导入首次同步', async () => {
    assertRebuiltAfterRestore()
    const [filePath] = await shell().showOpenDialog({
      title: '选择基准端生成的首次同步数据包',
      filters: PACKAGE_FILE_FILTERS,
    })
    if (!filePath) {
      const status = await transact(readUnifiedSyncStatus)
      return { ok: false, canceled: true, message: '已取消导入首次同步包', status }
    }
    // `noteFailure` throws the error again, so the lines below run after a success only. The count
    // covers this run: 0 for a file that had been imported completely before.
    const count = await importFile(filePath).catch(noteFailure)
    const message = `首次同步完成，已恢复 ${count} 个数据分块；以后使用“同步数据”进行增量同步。`
    return { ok: true, message, filePath, status: await transact(readUnifiedSyncStatus) }
  })
}

/** Everything is checked before the pairing, which closes this PC to all work until the last chunk. */
async function importFile(filePath: string): Promise<number> {
  const { offer, key, payload } = await openFile(filePath)
  // The columns are added first because the tables are read with their columns, and the chunks are
  // checked against that reading.
  const tables = await transact((db) => {
    addSyncUidColumns(db)
    return readRecordTables(db)
  })
  assertChunksFit(chunksOf(payload), tables)

  // The key is stored before the pairing refers to it. If storing fails, no pair is left that
  // could not open its packages.
  const keyRef = await storePairingKey(key, await transact(ensureSelfSyncNode))
  await transact((db) => pairAsReceiver(db, offer, keyRef))
  const { appliedChunks, isWaiting } = await applyBaseline(payload, tables)
  if (isWaiting) throw new Error('首次同步包内的基线分块顺序异常')
  return appliedChunks
}

async function openFile(filePath: string) {
  const limits = { maxFileBytes: INITIAL_PACKAGE_MAX_BYTES }
  // The size is checked on disk, before `readFile` takes the whole file into memory.
  await assertFileWithinImportLimit(filePath, INITIAL_PACKAGE_LABEL, limits)
  const { offer, key, baselinePackage } = await readInitialSyncPackage(await readFile(filePath))
  // Asked before the baseline is decrypted, so a file meant for another pair is refused with its
  // proper reason and without that work.
  await transact((db) => assertOfferIsForThisPc(db, offer))
  // The package is addressed to the id that the offer assigns, which this PC takes on in
  // `pairAsReceiver`. Its present id would not match on a first import.
  const { syncPairId, receiverNodeId: nodeId } = offer
  const receiver = { ...localSyncVersions(), syncPairId, nodeId }
  const read = await readSyncPackage(baselinePackage, key, receiver)
  if (!read.ok) throw new Error(read.decision.message)
  if (read.payload?.kind !== 'baseline' || !chunksOf(read.payload).length)
    throw new Error('首次同步数据包缺少完整基线')
  return { offer, key, payload: read.payload }
}

function assertOfferIsForThisPc(db: Connection, offer: InitialSyncOffer) {
  const self = ensureSelfSyncNode(db)
  const peer = findPeerSyncNode(db)
  if (isOwnOffer(offer.syncPairId)) throw new Error('不能在创建首次同步包的本机导入该数据包')
  // The same peer is let through, since an interrupted import has already saved the pairing and
  // must be able to continue with its file.
  if (peer && peer.nodeId !== offer.authorityNodeId)
    throw new Error(
      '本实例已与其他客户端建立同步关系，不能导入该首次同步包。要改为与制作它的电脑同步，请先在本机“重建首次同步”',
    )
  // A reset leaves a pairing for good. Its old file would otherwise pair this PC again under an id
  // it has given up.
  if (readLeftPairings(db).includes(offer.syncPairId))
    throw new Error(
      '本机重建首次同步时已经离开这次配对，这份首次同步包不能再用。请在数据完整的一台重新创建首次同步包；那台还配着对的，要先在它上面也“重建首次同步”',
    )
  // The peer is the known one here, but the file belongs to another pairing with it, and chunks of
  // two pairings must not be mixed.
  if (peer && self.syncPairId && self.syncPairId !== offer.syncPairId)
    throw new Error(
      '同步关系与该首次同步包不一致，请选择上次的原首次同步包；对端已经重建的，请先在本机也“重建首次同步”，再导入这一份',
    )
}

/**
 * A trial run over the chunks that writes nothing. `applyBaseline` empties the tables with the
 * first chunk, so an unknown table or column has to be found before that.
 */
function assertChunksFit(chunks: readonly BaselineChunk[], tables: RecordTables) {
  const tableNamed = (name: string) => {
    const table = tables.get(name)
    if (!table) throw new Error(`基线包含未登记的数据表：${name}；请确认两端均已升级并重启`)
    return table
  }
  for (const [index, chunk] of chunks.entries()) {
    const { chunkIndex, chunkCount, baselineId, tableName } = chunk
    // Three chunks must carry the indexes 0, 1, 2 and the count 3. If the middle one is missing,
    // chunk 2 stands at position 1 and the package is refused.
    if (chunkIndex !== index || chunkCount !== chunks.length || baselineId !== chunks[0].baselineId)
      throw new Error('首次同步包内的基线分块不完整或顺序异常')
    chunk.resetTables?.forEach(tableNamed)
    if (!tableName) continue
    const table = tableNamed(tableName)
    // Gives the first column name that this PC does not have; rows without one yield nothing and
    // are passed over by `find(Boolean)`.
    const unknown = chunk.rows.map(({ payload }) => findUnknownColumn(table, payload)).find(Boolean)
    if (unknown)
      throw new Error(`基线数据表 ${tableName} 缺少字段 ${unknown}；请确认两端均已升级并重启`)
  }
}

function pairAsReceiver(db: Connection, offer: InitialSyncOffer, keyRef: string) {
  // With the backup of a third PC comes that one's id, which the first import replaces, cut short or not.
  const hasRestoredId = !isFirstSyncBaselineIncomplete(db)
  if (hasRestoredId && ensureSelfSyncNode(db).nodeId !== offer.authorityNodeId) noteUnknownPushes()
  savePairing(db, {
    syncPairId: offer.syncPairId,
    keyRef,
    nodeId: offer.receiverNodeId,
    peerNodeId: offer.authorityNodeId,
    peerName: offer.authorityName,
  })
  writeSyncLocalState(db, 'baseline_role', 'receiver')
  writeSyncLocalState(db, 'baseline_error', '')
  // A finished baseline keeps its status, so importing the same file once more does not close the
  // PC. In other cases the PC stays closed from here until `completeBaseline`.
  if (readSyncLocalState(db, 'baseline_status') !== 'complete')
    writeSyncLocalState(db, 'baseline_status', 'awaiting-baseline')
}

/**
 * The failure is recorded only while a baseline is incomplete. A file refused before the pairing
 * leaves a PC that was never paired at `not-paired`.
 */
async function noteFailure(error: unknown): Promise<never> {
  await transact((db) => {
    if (isFirstSyncBaselineIncomplete(db)) markBaselineFailed(db, messageOf(error))
  })
  throw error
}
