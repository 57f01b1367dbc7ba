export const BASELINE_STATUSES = [
  'not-paired',
  'ready-to-export',
  'awaiting-baseline',
  'exported',
  'importing',
  'failed',
  'complete',
] as const

/** How far the first full copy of the data has come. */
export type BaselineStatus = (typeof BASELINE_STATUSES)[number]

export interface UnifiedSyncStatus {
  paired: boolean
  restoreRebuildRequired: boolean
  selfNodeId: string
  peerNodeId?: string
  syncPairId?: string
  /** The authority made the first-sync package, the receiver imported it. */
  baselineRole?: 'authority' | 'receiver'
  baselineError?: string
  lastResetBackupPath?: string
  baselineStatus: BaselineStatus
  /** The ferry folder. */
  mediaPath?: string
  /** Changes of this PC that the other one has not acknowledged. */
  pendingChanges: number
  openConflicts: number
  lastSyncAt?: string
  lastSyncMessage?: string
}

export interface InitialSyncResult {
  ok: boolean
  canceled?: boolean
  message: string
  filePath?: string
  status: UnifiedSyncStatus
}

export interface SyncRunCounts {
  receivedPackages: number
  receivedChanges: number
  skippedChanges: number
  sentPackages: number
  sentChanges: number
  conflicts: number
  failedPackages: number
  baselineChunksReceived: number
  baselineChunksSent: number
  deletedPackages: number
  warnings: string[]
}

export interface UnifiedSyncRunResult extends SyncRunCounts {
  message: string
  status: UnifiedSyncStatus
}

/** From here on a PC sends its changes. */
export function isPastFirstSync(status: BaselineStatus): boolean {
  return status === 'complete' || status === 'exported'
}

export function describeSyncRun(counts: SyncRunCounts): string {
  return [
    `接收 ${counts.receivedChanges} 条`,
    `发送 ${counts.sentChanges} 条`,
    counts.baselineChunksSent && `生成基线 ${counts.baselineChunksSent} 包`,
    counts.baselineChunksReceived && `接收基线 ${counts.baselineChunksReceived} 包`,
    counts.conflicts && `冲突 ${counts.conflicts} 条`,
    counts.failedPackages && `失败包 ${counts.failedPackages} 个`,
    counts.deletedPackages && `清理 ${counts.deletedPackages} 个包`,
  ]
    .filter(Boolean)
    .join('，')
}
