export { autoSyncNotice } from './auto-sync-notice.ts'
export { notifySyncChanged, watchSyncChanges } from './sync-changed.ts'
