/*
 * Creates the package for the first sync on the PC whose data is to be copied, and pairs this PC
 * with the future receiver. The identities and the key are made up here and travel in the offer,
 * next to the baseline sealed with that key. The file is written first and the pairing is saved
 * after it, so a failed write leaves this PC unpaired, while a failed pairing removes the file
 * again. Sequence numbers link the two steps: changes contained in the baseline are voided once
 * the pairing is saved.
 */
import { randomBytes, randomUUID } from 'node:crypto'
import { rm } from 'node:fs/promises'
import path from 'node:path'
import {
  INITIAL_SYNC_FORMAT,
  type InitialSyncOffer,
  syncPackageFileName,
} from '../../../shared/sync/packages.ts'
import type { InitialSyncResult } from '../../../shared/sync/status.ts'
import { now } from '../../app/clock.ts'
import { getDatabase, transact } from '../../app/database/index.ts'
import { shell } from '../../app/environment.ts'
import { assertBaselineComplete } from '../../app/requests/index.ts'
import { notePairing } from '../../app/restore-marker/index.ts'
import { writeSyncPackageFile } from '../ferry/folder.ts'
import { PACKAGE_FILE_FILTERS, writeInitialSyncPackage } from '../ferry/initial-package.ts'
import { newManifest, writeSyncPackage } from '../ferry/sync-package.ts'
import { runSyncOperation } from '../operation.ts'
import { PAIRING_KEY_BYTES, storePairingKey } from '../pairing/key.ts'
import {
  ensureSelfSyncNode,
  findPeerSyncNode,
  localSyncVersions,
  type SyncNode,
  savePairing,
  writeSyncLocalState,
} from '../pairing/nodes.ts'
import { noteOwnOffer } from '../pairing/own-offers.ts'
import { readUnifiedSyncStatus } from '../status.ts'
import { assertRebuiltAfterRestore } from './after-restore.ts'
import { buildBaselinePayload, markBaselineExported } from './baseline.ts'

/** On the PC whose data is complete. It is paired as soon as the file is written. */
export function createInitialSyncPackage(): Promise<InitialSyncResult> {
  return runSyncOperation('创建首次同步', async () => {
    assertRebuiltAfterRestore()
    const db = await getDatabase()
    assertBaselineComplete(db)
    // One peer is the limit, and these checks come before the dialog, so nobody picks a folder for
    // a package that cannot be made.
    if (findPeerSyncNode(db)) throw new Error('本实例已经完成首次同步，不能重复创建首次同步包')
    const chosen = await shell().showSaveDialog({
      title: '选择首次同步数据包的保存位置',
      defaultPath: syncPackageFileName(now()),
      filters: PACKAGE_FILE_FILTERS,
    })
    // Only the folder of the choice is used. `writeSyncPackageFile` returns the final path, and
    // that is the one to report.
    const filePath = chosen && (await writeOfferAndPair(path.dirname(chosen)))
    const status = await transact(readUnifiedSyncStatus)
    if (!filePath) return { ok: false, canceled: true, message: '已取消创建首次同步包', status }
    const message = '首次同步包已生成。请在另一端导入，导入完成后即可开始增量同步。'
    return { ok: true, message, filePath, status }
  })
}

async function writeOfferAndPair(folder: string): Promise<string> {
  const self = await transact(ensureSelfSyncNode)
  const key = randomBytes(PAIRING_KEY_BYTES)
  const offer = newOffer(self, key)
  const { syncPairId, receiverNodeId: peerNodeId } = offer
  const { nodeId } = self
  // `sealing` is still a promise here and is awaited in the next line, when the rows themselves
  // are no longer held by this method.
  const { sealing, ...baseline } = await sealBaseline(offer, key)
  const bytes = await writeInitialSyncPackage(offer, await sealing)
  // Noted before the file exists, so that this PC recognises its own package from the first moment
  // it could be picked for an import.
  noteOwnOffer(syncPairId)
  const filePath = writeSyncPackageFile(folder, bytes)
  try {
    const keyRef = await storePairingKey(key, self)
    // Pairing, role and voided changes are saved together. A pair without the voiding would send
    // the baseline's changes a second time.
    await transact((db) => {
      savePairing(db, { syncPairId, keyRef, nodeId, peerNodeId, peerName: '首次同步接收端' })
      writeSyncLocalState(db, 'baseline_role', 'authority')
      markBaselineExported(db, baseline)
      notePairing(syncPairId)
    })
  } catch (error) {
    // It would pair the other PC with nobody.
    await rm(filePath, { force: true })
    throw error
  }
  return filePath
}

/** Lets go of the rows before the zipping begins: ten years of them fill half a gigabyte. */
async function sealBaseline(offer: InitialSyncOffer, key: Buffer) {
  const { syncPairId, authorityNodeId: nodeId, receiverNodeId } = offer
  // `payload` is taken out of the result so that the object returned below does not keep the rows
  // in memory.
  const { payload, ...baseline } = await transact(buildBaselinePayload)
  const manifest = newManifest({ ...localSyncVersions(), syncPairId, nodeId }, receiverNodeId, {})
  // The promise is wrapped in an object on purpose: returned bare, an async method would wait for
  // it and its own variables would live on until the zipping is done.
  return { ...baseline, sealing: writeSyncPackage({ manifest, payload }, key) }
}

/**
 * The id of the receiver is invented here, and the other PC takes it on when it imports the offer.
 * The key goes along as base64, since the baseline packed beside the offer can be opened with
 * nothing else.
 */
function newOffer(self: SyncNode, key: Buffer): InitialSyncOffer {
  const { appVersion, protocolVersion, schemaVersion } = localSyncVersions()
  return {
    format: INITIAL_SYNC_FORMAT,
    version: 1,
    appVersion,
    protocolVersion,
    schemaVersion,
    syncPairId: randomUUID(),
    authorityNodeId: self.nodeId,
    authorityName: self.displayName || shell().programName,
    receiverNodeId: randomUUID(),
    keyBase64: key.toString('base64'),
    createdAt: now().toISOString(),
  }
}
