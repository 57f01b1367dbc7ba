/**
 * Notices that one of the PCs has gone back to an old state of the pairing: it uses sequence numbers
 * again, which the other one takes for known and passes over, and neither would ever hear of it.
 */

import type { SyncPackageManifest, SyncPayload } from '../../../shared/sync/packages.ts'
import { now } from '../../app/clock.ts'
import { type Connection, transact } from '../../app/database/index.ts'
import { ensureSelfSyncNode, readSyncLocalState, writeSyncLocalState } from '../pairing/nodes.ts'
import {
  acknowledgedSequence,
  isNumberUsedAgain,
  readPeerCursor,
  wasAllSent,
} from './acknowledgements.ts'

export const PARTED =
  '两台电脑的同步记录已经对不上：其中一台重新导入过旧的首次同步包，或者单独重建过。继续同步会漏掉修改，请在两台电脑上都“重建首次同步”，再以数据完整的一台创建新的首次同步包'

const HAS_PARTED = 'has_parted'
const LAST_SENT_AT = 'last_package_created_at'
const LAST_RECEIVED_AT = 'peer_package_created_at'

/** True from the first sign on, until the pairing is rebuilt. */
export function hasParted(db: Connection): boolean {
  return readSyncLocalState(db, HAS_PARTED) !== ''
}

/** Before anything of the package is taken in. One that is merely old, or comes again, is no sign. */
export async function assertInStep(manifest: SyncPackageManifest, payload: SyncPayload) {
  const isInStep = await transact((db) => {
    if (betraysParting(db, manifest, payload))
      writeSyncLocalState(db, HAS_PARTED, manifest.packageId)
    return !hasParted(db)
  })
  if (!isInStep) throw new Error(PARTED)
}

function betraysParting(
  db: Connection,
  manifest: SyncPackageManifest,
  { changes }: SyncPayload,
): boolean {
  const { nodeId, lastSequence } = ensureSelfSyncNode(db)
  const acknowledged = acknowledgedSequence(manifest, nodeId)
  const lastReceivedAt = readSyncLocalState(db, LAST_RECEIVED_AT)
  const isNewer = lastReceivedAt !== '' && manifest.createdAt > lastReceivedAt
  return (
    acknowledged > lastSequence ||
    !wasAllSent(db, acknowledged) ||
    (isNewer && acknowledged < readPeerCursor(db)) ||
    changes.some((change) => isNumberUsedAgain(db, change))
  )
}

export function hasHeardFromPeer(db: Connection): boolean {
  return readSyncLocalState(db, LAST_RECEIVED_AT) !== ''
}

/** Answers whether the package is the newest so far: an old one may turn up late. */
export function noteReceived(db: Connection, { createdAt }: SyncPackageManifest): boolean {
  const isNewest = createdAt > readSyncLocalState(db, LAST_RECEIVED_AT)
  if (isNewest) writeSyncLocalState(db, LAST_RECEIVED_AT, createdAt)
  return isNewest
}

/** The time of the next package. It never goes back, whatever the clock does: the other PC relies on it. */
export function nextPackageTime(db: Connection): string {
  const last = Date.parse(readSyncLocalState(db, LAST_SENT_AT)) || 0
  const time = new Date(Math.max(now().getTime(), last + 1)).toISOString()
  writeSyncLocalState(db, LAST_SENT_AT, time)
  return time
}
