import path from 'node:path'
import type { BackupFileEntry, FullBackupResult } from '../../shared/backup/backups.ts'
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
  return chosen ? createFullBackupAtPath(chosen) : null
}

export function createFullBackupAtPath(filePath: string): Promise<FullBackupResult> {
  const target = isFullBackupName(filePath) ? filePath : filePath + FULL_BACKUP_EXTENSION
  // Not during an import: the backup would hold its file as imported, but a database without its rows.
  return enqueueSerialBusinessTask(() => writeFullBackupArchive(target))
}

export function listFullBackups(): Promise<BackupFileEntry[]> {
  return listBackupFolder(isFullBackupName)
}
