import { clamp } from '../numbers.ts'
import { isPastFirstSync, type UnifiedSyncStatus } from './status.ts'

/** What an automatic sync with the other PC did, when there is something to tell. */
export interface AutoSyncResultEvent {
  /** No conflicts and no failed packages. */
  ok: boolean
  receivedChanges: number
  sentChanges: number
  /** All that wait for a decision, also those of earlier runs. */
  conflicts: number
  failedPackages: number
  warnings: string[]
  message: string
}

/** Each PC has its own. */
export interface AutoSyncSettings {
  enabled: boolean
  intervalMinutes: number
}

export const AUTO_SYNC_INTERVAL_MINUTES = { least: 5, usual: 20, most: 240 } as const

export type AutoSyncDecision =
  | 'skip-disabled'
  | 'skip-restore-rebuild'
  | 'skip-not-ready'
  | 'skip-media'
  | 'wait'
  | 'skip-busy'
  | 'run'

export interface AutoSyncSituation
  extends Pick<UnifiedSyncStatus, 'restoreRebuildRequired' | 'paired' | 'baselineStatus'> {
  settings: AutoSyncSettings
  isMediaAvailable: boolean
  /** At the evaluation before this one. */
  wasMediaAvailable: boolean
  isBusy: boolean
  nowMs: number
  lastAttemptMs?: number
  reason: 'startup' | 'tick'
}

export function normalizeAutoSyncSettings(stored: Record<string, unknown> = {}): AutoSyncSettings {
  const { least, usual, most } = AUTO_SYNC_INTERVAL_MINUTES
  const minutes = Math.round(Number(stored.intervalMinutes))
  return {
    enabled: stored.enabled === undefined || Boolean(stored.enabled),
    intervalMinutes: Number.isFinite(minutes) ? clamp(minutes, least, most) : usual,
  }
}

export function decideAutoSync(situation: AutoSyncSituation): AutoSyncDecision {
  const { settings, reason, lastAttemptMs, nowMs } = situation
  if (!settings.enabled) return 'skip-disabled'
  if (situation.restoreRebuildRequired) return 'skip-restore-rebuild'
  if (!situation.paired || !isPastFirstSync(situation.baselineStatus)) return 'skip-not-ready'
  if (!situation.isMediaAvailable) return 'skip-media'
  const isDue =
    reason === 'startup' ||
    !situation.wasMediaAvailable ||
    lastAttemptMs === undefined ||
    nowMs - lastAttemptMs >= settings.intervalMinutes * 60_000
  if (!isDue) return 'wait'
  return situation.isBusy ? 'skip-busy' : 'run'
}
