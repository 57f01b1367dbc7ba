/*
 * Puts together one snapshot of how the sync between this PC and its peer stands, read anew from
 * the database on each call. Pairing and the first sync come from the two node records and the
 * stored local state, the last run from `sync_runs`, the counts from the journal and the
 * conflicts. The check at startup decides by it whether an import was cut short and whether
 * changes are to be captured.
 */
import {
  BASELINE_STATUSES,
  type BaselineStatus,
  type UnifiedSyncStatus,
} from '../../shared/sync/status.ts'
import type { Connection } from '../app/database/index.ts'
import { isSyncRebuildRequiredByRestore } from '../app/restore-marker/index.ts'
import { countPendingChanges } from './capture/journal.ts'
import { readMediaPath } from './ferry/folder.ts'
import { ensureSelfSyncNode, findPeerSyncNode, readSyncLocalState } from './pairing/nodes.ts'

export function readUnifiedSyncStatus(db: Connection): UnifiedSyncStatus {
  // An empty stored value counts as absent.
  const state = (key: string) => readSyncLocalState(db, key) || undefined
  const self = ensureSelfSyncNode(db)
  const peer = findPeerSyncNode(db)
  // The own pair id must be set, as two nodes that both have null there would otherwise count as
  // equal.
  const paired =
    Boolean(self.syncPairId) &&
    peer?.syncPairId === self.syncPairId &&
    state('pairing_status') === 'paired'
  // A stored text outside the known roles reads as no role; the status below is narrowed in the
  // same way.
  const role = (['authority', 'receiver'] as const).find((it) => it === state('baseline_role'))
  const stored = BASELINE_STATUSES.find((status) => status === state('baseline_status'))
  // A run still under way has no result yet, so the newest finished one by id is shown.
  const lastRun = db.get<{ finishedAt: string | null; message: string | null }>(`
    SELECT finished_at AS finishedAt, message
    FROM sync_runs
    WHERE status <> 'running'
    ORDER BY id DESC
    LIMIT 1`)
  return withoutAbsent({
    paired,
    restoreRebuildRequired: isSyncRebuildRequiredByRestore(),
    selfNodeId: self.nodeId,
    peerNodeId: peer?.nodeId,
    syncPairId: self.syncPairId ?? undefined,
    baselineRole: role,
    baselineError: state('baseline_error'),
    lastResetBackupPath: state('last_reset_backup'),
    baselineStatus: stored ?? impliedBaselineStatus(paired, role),
    mediaPath: readMediaPath(db) || undefined,
    pendingChanges: countPendingChanges(db),
    openConflicts: Number(
      db.get(`SELECT COUNT(*) AS total FROM sync_conflicts WHERE status = 'open'`)?.total,
    ),
    lastSyncAt: lastRun?.finishedAt ?? undefined,
    lastSyncMessage: lastRun?.message || undefined,
  })
}

/**
 * Stands in when no known status is stored. A paired PC without a role counts as ready to export.
 */
function impliedBaselineStatus(paired: boolean, role: string | undefined): BaselineStatus {
  if (!paired) return 'not-paired'
  return role === 'receiver' ? 'awaiting-baseline' : 'ready-to-export'
}

/**
 * Drops the keys that hold undefined, but keeps false, 0 and null.
 */
function withoutAbsent<Value extends object>(value: Value): Value {
  return Object.fromEntries(Object.entries(value).filter(([, it]) => it !== undefined)) as Value
}
