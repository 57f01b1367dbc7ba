import { defineAsyncComponent } from 'vue'

export { hrSyncQuestion } from './diff-question.ts'
export { autoSyncPersonnelAfterLogin, promptHrSyncAfterImport } from './prompts.ts'

export const ConsistencyAuditPage = defineAsyncComponent(() => import('./ConsistencyAuditPage.vue'))
export const HrSyncDiffDialog = defineAsyncComponent(() => import('./HrSyncDiffDialog.vue'))
