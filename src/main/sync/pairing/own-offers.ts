/**
 * The pairings that this PC has offered to another one. A PC that was filled from this one's backup
 * carries the same ids in its database, so they are noted outside of it, where no backup reaches.
 */

import { appendFileSync, existsSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { appInstance } from '../../app/instance/index.ts'

export function noteOwnOffer(syncPairId: string) {
  appendFileSync(offersFile(), `${syncPairId}\n`, { flush: true })
}

export function isOwnOffer(syncPairId: string): boolean {
  const file = offersFile()
  return existsSync(file) && readFileSync(file, 'utf8').split('\n').includes(syncPairId)
}

function offersFile(): string {
  return path.join(appInstance().userDataRoot, 'first-sync-offers.txt')
}
