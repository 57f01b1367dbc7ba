/** What this PC remembers of each month: its clock, its hash, and whether it must still be sent. */

import { syncCanonicalJson } from '../../../shared/sync/canonical-json.ts'
import {
  advanceClock,
  HISTORY_PERIODS,
  HISTORY_RECORDS,
  type HistoryMonthKey,
  type HistoryMonthSnapshot,
} from '../../../shared/sync/history-months.ts'
import type { Connection } from '../../app/database/index.ts'
import { sha256Hex } from '../../app/digests.ts'
import { appendChange, IS_UNACKNOWLEDGED } from '../capture/journal.ts'
import { ensureSelfSyncNode, readSyncLocalState, writeSyncLocalState } from '../pairing/nodes.ts'
import { takeTouchedMonths } from './marks.ts'
import { readHistoryMonthSnapshot, validateHistoryMonthSnapshot } from './snapshots.ts'

/**
 * Begins both the key of a stored state and the sync_uid of a month's change, which is how the SQL
 * below tells whole months from single rows.
 */
const HISTORY_MONTH_STATE_PREFIX = 'history-month.v1.'
const IS_MONTH_STATE = `key GLOB '${HISTORY_MONTH_STATE_PREFIX}*'`

interface HistoryMonthState<Snapshot = HistoryMonthSnapshot> {
  snapshot: Snapshot
  pending: boolean
}

/** The rows themselves lie in the history and are not kept a second time. */
type StoredState = HistoryMonthState<Pick<HistoryMonthSnapshot, 'key' | 'clock' | 'hash'>>

/**
 * Made from the month alone, so both PCs arrive at the same identity without exchanging it. The
 * three fields are picked out so that anything else on the key object cannot alter the hash.
 */
export function historyMonthSyncUid({ unit, year, month }: HistoryMonthKey): string {
  return HISTORY_MONTH_STATE_PREFIX + sha256Hex(syncCanonicalJson({ unit, year, month }))
}

/** Reads the month; if it is not what it was, that counts as one change by this PC. */
export function currentHistoryMonthState(db: Connection, key: HistoryMonthKey): HistoryMonthState {
  const month = readHistoryMonthSnapshot(db, key)
  const text = readSyncLocalState(db, historyMonthSyncUid(key))
  const stored: StoredState | undefined = text ? JSON.parse(text) : undefined
  // Without a stored state, a month counts as changed only if it exists; one that was never there
  // and still is not stays at an empty clock.
  const isChanged = stored ? stored.snapshot.hash !== month.hash : month.period !== null
  const before = stored?.snapshot.clock ?? {}
  // However many rows were edited since the last look, the clock advances once. The new hash is
  // saved below, so a second call finds no difference and leaves the clock as it is.
  const clock = isChanged ? advanceClock(before, ensureSelfSyncNode(db).nodeId) : before
  const state = { snapshot: { ...month, clock }, pending: isChanged || Boolean(stored?.pending) }
  saveHistoryMonthState(db, state.snapshot, state.pending)
  return state
}

export function saveHistoryMonthState(
  db: Connection,
  { key, clock, hash }: HistoryMonthSnapshot,
  pending: boolean,
) {
  const state: StoredState = { snapshot: { key, clock, hash }, pending }
  writeSyncLocalState(db, historyMonthSyncUid(key), JSON.stringify(state))
}

/** Puts one change per changed month in the place of the captured changes of single rows. */
export function queueHistoryMonthChanges(db: Connection) {
  // A whole month's change also carries the periods table as its table name, so only the prefix of
  // its sync_uid spares it here. The plus sign keeps SQLite from using an index for the table
  // name.
  db.run(`
    UPDATE sync_change_log
    SET voided = 1
    WHERE ${IS_UNACKNOWLEDGED} AND voided = 0
      AND +table_name IN ('${HISTORY_PERIODS}', '${HISTORY_RECORDS}')
      AND sync_uid NOT GLOB '${HISTORY_MONTH_STATE_PREFIX}*'`)
  // Months can be pending without a fresh mark, when their change was noticed by
  // currentHistoryMonthState but not yet queued.
  const pending = listStoredMonths(db, `value ->> 'pending'`)
  // Taking the marks deletes them, so this belongs in one transaction with the states and changes
  // written below. A month that is both marked and pending is handled once.
  for (const key of distinctMonths([...takeTouchedMonths(db), ...pending])) {
    const state = currentHistoryMonthState(db, key)
    // A marked month whose content is the same again, such as after an edit that was undone, has
    // an unchanged hash and is not queued on account of the mark.
    if (state.pending) appendHistoryMonthChange(db, state.snapshot)
  }
}

export function appendHistoryMonthChange(db: Connection, historyMonth: HistoryMonthSnapshot) {
  const month = { tableName: HISTORY_PERIODS, syncUid: historyMonthSyncUid(historyMonth.key) }
  // The revisions are the same 0 and 1 for each change of a month; its history is counted by the
  // clock inside the snapshot.
  appendChange(
    db,
    { ...month, operation: 'update', baseRevision: 0, newRevision: 1 },
    { historyMonth },
  )
  saveHistoryMonthState(db, historyMonth, false)
}

/** All months, deleted ones included, for a baseline; from here on they count as sent. */
export function exportHistoryMonthStates(db: Connection): HistoryMonthSnapshot[] {
  // Deleted months have no row here any more; they come from the stored states added below.
  const existing = db.all<HistoryMonthKey>(
    `SELECT unit_key AS unit, year, month FROM ${HISTORY_PERIODS} ORDER BY id`,
  )
  // The marks can be dropped unread, since each existing or remembered month is read anyway.
  takeTouchedMonths(db)
  return distinctMonths([...existing, ...listStoredMonths(db)]).map((key) => {
    const { snapshot } = currentHistoryMonthState(db, key)
    saveHistoryMonthState(db, snapshot, false)
    return snapshot
  })
}

/**
 * Expects the rows to be in the history already: each snapshot is compared with what this database
 * holds, and its clock is then taken over as it stands. The marks are discarded so that the rows
 * just filled in are not taken for local edits.
 */
export function adoptBaselineHistoryMonthStates(
  db: Connection,
  snapshots: readonly HistoryMonthSnapshot[],
) {
  db.run(`DELETE FROM sync_local_state WHERE ${IS_MONTH_STATE}`)
  takeTouchedMonths(db)
  for (const snapshot of snapshots) {
    validateHistoryMonthSnapshot(snapshot)
    if (readHistoryMonthSnapshot(db, snapshot.key).hash !== snapshot.hash)
      throw new Error('首次同步整月历史校验不一致')
    saveHistoryMonthState(db, snapshot, false)
  }
}

function listStoredMonths(db: Connection, conditionSql = '1'): HistoryMonthKey[] {
  return db
    .all<{ value: string }>(
      `SELECT value FROM sync_local_state WHERE ${IS_MONTH_STATE} AND ${conditionSql}`,
    )
    .map(({ value }) => (JSON.parse(value) as StoredState).snapshot.key)
}

function distinctMonths(keys: readonly HistoryMonthKey[]): HistoryMonthKey[] {
  // Key objects are compared by their identity text, because two objects for the same month would
  // count as different in a plain Set.
  return [...new Map(keys.map((key) => [historyMonthSyncUid(key), key])).values()]
}
