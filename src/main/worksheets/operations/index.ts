export { insertOperationBatch, type OperationBatch, type OperationBatchKind } from './batches.ts'
export { type FileOperationAction, logFileOperation, statFileForLog } from './files.ts'
export {
  getRecycleOriginId,
  logRecordSnapshots,
  logTableSnapshot,
  type RecordChangeAction,
} from './snapshots.ts'
