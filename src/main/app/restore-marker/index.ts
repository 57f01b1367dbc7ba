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
} from './marker.ts'
