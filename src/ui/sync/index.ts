import { defineAsyncComponent } from 'vue'

export { autoSyncNotice } from './auto-sync-notice.ts'
export { notifySyncChanged, watchSyncChanges } from './sync-changed.ts'

export const UnifiedSyncDialog = defineAsyncComponent(() => import('./UnifiedSyncDialog.vue'))
