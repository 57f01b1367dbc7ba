/*
 * Binds the three full-backup requests, for listing, creating and restoring, to the functions that
 * carry them out; it holds no logic itself.
 */
import { requests } from '../../shared/requests/index.ts'
import { handle } from '../app/requests/index.ts'
import { createFullBackup, listFullBackups } from './full-backup.ts'
import { scheduleFullBackupRestore } from './restore.ts'

export function registerBackupIpc() {
  handle(requests.listFullBackups, listFullBackups)
  handle(requests.createFullBackup, createFullBackup)
  handle(requests.restoreFullBackup, scheduleFullBackupRestore)
}
