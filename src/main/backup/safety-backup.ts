/*
 * Runs a restore so that the data it overwrites can be brought back. A full backup of the current
 * data is written first, then a marker naming it is set, and only then does the caller's `replace`
 * run. Success clears the marker. Failure puts the safety backup back and then clears the marker,
 * but still ends in an error for the caller. When the way back fails too, the marker stays and
 * carries both messages.
 */
import path from 'node:path'
import { messageOf } from '../../shared/text.ts'
import { getDatabase } from '../app/database/index.ts'
import { refuseInDevIsolation } from '../app/development/index.ts'
import {
  clearRestoreMaintenanceRequired,
  markRestoreBegun,
  markRestoreMaintenanceRequired,
  readRestoreSafetyMarker,
} from '../app/restore-marker/index.ts'
import { readFullBackupManifest, verifyFullBackupArchive } from './archive-reader.ts'
import { writeFullBackupArchive } from './archive-writer.ts'
import { assertBusinessFilesAreFree, replaceBusinessFoldersFromBackup } from './business-folders.ts'
import { showRestoring, timeOfRestore } from './dialogs.ts'
import { getBackupFolder } from './folder.ts'
import { FULL_BACKUP_EXTENSION } from './manifest.ts'

interface GuardedRestore {
  /** What the safety marker calls it. */
  name: '恢复' | '旧备份恢复'
  safetyBackupName: string
  backupCreatedAt: unknown
  /** Overwrites the business data and answers how many files it wrote. */
  replace(): Promise<number>
}

/** Keeps the current data first, and brings it back when the restore fails. */
export function restoreWithSafetyBackup(restore: GuardedRestore) {
  const { name, safetyBackupName, backupCreatedAt, replace } = restore
  return showRestoring(async () => {
    // Stands before the backup and the marker: when it throws, no marker has been set and nothing
    // has been replaced.
    await assertBusinessFilesAreFree()
    const safetyBackupPath = await createPreRestoreFullBackup(safetyBackupName)
    const message = `${name}尚未完成，请使用恢复前安全备份处理。`
    // Must be asked before the next line writes this restore's own marker, which would hide one
    // left by an earlier restore, and before `replace` changes the tables it looks at.
    const isNewPc = await hasNeverPushed()
    markRestoreBegun(safetyBackupPath, message, timeOfRestore(backupCreatedAt))
    try {
      const restoredFileCount = await replace()
      // Inside the `try` on purpose of order: if clearing the marker throws, the restore counts as
      // failed and is rolled back, although `replace` had finished.
      clearRestoreMaintenanceRequired(isNewPc)
      return { safetyBackupPath, restoredFileCount }
    } catch (failure) {
      // When the rollback fails, it throws its own error, and the message below about a successful
      // return to the old data is never reached.
      await rollBack(safetyBackupPath, isNewPc, `${name}失败：${messageOf(failure)}`)
      throw new Error(`恢复失败，已使用恢复前安全备份自动还原当前数据：${messageOf(failure)}`, {
        cause: failure,
      })
    }
  })
}

/** Data that an earlier restore has brought says nothing of this PC, and damaged data may say nothing. */
async function hasNeverPushed(): Promise<boolean> {
  try {
    const marker = readRestoreSafetyMarker()
    // An earlier marker decides before the tables do, and one without an answer counts as false.
    if (marker) return marker.hasNeverPushed ?? false
    const db = await getDatabase()
    // One row anywhere is enough for false: with three empty tables, a single log entry about
    // `reimbursement_batch` still shows that there was data once.
    return !db.get(`
      SELECT 1 FROM monthly_payroll_runs
      UNION ALL SELECT 1 FROM reimbursement_batch
      UNION ALL SELECT 1 FROM temporary_payroll_outputs
      UNION ALL SELECT 1 FROM record_change_logs
        WHERE table_name IN
          ('monthly_payroll_runs', 'reimbursement_batch', 'temporary_payroll_outputs')`)
  } catch {
    // A marker or database that can't be read counts as "has pushed" and doesn't stop the restore.
    return false
  }
}

async function createPreRestoreFullBackup(name: string): Promise<string> {
  const target = path.join(getBackupFolder(), name + FULL_BACKUP_EXTENSION)
  try {
    // Damage in the current data must not stop this backup, or a damaged database could not be
    // replaced by a restore.
    await writeFullBackupArchive(target, { acceptsDamage: true })
    return target
  } catch (cause) {
    throw new Error(`恢复前自动全量备份当前数据失败，已停止恢复：${messageOf(cause)}`, { cause })
  }
}

async function rollBack(safetyBackup: string, isNewPc: boolean, failure: string) {
  try {
    await restoreSafetyBackupAfterFailedRestore(safetyBackup)
    clearRestoreMaintenanceRequired(isNewPc)
  } catch (cause) {
    process.exitCode = 1
    // Recorded before the throw, so that the marker holds the reason for the restore's failure as
    // well as the rollback's.
    keepMaintenance(safetyBackup, `${failure}；自动回滚失败：${messageOf(cause)}`)
    throw new Error(
      `恢复失败且自动回滚失败，程序已进入维护状态。安全备份：${safetyBackup}。${messageOf(cause)}`,
      { cause },
    )
  }
}

async function restoreSafetyBackupAfterFailedRestore(safetyBackup: string) {
  refuseInDevIsolation('恢复备份')
  const manifest = await readFullBackupManifest(safetyBackup)
  // Checked before the folders are replaced a second time: an unreadable safety backup fails here
  // and overwrites nothing further.
  await verifyFullBackupArchive(safetyBackup, manifest)
  await replaceBusinessFoldersFromBackup(safetyBackup, manifest)
}

/**
 * Logs a failure instead of throwing it, so that the caller's error, which names the safety
 * backup, still gets out.
 */
function keepMaintenance(safetyBackup: string, message: string) {
  try {
    markRestoreMaintenanceRequired(safetyBackup, message)
  } catch (error) {
    // The marker still says that a restore is unfinished and names the same safety backup.
    console.error('恢复安全标记没有更新', error)
  }
}
