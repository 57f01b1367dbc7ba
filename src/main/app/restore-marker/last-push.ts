/**
 * When this PC last pushed anything since it was paired: the id of the pairing and the time, with a blank
 * between. Lies beside the marker, where no restore takes it back.
 */

import { existsSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { now } from '../clock.ts'
import { replaceFile } from '../files.ts'
import { appInstance } from '../instance/index.ts'

/** In place of the time. */
export const NO_PUSH = '0'

/** Nothing on a PC that has never been paired, or only by an earlier version. */
export function readLastPush(): string | undefined {
  const file = lastPushFile()
  return existsSync(file) ? readFileSync(file, 'utf8') : undefined
}

/** For a package. Of a pairing that is not noted yet, pushes up to now are possible. */
export function readLastPushIn(syncPairId: string): string {
  const known = readLastPush()
  return known?.startsWith(syncPairId) ? known : writeLastPush(syncPairId, now().toISOString())
}

/** The time never goes back, whatever the clock does: the other PC compares it. */
export function notePushTime() {
  const [syncPairId, last] = readLastPush()?.split(' ') ?? []
  if (!syncPairId) return
  const time = new Date(Math.max(now().getTime(), Date.parse(last) + 1))
  writeLastPush(syncPairId, time.toISOString())
}

export function writeLastPush(syncPairId: string, time: string): string {
  const lastPush = `${syncPairId} ${time}`
  replaceFile(lastPushFile(), lastPush)
  return lastPush
}

function lastPushFile(): string {
  return path.join(appInstance().userDataRoot, 'last-push.txt')
}
