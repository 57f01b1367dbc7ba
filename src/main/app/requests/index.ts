export { assertBaselineComplete, isFirstSyncBaselineIncomplete } from './baseline.ts'
export { answerRequest, handle } from './frame.ts'
export {
  isAnsweringRequests,
  OperationBusyError,
  readInOperation,
  runExclusiveOperation,
  runInOperationScope,
} from './operations.ts'
export {
  countRunningOperations,
  listRunningOperationLabels,
  trackRunningOperation,
} from './running.ts'
