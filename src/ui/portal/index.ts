import { defineAsyncComponent } from 'vue'

export { pushLoggerAppend } from './push/logger.ts'
export {
  emptyPushQueue,
  handOverPush,
  pushPipelineRequest,
  pushQueue,
  pushQueueRunning,
  registerPortalTabSwitcher,
} from './push-queue.ts'
export {
  initializeSalaryDataInPortal,
  resolveBudgetCodesViaPortal,
} from './via-portal.ts'

export const IntegratedPortalPage = defineAsyncComponent(() => import('./IntegratedPortalPage.vue'))
