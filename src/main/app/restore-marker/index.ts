export {
  clearRestoreMaintenanceRequired,
  clearSyncRebuildRequired,
  isSyncRebuildRequiredByRestore,
  markBusinessDataRestored,
  markRestoreBegun,
  markRestoreMaintenanceRequired,
  readRestoredAtForPushGuard,
  readRestoreMaintenanceRequirement,
  readRestoreSafetyMarker,
  settleRestoreInFuture,
} from './marker.ts'
