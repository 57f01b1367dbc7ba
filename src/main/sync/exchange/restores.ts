/**
 * A restore on the other PC leaves unknown here what was pushed there after its last package. So each
 * package tells of its sender's last push, and the first ones of a pairing also of the last one before the
 * restore that has ended the pairing before.
 */

import type { SyncPayload } from '../../../shared/sync/packages.ts'
import type { Connection } from '../../app/database/index.ts'
import { noteRestoreOfOtherPc } from '../../app/restore-marker/index.ts'
import { readLeftPairings, readSyncLocalState, writeSyncLocalState } from '../pairing/nodes.ts'
import { hasHeardFromPeer } from './parting.ts'

/** Outlives the pairing. */
export const HEARD_PUSH = 'heard_push'

/** Once the package is applied, and with it what was pushed. */
export function noteHeardPush(db: Connection, payload: SyncPayload) {
  if (payload.kind === 'incremental' && payload.lastPush)
    writeSyncLocalState(db, HEARD_PUSH, payload.lastPush[0])
}

/** Each package repeats it, but only before the first one is applied does this PC stand where it stood. */
export function noteToldRestore(db: Connection, payload: SyncPayload) {
  if (payload.kind !== 'incremental' || hasHeardFromPeer(db)) return
  // Where nothing was pushed since the last pairing, that one stands for the last push.
  const known = [readSyncLocalState(db, HEARD_PUSH), readLeftPairings(db).at(-1)]
  if (!known.includes(payload.pushBeforeRestore?.[0])) noteRestoreOfOtherPc(payload.restoredAt?.[0])
}
