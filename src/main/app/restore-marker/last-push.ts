/**
 * An id for the last push from this PC: that of the pairing where there was none since. Lies beside the
 * marker, where no restore takes it back, and under the PC's name, as program folders are copied.
 */

import { randomUUID } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { hostname } from 'node:os'
import path from 'node:path'
import { replaceFile } from '../files.ts'
import { appInstance } from '../instance/index.ts'

/** Where nothing can be read, there may have been a push that nobody has heard of. */
export function readLastPush(): string {
  try {
    return readFileSync(lastPushFile(), 'utf8')
  } catch {
    return writeLastPush()
  }
}

export function writeLastPush(id: string = randomUUID()): string {
  replaceFile(lastPushFile(), id)
  return id
}

function lastPushFile(): string {
  return path.join(appInstance().userDataRoot, `last-push-${hostname()}.txt`)
}
