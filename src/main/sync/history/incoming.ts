/** A month of the other PC is taken, passed over, or held until the user decides. */

import type { HistoryMonthChange, HistoryMonthPayload } from '../../../shared/sync/changes.ts'
import { type SyncConflictChoice, statusOfChoice } from '../../../shared/sync/conflicts.ts'
import {
  advanceClock,
  chooseHistoryMonth,
  clockCovers,
  clocksEqual,
  HISTORY_PERIODS,
  type HistoryMonthSnapshot,
  identitySignature,
  isClockNewer,
  mergeClocks,
} from '../../../shared/sync/history-months.ts'
import { type Connection, updateRow } from '../../app/database/index.ts'
import { contentHashOf } from '../capture/journal.ts'
import {
  closeConflict,
  findOpenConflict,
  insertConflict,
  listOpenConflicts,
  type OpenConflict,
} from '../exchange/conflict-store.ts'
import { ensureSelfSyncNode } from '../pairing/nodes.ts'
import { supersedeRowConflictsOfMonth } from './row-changes.ts'
import { replaceHistoryMonth, validateHistoryMonthSnapshot } from './snapshots.ts'
import {
  appendHistoryMonthChange,
  currentHistoryMonthState,
  saveHistoryMonthState,
} from './states.ts'

/**
 * `skipped` means there is nothing new in the change, `conflict` that the local month stays until
 * the user decides, and `applied` that a winner is stored with the knowledge of both sides.
 */
export function applyIncomingHistoryMonth(
  db: Connection,
  change: HistoryMonthChange,
): 'skipped' | 'conflict' | 'applied' {
  const incoming = checkedMonthOf(change)
  const local = currentHistoryMonthState(db, incoming.key).snapshot
  if (isClockNewer(local.clock, incoming.clock)) return 'skipped'
  supersedeRowConflictsOfMonth(db, local, incoming)

  const winner = chooseHistoryMonth(local, incoming)
  const open = findOpenConflict(db, change)
  // The undecided conflict already holds this version or a later one, so a repeated delivery does
  // not open it again.
  if (open && !winner && clockCovers(incomingMonthOf(open).clock, incoming.clock)) return 'skipped'
  // From here on the incoming month replaces the one the conflict was about, whether it wins by
  // itself or opens a new conflict.
  if (open) closeConflict(db, open.id, 'superseded-month')
  // Different contents are recorded even when a winner is found. The entry `auto-month` then keeps
  // the local month that may be replaced below.
  if (local.hash !== incoming.hash) {
    const side = { revision: 0, content: { historyMonth: local } }
    insertConflict(db, change, side, winner ? 'auto-month' : 'open')
  }
  if (!winner) return 'conflict'

  // If the local month has won, its rows stay untouched and just the clock changes.
  if (!isSameMonth(winner, local)) replaceHistoryMonth(db, winner)
  const clock = mergeClocks(local.clock, incoming.clock)
  // The peer has something to learn if the result is not the month it sent, or if the merged clock
  // knows of changes that its own clock does not.
  const isNewsToPeer = !isSameMonth(winner, incoming) || !clocksEqual(clock, incoming.clock)
  saveHistoryMonthState(db, { ...winner, clock }, isNewsToPeer)
  return 'applied'
}

/** The month as it is now; a decision is refused when it is no longer so by then. */
export function refreshConflictLocalMonth(
  db: Connection,
  conflictId: number,
  incoming: HistoryMonthSnapshot,
): HistoryMonthSnapshot {
  // Stored and returned alike, so that what is shown to the user is what
  // `resolveHistoryMonthConflict` later compares with.
  const historyMonth = currentHistoryMonthState(db, incoming.key).snapshot
  const local_payload_json = JSON.stringify({ historyMonth })
  updateRow(db, 'sync_conflicts', conflictId, { local_payload_json })
  return historyMonth
}

export function resolveHistoryMonthConflict(
  db: Connection,
  conflictId: number,
  choice: SyncConflictChoice,
) {
  const [conflict] = listOpenConflicts(db, 'id = ?', [conflictId])
  if (!conflict) throw new Error('整月冲突已处理，请刷新')
  const incoming = incomingMonthOf(conflict)
  const shown = (JSON.parse(String(conflict.localJson)) as HistoryMonthPayload).historyMonth
  const local = currentHistoryMonthState(db, incoming.key).snapshot
  // Both are compared, because a month can return to the same content after changes the user has
  // not seen; the clock gives those away.
  if (local.hash !== shown.hash || !clocksEqual(local.clock, shown.clock))
    throw new Error('本月数据已变化，请刷新冲突列表后重新核对')

  // The new clock includes both sides and then goes one step further for this PC, which makes the
  // decision newer than either month it was made about.
  const seen = mergeClocks(local.clock, incoming.clock)
  const clock = advanceClock(seen, ensureSelfSyncNode(db).nodeId)
  const winner = { ...(choice === 'keep-local' ? local : incoming), clock }
  validateHistoryMonthSnapshot(winner)
  // With `keep-local` the rows are already right. The change is appended for both choices, as the
  // peer has to learn the decision in either case.
  if (choice === 'take-peer') replaceHistoryMonth(db, winner)
  appendHistoryMonthChange(db, winner)
  closeConflict(db, conflictId, statusOfChoice(choice))
}

/**
 * The snapshot is validated before the hash is compared, and the hash covers the whole payload,
 * not the month alone.
 */
function checkedMonthOf({ tableName, payload, contentHash }: HistoryMonthChange) {
  if (tableName !== HISTORY_PERIODS) throw new Error('整月历史载荷类型不一致')
  validateHistoryMonthSnapshot(payload.historyMonth)
  if (contentHashOf(payload) !== contentHash) throw new Error('整月同步内容校验失败')
  return payload.historyMonth
}

/**
 * `incomingJson` holds the complete change, with the month inside its payload, while `localJson`
 * holds the payload directly.
 */
function incomingMonthOf({ incomingJson }: OpenConflict): HistoryMonthSnapshot {
  return (JSON.parse(String(incomingJson)) as HistoryMonthChange).payload.historyMonth
}

/**
 * Equal hashes are not enough: two months can agree in content and still differ in the identities
 * that the signature covers.
 */
function isSameMonth(a: HistoryMonthSnapshot, b: HistoryMonthSnapshot): boolean {
  return a.hash === b.hash && identitySignature(a) === identitySignature(b)
}
