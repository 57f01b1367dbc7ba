import { existsSync } from 'node:fs'
import path from 'node:path'
import type { BackupFileEntry, FullBackupResult } from '../../shared/backups.ts'
import { shell } from '../app/environment.ts'
import { enqueueSerialBusinessTask } from '../worksheets/import/index.ts'
import { writeFullBackupArchive } from './archive-writer.ts'
import { backupStamp, getBackupFolder, listBackupFolder } from './folder.ts'
import { FULL_BACKUP_EXTENSION, isFullBackupName } from './manifest.ts'

/** Asks where to; nothing when the user cancels. */
export async function createFullBackup(): Promise<FullBackupResult | null> {
  const chosen = await shell().showSaveDialog({
    title: '保存全量数据备份',
    defaultPath: path.join(
      getBackupFolder(),
      `工资系统全量备份-${backupStamp()}${FULL_BACKUP_EXTENSION}`,
    ),
    filters: [
      { name: '青禾工资系统全量备份', extensions: ['qhxcbackup'] },
      { name: '所有文件', extensions: ['*'] },
    ],
  })
  if (!chosen) return null
  const target = isFullBackupName(chosen) ? chosen : chosen + FULL_BACKUP_EXTENSION
  // The dialog has asked about replacing a file only for the name as it was typed.
  if (target !== chosen && existsSync(target))
    throw new Error(`“${path.basename(target)}”已经存在，没有覆盖。请换一个文件名重新备份`)
  // Not during an import: the backup would hold its file as imported, but a database without its rows.
  return enqueueSerialBusinessTask(() => writeFullBackupArchive(target))
}

export function listFullBackups(): Promise<BackupFileEntry[]> {
  return listBackupFolder(isFullBackupName)
}
