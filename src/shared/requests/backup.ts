import type { BackupFileEntry, FullBackupResult } from '../backup/backups.ts'
import { request } from './request.ts'

export const backupRequests = {
  listFullBackups: request<() => BackupFileEntry[]>('backup:list-full', {
    module: 'core',
    permission: 'core.read',
    sensitiveLevel: 'internal',
  }),
  /** Nothing when the user cancelled. */
  createFullBackup: request<() => FullBackupResult | null>('backup:create-full', {
    module: 'core',
    action: 'backup.create-full',
    permission: 'core.backup',
    audit: true,
    sensitiveLevel: 'restricted',
  }),
  /** Restarts the program into the restore; without a file name the user picks the backup. */
  restoreFullBackup: request<(fileName?: string) => null>('backup:restore-full', {
    module: 'core',
    action: 'backup.restore-full',
    permission: 'system.admin',
    audit: true,
    sensitiveLevel: 'restricted',
  }),
}
