/** One run: take in what the other PC has left in the ferry folder, then leave a package for it. */

import { existsSync } from 'node:fs'
import { readFile, unlink } from 'node:fs/promises'
import path from 'node:path'
import { SYNC_LABEL } from '../../shared/app/busy.ts'
import { chunksOf, type SyncPayload } from '../../shared/sync/packages.ts'
import {
  describeSyncRun,
  isPastFirstSync,
  type SyncRunCounts,
  type UnifiedSyncRunResult,
} from '../../shared/sync/status.ts'
import { messageOf } from '../../shared/text.ts'
import { now } from '../app/clock.ts'
import {
  type Connection,
  getDatabase,
  insertRow,
  type Row,
  transact,
  updateRow,
} from '../app/database/index.ts'
import { isSyncRebuildRequiredByRestore } from '../app/restore-marker/index.ts'
import { assertFileWithinImportLimit } from '../workbooks/index.ts'
import { prepareChangeCapture } from './capture/triggers.ts'
import { recordPeerAckCursors, releaseAcknowledgedSnapshots } from './exchange/acknowledgements.ts'
import { assertInStep, hasParted, noteReceived, PARTED } from './exchange/parting.ts'
import { applyIncrementalSyncPayload, keepContestedRecords } from './exchange/receive.ts'
import { readRecordTables } from './exchange/records.ts'
import { noteHeardPush, noteToldRestore } from './exchange/restores.ts'
import {
  exportIncrementalPackage,
  type Ferry,
  removeAcknowledgedLegacyPackages,
  sendPackage,
} from './exchange/send.ts'
import { cleanupStaleSyncPackages } from './ferry/cleanup.ts'
import { listPackageFiles, moveToRejectedFolder, resolveSyncPairFolder } from './ferry/folder.ts'
import { isInitialSyncPackage } from './ferry/initial-package.ts'
import { readSyncPackage, SYNC_PACKAGE_MAX_BYTES } from './ferry/sync-package.ts'
import { applyBaseline, buildBaselinePayload, markBaselineExported } from './first-sync/baseline.ts'
import { runSyncOperation } from './operation.ts'
import { loadPairingKey } from './pairing/key.ts'
import { ensureSelfSyncNode, readLocalSyncIdentity, requirePeerSyncNode } from './pairing/nodes.ts'
import { readUnifiedSyncStatus } from './status.ts'

type Trigger = 'manual' | 'automatic'

/**
 * Set while a run is under way and cleared in finally, after a failure too, so that one failed run
 * does not block the next.
 */
let inFlight: Promise<UnifiedSyncRunResult> | undefined

/** Whoever calls while a run is under way gets the result of that one. */
export async function startSyncRun(trigger: Trigger): Promise<UnifiedSyncRunResult> {
  if (isSyncRebuildRequiredByRestore())
    throw new Error(
      '本机恢复过旧备份，必须先在两台电脑上重建首次同步，并人工选择数据完整的一端作为基准端',
    )
  // Nothing is awaited between the check and the assignment, so two calls cannot both start a run.
  // A caller who joins has no influence on the trigger: a manual call during an automatic run gets
  // the automatic one's result.
  inFlight ??= runSyncOperation(SYNC_LABEL, () => performSyncRun(trigger)).finally(() => {
    inFlight = undefined
  })
  return inFlight
}

async function performSyncRun(trigger: Trigger): Promise<UnifiedSyncRunResult> {
  // Committed on its own before the exchange begins, so the run has its row even when everything
  // after it fails.
  const runId = await transact((db) =>
    insertRow(db, 'sync_runs', { started_at: now().toISOString(), status: 'running', message: '' }),
  )
  const finish = (row: Row) =>
    transact((db) =>
      updateRow(db, 'sync_runs', runId, { ...row, finished_at: now().toISOString() }),
    )
  // Only a manual run hands its id on to the applying of changes; an automatic one passes
  // undefined.
  const manualRunId = trigger === 'manual' ? runId : undefined
  // The failure is written into the row of the run and then thrown again, so the caller hears of
  // it as well.
  const counts = await exchangePackages(manualRunId).catch(async (error) => {
    await finish({ status: 'failed', message: messageOf(error) })
    throw error
  })
  const message = describeSyncRun(counts)
  // A run that came to its end can still be a warning: with 3 packages received and 1 failed it is
  // 'warning', and so it is with none failed once the two PCs have parted.
  await finish({
    status: counts.failedPackages || (await transact(hasParted)) ? 'warning' : 'success',
    received_packages: counts.receivedPackages,
    received_changes: counts.receivedChanges,
    sent_packages: counts.sentPackages,
    sent_changes: counts.sentChanges,
    conflict_count: counts.conflicts,
    failed_packages: counts.failedPackages,
    message,
  })
  return { ...counts, message, status: await transact(readUnifiedSyncStatus) }
}

async function exchangePackages(manualRunId?: number): Promise<SyncRunCounts> {
  const db = await getDatabase()
  if (!(await transact(readUnifiedSyncStatus)).paired)
    throw new Error('尚未完成两端配对，请先在同步窗口完成配对')
  const folder = await resolveSyncPairFolder(db)
  // Whether the folder still exists tells a drive pulled out midway from other errors, which pass
  // unchanged. Each package is committed by itself, so what was taken in before stays.
  return exchangeIn(folder, db, manualRunId).catch((cause) => {
    if (existsSync(folder)) throw cause
    throw new Error('同步到一半时摆渡盘不见了。已收下的修改都在，请插好摆渡盘后重新同步', { cause })
  })
}

async function exchangeIn(folder: string, db: Connection, manualRunId?: number) {
  const counts: SyncRunCounts = {
    receivedPackages: 0,
    receivedChanges: 0,
    skippedChanges: 0,
    sentPackages: 0,
    sentChanges: 0,
    conflicts: 0,
    failedPackages: 0,
    baselineChunksReceived: 0,
    baselineChunksSent: 0,
    deletedPackages: 0,
    warnings: [],
  }
  const key = await loadPairingKey(ensureSelfSyncNode(db))
  // Key, tables and folder are looked up once and shared by every step of this run.
  const ferry: Ferry = { db, folder, key, tables: readRecordTables(db), manualRunId }
  const found = await listPackageFiles(folder)
  // Holds each file that receiveFile finished without an error. That includes files meant for
  // somebody else and those that have to wait, not just the applied ones.
  const read: string[] = []
  // One file after another, as a package may depend on an earlier one. A failure is counted and
  // noted as a warning, and the loop goes on with the next file.
  for (const file of found)
    await receiveFile(ferry, file, counts).then(
      () => read.push(file),
      (error) => {
        counts.failedPackages++
        counts.warnings.push(`${path.basename(file)}：${messageOf(error)}`)
      },
    )
  // Has to follow the receiving, which has just recorded how far the other PC has acknowledged.
  await transact(releaseAcknowledgedSnapshots)
  await send(ferry, counts)
  counts.deletedPackages += await removeAcknowledgedLegacyPackages(ferry)
  // Only now: by the clock of this PC, or after weeks in a drawer, what has just been read was stale.
  const { deleted, warnings } = await cleanupStaleSyncPackages(folder, now(), read)
  counts.deletedPackages += deleted
  counts.warnings.push(...warnings)
  // Every package has failed for this one reason.
  if (hasParted(db))
    counts.warnings = [PARTED, ...counts.warnings.filter((warning) => !warning.includes(PARTED))]
  return counts
}

/** A refused package is put aside; one that fails while it is applied stays for the next run. */
async function receiveFile(ferry: Ferry, file: string, counts: SyncRunCounts) {
  // A file that has vanished in the meantime is no failure. Any other one that cannot be opened is
  // moved away, and the outcome of the move is added to the message.
  const received = await openPeerPackage(ferry, file).catch(async (cause) => {
    if (!existsSync(file)) return undefined
    throw new Error(messageOf(cause) + (await moveToRejectedFolder(file)), { cause })
  })
  if (!received) return
  const { manifest, payload } = received
  // Stands before the first write, so a package that is out of step changes nothing and stays
  // where it is.
  await assertInStep(manifest, payload)
  // In a transaction of its own, so the restore stays noted even if applying the payload fails.
  await transact((db) => noteToldRestore(db, payload))
  // A waiting package returns before the cursors are recorded and the file is deleted, so the next
  // run finds it again.
  if (!(await applyPayload(ferry, payload, manifest.fromNodeId, counts))) {
    counts.warnings.push(`${path.basename(file)}：基线分块顺序异常，暂缓导入`)
    return
  }
  // The return leaves only this callback: the cursors are recorded even when noteReceived answers
  // false. The file is deleted after this commit, so a break in between means reading it twice
  // instead of losing it.
  await transact((db) => {
    recordPeerAckCursors(db, manifest)
    if (!noteReceived(db, manifest)) return
    keepContestedRecords(db, payload)
    noteHeardPush(db, payload)
  })
  // One that can't be deleted is passed over as known by the next run.
  await unlink(file).then(
    () => counts.deletedPackages++,
    () => {},
  )
  counts.receivedPackages++
}

/** Nothing for a file that lies there for somebody else. */
async function openPeerPackage({ db, key }: Ferry, file: string) {
  // Checks the size first, because the whole file is read into memory below.
  await assertFileWithinImportLimit(file, '同步数据包', { maxFileBytes: SYNC_PACKAGE_MAX_BYTES })
  if (await isInitialSyncPackage(file)) return undefined
  const read = await readSyncPackage(await readFile(file), key, readLocalSyncIdentity(db))
  if (!read.ok) {
    // This PC's own packages and those for another target stay in the folder untouched. Every
    // other refusal throws, and receiveFile then puts the file aside.
    if (['loopback', 'wrong-target'].includes(read.decision.reason)) return undefined
    throw new Error(read.decision.message)
  }
  // A package that can be read must still come from the paired node, since its sender id is passed
  // on when the changes are applied.
  if (read.manifest.fromNodeId !== requirePeerSyncNode(db).nodeId)
    throw new Error('发送节点不是已配对的对端，已拒收')
  return read
}

/** False when the package has to wait for an earlier one. */
async function applyPayload(
  { tables, manualRunId }: Ferry,
  payload: SyncPayload,
  senderNodeId: string,
  counts: SyncRunCounts,
): Promise<boolean> {
  if (payload?.kind === 'baseline') {
    if (!chunksOf(payload).length) throw new Error('基线包缺少分块信息')
    // Chunks applied before a gap are counted even if the rest has to wait.
    const { appliedChunks, isWaiting } = await applyBaseline(payload, tables)
    counts.baselineChunksReceived += appliedChunks
    return !isWaiting
  }
  if (payload?.kind !== 'incremental') throw new Error('同步包载荷类型无效')
  // The catch needs a second transaction, because what the failed one wrote is rolled back.
  // Throwing the cause again keeps the file for the next run.
  const { applied, skipped, conflicts } = await transact((db) =>
    applyIncrementalSyncPayload(db, payload, tables, senderNodeId, manualRunId),
  ).catch(async (cause) => {
    // What the other PC has paid counts before the user has settled the collision.
    await transact((db) => keepContestedRecords(db, payload))
    throw cause
  })
  counts.receivedChanges += applied
  counts.skippedChanges += skipped
  counts.conflicts += conflicts
  return true
}

async function send(ferry: Ferry, counts: SyncRunCounts) {
  // Read again after the receiving, which may have moved the baseline on. A PC that is neither
  // ready to export its baseline nor past the first sync sends nothing.
  const { baselineRole, baselineStatus } = await transact(readUnifiedSyncStatus)
  if (baselineRole === 'authority' && baselineStatus === 'ready-to-export') {
    const baseline = await transact(buildBaselinePayload)
    await sendPackage(ferry, baseline.payload)
    // Marked only once the package has been written; if sending fails, the status stays
    // 'ready-to-export' and the next run tries again.
    await transact((db) => markBaselineExported(db, baseline))
    counts.sentPackages++
    counts.baselineChunksSent = chunksOf(baseline.payload).length
  } else if (isPastFirstSync(baselineStatus)) {
    await transact(prepareChangeCapture)
    // By what it has of the other PC's changes, an answer also tells that the two have parted.
    const answers = counts.receivedPackages > 0 || (await transact(hasParted))
    const { packages, changes } = await exportIncrementalPackage(ferry, answers)
    counts.sentPackages += packages
    counts.sentChanges += changes
  }
}
