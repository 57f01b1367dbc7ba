export {
  arePushesKnown,
  clearRestoreMaintenanceRequired,
  clearSyncRebuildRequired,
  isSyncRebuildRequiredByRestore,
  markBusinessDataRestored,
  markRestoreBegun,
  markRestoreMaintenanceRequired,
  readRestoredAt,
  readRestoredAtForPushGuard,
  readRestoreMaintenanceRequirement,
  settleRestoreInFuture,
} from './marker.ts'
