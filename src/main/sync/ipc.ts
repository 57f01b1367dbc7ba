/*
 * Connects the requests of the user interface to the sync functions that answer them. Status and
 * automatic settings are read or saved here through the database, while creating, importing,
 * running and rebuilding are handed over to functions that open what they need themselves.
 * Choosing a folder and resolving a conflict both end by reading the status, so the caller gets
 * the state as it is after the action.
 */
import { requests } from '../../shared/requests/index.ts'
import { getDatabase, transact } from '../app/database/index.ts'
import { handle } from '../app/requests/index.ts'
import { readAutoSyncSettings, saveAutoSyncSettings } from './auto-sync.ts'
import { listSyncConflicts, resolveSyncConflict } from './conflicts.ts'
import { chooseSyncMediaFolder } from './ferry/folder.ts'
import { createInitialSyncPackage } from './first-sync/create.ts'
import { importInitialSyncPackage } from './first-sync/import.ts'
import { rebuildFirstSync } from './rebuild.ts'
import { startSyncRun } from './run.ts'
import { readUnifiedSyncStatus } from './status.ts'

export function registerUnifiedSyncIpc() {
  // A function and not a value: each request, and each action that ends in it, reads the status
  // anew in a transaction of its own.
  const status = () => transact(readUnifiedSyncStatus)
  handle(requests.getUnifiedSyncStatus, status)
  handle(requests.createUnifiedSyncInitialPackage, createInitialSyncPackage)
  handle(requests.importUnifiedSyncInitialPackage, importInitialSyncPackage)
  handle(requests.chooseUnifiedSyncMedia, () => chooseSyncMediaFolder().then(status))
  // The wrapper fixes the argument, so a run started by this request is always passed on as a
  // manual one.
  handle(requests.runUnifiedSync, () => startSyncRun('manual'))
  handle(requests.getAutoSyncSettings, () => getDatabase().then(readAutoSyncSettings))
  handle(requests.setAutoSyncSettings, (changes) =>
    transact((db) => saveAutoSyncSettings(db, changes)),
  )
  handle(requests.resetUnifiedSync, rebuildFirstSync)
  handle(requests.listUnifiedSyncConflicts, listSyncConflicts)
  handle(requests.resolveUnifiedSyncConflict, (conflictId, choice) =>
    resolveSyncConflict(conflictId, choice).then(status),
  )
}
