/** Single rows of the history, as earlier versions sent them: they must never be mixed into a month. */

import { parseJsonRecord } from '../../../shared/json.ts'
import {
  bySequence,
  isHistoryMonthChange,
  isRevisionConflict,
  type RecordChange,
  recordKey,
  type StoredValues,
} from '../../../shared/sync/changes.ts'
import {
  HISTORY_PERIODS,
  HISTORY_RECORDS,
  type HistoryMonthKey,
  type HistoryMonthSnapshot,
  isHistoryTable,
  isSealedLocalMonth,
} from '../../../shared/sync/history-months.ts'
import type { Connection } from '../../app/database/index.ts'
import { readRecordRevision } from '../capture/journal.ts'
import { closeConflict, listOpenConflicts } from '../exchange/conflict-store.ts'
import { findPeriod } from './snapshots.ts'

/**
 * Judges the batch without writing any of it and throws at the first row that does not fit, so it
 * has to run before the changes are applied. Changes to other tables are passed over.
 */
export function guardHistoryRows(db: Connection, changes: readonly RecordChange[]) {
  // The filter has already made a new array, so the sort leaves the caller's order alone.
  const rows = changes.filter(({ tableName }) => isHistoryTable(tableName)).sort(bySequence)
  if (rows.length && listHistoryConflicts(db).length) throw monthConflict('尚未处理的')
  // Holds the revision that an earlier change of this batch will leave behind, since the journal
  // does not know it yet. If the journal says 3 and the batch takes a row to 4 and then to 5, the
  // second change is measured against 4.
  const revisions = new Map<string, number>()
  for (const change of rows) {
    const expected = revisions.get(recordKey(change)) ?? readRecordRevision(db, change)
    if (isRevisionConflict(change, expected) || displacesPeriod(db, change)) {
      const { year, month } = change.payload?.values ?? {}
      throw monthConflict(year && month ? `${year}年${month}月` : '')
    }
    revisions.set(recordKey(change), change.newRevision)
  }
}

/** A whole month answers every open question about its rows. */
export function supersedeRowConflictsOfMonth(
  db: Connection,
  local: HistoryMonthSnapshot,
  incoming: HistoryMonthSnapshot,
) {
  const rows = [local.period, incoming.period, ...local.records, ...incoming.records]
  // A missing period or identity adds nothing to the set. Were undefined in it, a conflict without
  // a period reference would match below.
  const identities = new Set<unknown>(rows.flatMap((row) => row?.sync_uid ?? []))
  for (const { id, syncUid, incomingJson } of listHistoryConflicts(db)) {
    const change: Partial<RecordChange> = parseJsonRecord(incomingJson) ?? {}
    const { values = {}, references } = change.payload ?? {}
    const { unit, year, month } = monthOf(values)
    // A conflict belongs by its own identity, by that of the period its record hangs on, or by the
    // calendar month, which still matches when the two PCs gave the period different identities.
    const belongs =
      identities.has(syncUid) ||
      identities.has(references?.period_id?.syncUid) ||
      (unit === incoming.key.unit && year === incoming.key.year && month === incoming.key.month)
    if (belongs && !isHistoryMonthChange(change)) closeConflict(db, id, 'superseded-month')
  }
}

function displacesPeriod(db: Connection, { tableName, syncUid, payload }: RecordChange): boolean {
  if (tableName !== HISTORY_PERIODS || !payload?.values) return false
  const period = findPeriod(db, monthOf(payload.values))
  if (!period) return false
  // A sealed local month yields only to a row that is itself marked as local, even under the same
  // identity.
  const breaksSeal = isSealedLocalMonth(period) && payload.values.snapshot_source !== 'local'
  return period.sync_uid !== syncUid || breaksSeal
}

function monthOf({ unit_key: unit, year, month }: StoredValues) {
  return { unit, year, month } as HistoryMonthKey
}

function listHistoryConflicts(db: Connection) {
  return listOpenConflicts(db, 'table_name IN (?, ?)', [HISTORY_PERIODS, HISTORY_RECORDS])
}

function monthConflict(label: string): Error {
  return new Error(
    `${label}历史工资存在整月冲突，本包未写入，不能逐行拼接。请保留两端备份及失败包，核对整月以哪端为准；未核对前不要重试覆盖。确定完整基准后可在两端使用“重建首次同步”（会先完整备份）。`,
  )
}
