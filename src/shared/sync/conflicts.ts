import type { StoredValues, SyncOperation } from './changes.ts'
import type { HistoryMonthDiff } from './history-month-diff.ts'

export type SyncConflictStatus =
  | 'open'
  | 'kept-local'
  | 'took-peer'
  /** Both PCs came to the same content by themselves. */
  | 'converged'
  | 'superseded-month'
  /** Never open: the trace of a month that was decided by rule. */
  | 'auto-month'

export type SyncConflictChoice = 'keep-local' | 'take-peer'

export interface SyncConflictView {
  id: number
  tableName: string
  syncUid: string
  sourceNodeId: string
  sequence: number
  baseRevision: number
  localRevision: number
  status: 'open'
  createdAt: string
  incomingOperation: SyncOperation
  /** Empty for a record that is deleted. */
  localValues: StoredValues
  incomingValues: StoredValues
  historyMonth?: HistoryMonthDiff
}

export function statusOfChoice(choice: SyncConflictChoice): SyncConflictStatus {
  return choice === 'keep-local' ? 'kept-local' : 'took-peer'
}
