/** An operation that deleted rows, with the number of them that can be restored. */
export interface RecycleBinBatch {
  id: number
  kind: string
  targetType: string | null
  targetName: string | null
  reason: string | null
  recordCount: number
  /** UTC, as year-month-day hour:minute:second. */
  createdAt: string
}

export interface RecycleRestoreResult {
  batchId: number
  restoredRows: number
  skippedRows: number
  conflictRows: number
  failedRows: number
  messages: string[]
}
