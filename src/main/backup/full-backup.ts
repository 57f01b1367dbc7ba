import path from 'node:path'
import type { BackupFileEntry, FullBackupResult } from '../../shared/backups.ts'
import { shell } from '../app/environment.ts'
import { writeFullBackupArchive } from './archive-writer.ts'
import { backupStamp, getBackupFolder, listBackupFolder } from './folder.ts'
import { FULL_BACKUP_EXTENSION, isFullBackupName } from './manifest.ts'

/** Asks where to; nothing when the user cancels. */
export async function createFullBackup(): Promise<FullBackupResult | null> {
  const target = await shell().showSaveDialog({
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
  return target ? createFullBackupAtPath(target) : null
}

export function createFullBackupAtPath(target: string): Promise<FullBackupResult> {
  return writeFullBackupArchive(isFullBackupName(target) ? target : target + FULL_BACKUP_EXTENSION)
}

export function listFullBackups(): Promise<BackupFileEntry[]> {
  return listBackupFolder(isFullBackupName)
}
