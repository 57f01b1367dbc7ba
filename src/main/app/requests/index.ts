export { outsideAnyRequest, runWhenFree } from './background.ts'
export { assertBaselineComplete, isFirstSyncBaselineIncomplete } from './baseline.ts'
export { answerRequest, handle } from './frame.ts'
export {
  isAnsweringRequests,
  OperationBusyError,
  runBriefly,
  runExclusiveOperation,
  runInOperationScope,
} from './operations.ts'
export {
  countRunningOperations,
  listRunningOperationLabels,
  trackRunningOperation,
} from './running.ts'
