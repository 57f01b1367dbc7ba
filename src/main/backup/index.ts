export { offerEmergencyRestore } from './emergency-restore.ts'
export { registerBackupIpc } from './ipc.ts'
export { runScheduledRestoreAtStartup } from './restore.ts'
export {
  clearSyncRebuildRequired,
  isSyncRebuildRequiredByRestore,
  readRestoredAtForPushGuard,
  readRestoreMaintenanceRequirement,
} from './restore-marker.ts'
export { createBackup, runDailyAutoBackup } from './snapshots.ts'
