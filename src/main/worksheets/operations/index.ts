export { insertOperationBatch, type OperationBatch, type OperationBatchKind } from './batches.ts'
export { type FileOperationAction, logFileOperation } from './files.ts'
export { registerRecycleBinIpc } from './ipc.ts'
export { assertRecycleSnapshotMatchesCurrentPeriod } from './recycle-period.ts'
export {
  getRecycleOriginId,
  logRecordSnapshots,
  logTableSnapshot,
  type RecordChangeAction,
} from './snapshots.ts'
