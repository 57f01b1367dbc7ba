export {
  clearSyncRebuildRequired,
  isSyncRebuildRequiredByRestore,
  markBusinessDataRestored,
  readRestoredAtForPushGuard,
  readRestoreMaintenanceRequirement,
} from './restore-marker.ts'
export { createBackup, runDailyAutoBackup } from './snapshots.ts'
