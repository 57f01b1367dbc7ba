/*
 * Passes on the sync signals and notice state directly, while the two components are loaded when
 * first rendered.
 */
import { defineAsyncComponent } from 'vue'

export { notifySyncChanged, watchSyncChanges } from './sync-changed.ts'
export { noteAutoSync, syncNotice } from './sync-notice.ts'

export const SyncNotice = defineAsyncComponent(() => import('./SyncNotice.vue'))
export const UnifiedSyncDialog = defineAsyncComponent(() => import('./UnifiedSyncDialog.vue'))
