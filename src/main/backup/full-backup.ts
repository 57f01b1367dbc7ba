import { existsSync } from 'node:fs'
import path from 'node:path'
import type { BackupFileEntry, FullBackupResult } from '../../shared/backup/backups.ts'
import { shell } from '../app/environment.ts'
import { enqueueSerialBusinessTask } from '../worksheets/import/index.ts'
import { writeFullBackupArchive } from './archive-writer.ts'
import { confirmWarning } from './dialogs.ts'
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
  const target = withBackupExtension(chosen)
  // The dialog has asked only about the name as it was typed.
  if (target !== chosen && existsSync(target) && !(await confirmReplacing(target))) return null
  return createFullBackupAtPath(target)
}

export function createFullBackupAtPath(filePath: string): Promise<FullBackupResult> {
  const target = withBackupExtension(filePath)
  // Not during an import: the backup would hold its file as imported, but a database without its rows.
  return enqueueSerialBusinessTask(() => writeFullBackupArchive(target))
}

export function listFullBackups(): Promise<BackupFileEntry[]> {
  return listBackupFolder(isFullBackupName)
}

function withBackupExtension(filePath: string): string {
  return isFullBackupName(filePath) ? filePath : filePath + FULL_BACKUP_EXTENSION
}

function confirmReplacing(target: string): Promise<boolean> {
  return confirmWarning({
    title: '替换已有备份',
    message: `“${path.basename(target)}”已存在，要用新的备份替换它吗？`,
    detail: '替换后，原来的那份备份无法找回。',
    deed: '替换备份',
  })
}
