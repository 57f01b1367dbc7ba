export {
  emptyPushQueue,
  pushPipelineRequest,
  pushQueue,
  pushQueueRunning,
  registerPortalTabSwitcher,
  switchToPortalTab,
} from './push-queue.ts'
export { resolveBudgetCodesViaPortal } from './via-portal.ts'
