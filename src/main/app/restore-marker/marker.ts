import { readFileSync, rmSync } from 'node:fs'
import path from 'node:path'
import { formatLocalDate } from '../../../shared/dates.ts'
import { isRecord } from '../../../shared/json.ts'
import { comparePeriods, type Period, periodOfDate } from '../../../shared/periods.ts'
import { messageOf } from '../../../shared/text.ts'
import { now } from '../clock.ts'
import { replaceFile } from '../files.ts'
import { appInstance } from '../instance/index.ts'
import { readLastPush, writeLastPush } from './last-push.ts'

/** A restore that began and did not end well: until it is settled, no business. */
export interface RestoreMaintenance {
  requiredAt: string
  /** Where the data can be taken back from: a full backup, or a folder of original files. */
  safetyBackupPath: string
  message: string
}

/** Lies outside the business data, so that no restore overwrites it. */
export interface RestoreSafetyMarker {
  /** The latest restore, here or on the other PC. */
  restoredAt?: string
  /** Counts in its place while that still lies in the future. */
  settledAt?: string
  /** It is the other PC that was restored, not this one. */
  isOtherPcs?: boolean
  /** Beside a later one of the other PC: the last restore of this PC. */
  ownRestoredAt?: string
  /** The last push from here before this PC was paired anew, which a restore makes necessary. */
  lastPush?: string
  /** From a restore on, until the sync pairing has been rebuilt. */
  syncRebuildRequired?: boolean
  /** Whether nothing was pushed from this PC, neither before a restore that succeeded nor since. */
  hasNeverPushed?: boolean
  maintenance?: RestoreMaintenance
}

/** Nothing when no restore ever happened here; fails when the file says nothing sensible. */
export function readRestoreSafetyMarker(): RestoreSafetyMarker | undefined {
  try {
    const text = readMarkerText()
    return text === undefined ? undefined : checkedMarker(JSON.parse(text))
  } catch (cause) {
    throw new Error(`恢复安全标记无法确认，已停止操作：${messageOf(cause)}`, { cause })
  }
}

/** Overwrites whatever marker is there, a damaged one too. */
export function markBusinessDataRestored(at = now(), maintenance?: RestoreMaintenance) {
  writeMarker({ restoredAt: at.toISOString(), syncRebuildRequired: true, maintenance })
}

/**
 * Before a restore replaces the first file. One write: between two, a kill could leave half-restored
 * data of an earlier attempt without any sign.
 */
export function markRestoreBegun(safetyBackupPath: string, message: string, at = now()) {
  markBusinessDataRestored(at, { requiredAt: at.toISOString(), safetyBackupPath, message })
}

export function markRestoreMaintenanceRequired(
  safetyBackupPath: string,
  message: string,
  at = now(),
) {
  const requiredAt = at.toISOString()
  writeMarker({
    restoredAt: readRestoreSafetyMarker()?.restoredAt ?? requiredAt,
    syncRebuildRequired: true,
    maintenance: { requiredAt, safetyBackupPath, message },
  })
}

export function clearRestoreMaintenanceRequired(hasNeverPushed = false) {
  const marker = readRestoreSafetyMarker()
  if (marker?.maintenance) writeMarker({ ...marker, maintenance: undefined, hasNeverPushed })
}

/** Before anything is pushed. */
export function notePush() {
  writeLastPush()
  noteUnknownPushes()
}

/**
 * Also where this PC replaces one that may have pushed since its backup: from then on the other PC may not
 * know of every push.
 */
export function noteUnknownPushes() {
  const marker = readRestoreSafetyMarker()
  if (marker?.hasNeverPushed) writeMarker({ ...marker, hasNeverPushed: false })
}

/**
 * Once all data is the other PC's: what that one has forgotten is unknown here too. Where this PC has
 * never pushed, its own restore has made nobody forget anything.
 */
export function adoptRestore(theirs: string | undefined) {
  if (readRestoreSafetyMarker()?.hasNeverPushed) rmSync(markerFile(), { force: true })
  noteRestoreOfOtherPc(theirs)
}

/**
 * For the other PC, which knows its own. An earlier version also kept the restore by which a new PC was
 * set up; that one has made nobody forget a push.
 */
export function readRestoreToTell(): Pick<RestoreSafetyMarker, 'restoredAt' | 'lastPush'> {
  const { hasNeverPushed, lastPush } = readRestoreSafetyMarker() ?? {}
  return hasNeverPushed === undefined ? {} : { restoredAt: readRestoredAt(), lastPush }
}

/** It may be told again, which must not undo what has been settled since. */
export function noteRestoreOfOtherPc(theirs: string | undefined) {
  const own = readRestoredAt() ?? 0
  if (!isTime(theirs) || theirs === readRestoreSafetyMarker()?.restoredAt) return
  if (new Date(theirs) <= new Date(own)) return
  const ownRestoredAt = readRestoredAtForPushGuard()
  writeMarker({ restoredAt: theirs, isOtherPcs: true, ownRestoredAt, syncRebuildRequired: false })
}

/** Once both PCs have the same data, which after a restore here may lack what this one has pushed. */
export function notePairing(syncPairId: string) {
  const marker = readRestoreSafetyMarker()
  if (readRestoreToTell().restoredAt) writeMarker({ ...marker, lastPush: readLastPush() })
  else writeLastPush(syncPairId)
}

export function clearSyncRebuildRequired() {
  const marker = readRestoreSafetyMarker()
  if (marker?.syncRebuildRequired) writeMarker({ ...marker, syncRebuildRequired: false })
}

/** Also when the marker cannot be read: what may have been restored must not be exchanged. */
export function isSyncRebuildRequiredByRestore(): boolean {
  try {
    const marker = readRestoreSafetyMarker()
    return Boolean(marker?.syncRebuildRequired || marker?.maintenance)
  } catch {
    return true
  }
}

/** Also when the marker cannot be read: the worst is assumed, and the user finds the backup. */
export function readRestoreMaintenanceRequirement(): RestoreMaintenance | undefined {
  try {
    return readRestoreSafetyMarker()?.maintenance
  } catch (error) {
    return {
      requiredAt: now().toISOString(),
      safetyBackupPath: '请从备份目录人工选择最近的“恢复前全量备份”',
      message: messageOf(error),
    }
  }
}

/**
 * Restored under a clock that was years ahead, every month would count as restored until then. A push
 * of the clock's own month shows that the clock is right again; one of an earlier month shows nothing,
 * as the clock may now be years behind, and one of a later month that it is behind.
 */
export function settleRestoreInFuture(pushed: Period, at = now()) {
  const marker = readRestoreSafetyMarker()
  if (!marker?.restoredAt || new Date(marker.restoredAt) <= at) return
  const monthsAhead = comparePeriods(pushed, periodOfDate(at))
  if (monthsAhead < 0 || (monthsAhead === 0 && marker.settledAt)) return
  writeMarker({ ...marker, settledAt: monthsAhead ? undefined : at.toISOString() })
}

/**
 * What was pushed after the restored backup is unknown here. A settled time counts only until the clock
 * reaches the one that it replaced: that one may have been right, and the clock behind when it settled.
 */
export function readRestoredAt(at = now()): string | undefined {
  const { restoredAt, settledAt } = readRestoreSafetyMarker() ?? {}
  return settledAt && restoredAt && new Date(restoredAt) > at ? settledAt : restoredAt
}

/** For messages. While the marker is in doubt, the trouble is this PC's. */
export function nameRestoredPc(): string {
  try {
    return readRestoreSafetyMarker()?.isOtherPcs ? '另一台电脑' : '本机'
  } catch {
    return '本机'
  }
}

/** Whether all that was pushed in the month is known here: a restore in it or after it forgets some. */
export function arePushesKnown(month: Period): boolean {
  return isYoungerThanRestore(firstDayOf(month))
}

/**
 * Whether no push of a bill of this day can have been forgotten. While the marker is in doubt, the worst
 * is assumed.
 */
export function isYoungerThanRestore(day: string): boolean {
  try {
    return ![readRestoredAtForPushGuard(), readRestoredAt()].some((time) => isSince(day, time))
  } catch {
    return false
  }
}

/** This PC's own restore in the month or after it, if there was one: it holds the month's back pay back. */
export function findOwnRestoreSince(month: Period): string | undefined {
  const restoredAt = readRestoredAtForPushGuard()
  return isSince(firstDayOf(month), restoredAt) ? restoredAt : undefined
}

/** For whoever holds something back, where a restore of the other PC only raises questions. */
export function readRestoredAtForPushGuard(): string | undefined {
  const marker = readRestoreSafetyMarker()
  if (marker?.maintenance) throw new Error('恢复安全标记处于维护状态，不能继续推送')
  return marker?.isOtherPcs ? marker.ownRestoredAt : readRestoredAt()
}

function firstDayOf({ year, month }: Period): string {
  return formatLocalDate(new Date(year, month - 1, 1))
}

function isSince(day: string, restoredAt: string | undefined): boolean {
  return restoredAt !== undefined && formatLocalDate(new Date(restoredAt)) >= day
}

function markerFile(): string {
  return path.join(appInstance().userDataRoot, 'last-business-restore.json')
}

function readMarkerText(): string | undefined {
  try {
    return readFileSync(markerFile(), 'utf8')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
    throw error
  }
}

function writeMarker(marker: RestoreSafetyMarker) {
  replaceFile(markerFile(), JSON.stringify(marker))
}

function checkedMarker(value: unknown): RestoreSafetyMarker {
  if (!isRecord(value)) throw new Error('格式无效')
  const { isOtherPcs, lastPush, syncRebuildRequired, maintenance, hasNeverPushed } = value
  const restoredAt = checkedTime(value.restoredAt)
  const settledAt = checkedTime(value.settledAt)
  const ownRestoredAt = checkedTime(value.ownRestoredAt)
  if (syncRebuildRequired !== undefined && typeof syncRebuildRequired !== 'boolean')
    throw new Error('同步状态无效')
  if (maintenance !== undefined && !isMaintenance(maintenance)) throw new Error('维护状态无效')
  if (!restoredAt && !maintenance) throw new Error('缺少恢复日期和维护状态')
  return {
    restoredAt,
    settledAt,
    isOtherPcs: isOtherPcs === true || undefined,
    ownRestoredAt,
    lastPush: typeof lastPush === 'string' ? lastPush : undefined,
    syncRebuildRequired,
    maintenance,
    hasNeverPushed: typeof hasNeverPushed === 'boolean' ? hasNeverPushed : undefined,
  }
}

function checkedTime(value: unknown): string | undefined {
  if (value !== undefined && !isTime(value)) throw new Error('恢复日期无效')
  return value
}

function isMaintenance(value: unknown): value is RestoreMaintenance {
  return (
    isRecord(value) &&
    isTime(value.requiredAt) &&
    typeof value.safetyBackupPath === 'string' &&
    value.safetyBackupPath !== '' &&
    typeof value.message === 'string'
  )
}

function isTime(value: unknown): value is string {
  return typeof value === 'string' && !Number.isNaN(Date.parse(value))
}
