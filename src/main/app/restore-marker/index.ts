export {
  arePushesKnown,
  clearRestoreMaintenanceRequired,
  clearSyncRebuildRequired,
  isSyncRebuildRequiredByRestore,
  markBusinessDataRestored,
  markRestoreBegun,
  markRestoreMaintenanceRequired,
  readRestoredAtForPushGuard,
  readRestoreMaintenanceRequirement,
  settleRestoreInFuture,
} from './marker.ts'
