import { readFileSync } from 'node:fs'
import path from 'node:path'
import { isRecord } from '../../../shared/json.ts'
import { type Period, periodOfDate, samePeriod } from '../../../shared/periods.ts'
import { messageOf } from '../../../shared/text.ts'
import { now } from '../clock.ts'
import { replaceFile } from '../files.ts'
import { appInstance } from '../instance/index.ts'

/** A restore that began and did not end well: until it is settled, no business. */
export interface RestoreMaintenance {
  requiredAt: string
  /** Where the data can be taken back from: a full backup, or a folder of original files. */
  safetyBackupPath: string
  message: string
}

/** Lies outside the business data, so that no restore overwrites it. */
export interface RestoreSafetyMarker {
  restoredAt?: string
  /** From a restore on, until the sync pairing has been rebuilt. */
  syncRebuildRequired?: boolean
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

export function clearRestoreMaintenanceRequired() {
  const marker = readRestoreSafetyMarker()
  if (marker?.maintenance) writeMarker({ ...marker, maintenance: undefined })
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
 * of the clock's own month shows that the clock is right again; one of another month shows nothing, as
 * the clock may now be years behind.
 */
export function settleRestoreInFuture(pushed: Period, at = now()) {
  const marker = readRestoreSafetyMarker()
  if (!marker?.restoredAt || new Date(marker.restoredAt) <= at) return
  if (samePeriod(pushed, periodOfDate(at))) writeMarker({ ...marker, restoredAt: at.toISOString() })
}

/** For whoever pushes money: what was pushed after the restored backup is unknown here. */
export function readRestoredAtForPushGuard(): string | undefined {
  const marker = readRestoreSafetyMarker()
  if (marker?.maintenance) throw new Error('恢复安全标记处于维护状态，不能继续推送')
  return marker?.restoredAt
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
  const { restoredAt, syncRebuildRequired, maintenance } = value
  if (restoredAt !== undefined && !isTime(restoredAt)) throw new Error('恢复日期无效')
  if (syncRebuildRequired !== undefined && typeof syncRebuildRequired !== 'boolean')
    throw new Error('同步状态无效')
  if (maintenance !== undefined && !isMaintenance(maintenance)) throw new Error('维护状态无效')
  if (!restoredAt && !maintenance) throw new Error('缺少恢复日期和维护状态')
  return { restoredAt, syncRebuildRequired, maintenance }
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
