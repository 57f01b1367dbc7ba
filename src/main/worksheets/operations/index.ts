export { insertOperationBatch, type OperationBatch } from './batches.ts'
export { logFileOperation } from './files.ts'
export { registerRecycleBinIpc } from './ipc.ts'
export { assertRecycleSnapshotMatchesCurrentPeriod } from './recycle-period.ts'
export {
  getRecycleOriginId,
  logRecordSnapshots,
  logTableSnapshot,
} from './snapshots.ts'
