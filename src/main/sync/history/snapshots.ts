/** A month of the history, read and written as a whole. */

import { isRecord } from '../../../shared/json.ts'
import { syncCanonicalJson } from '../../../shared/sync/canonical-json.ts'
import type { StoredValues } from '../../../shared/sync/changes.ts'
import {
  HISTORY_PERIODS,
  HISTORY_RECORDS,
  type HistoryMonthKey,
  type HistoryMonthSnapshot,
  historyRowContent,
} from '../../../shared/sync/history-months.ts'
import { type Connection, columnNamesOf, insertRow } from '../../app/database/index.ts'
import { sha256Hex } from '../../app/digests.ts'

/** With an empty clock. */
export function readHistoryMonthSnapshot(
  db: Connection,
  key: HistoryMonthKey,
): HistoryMonthSnapshot {
  // An absent month must read as null, not undefined: currentHistoryMonthState compares with null
  // to tell whether a month it has no state for exists.
  const period = findPeriod(db, key) ?? null
  const records = db.all<StoredValues>(
    `SELECT * FROM ${HISTORY_RECORDS} WHERE period_id = ? ORDER BY id`,
    [period?.id],
  )
  return { key, period, records, clock: {}, hash: historyMonthHash({ key, period, records }) }
}

export function findPeriod(db: Connection, { unit, year, month }: HistoryMonthKey) {
  return db.get<StoredValues>(
    `SELECT * FROM ${HISTORY_PERIODS} WHERE unit_key = ? AND year = ? AND month = ?`,
    [unit, year, month],
  )
}

/**
 * Throws unless the month is consistent in itself; the database is not consulted. A null period
 * without records is a valid snapshot and stands for a deleted month.
 */
export function validateHistoryMonthSnapshot(snapshot: HistoryMonthSnapshot) {
  if (!isComplete(snapshot)) throw new Error('整月历史载荷不完整或校验失败')
  const { key, period, records } = snapshot
  if (!period && records.length) throw new Error('删除月份不能夹带人员明细')
  if (!period) return
  if (period.unit_key !== key.unit || period.year !== key.year || period.month !== key.month)
    throw new Error('整月历史期间不匹配')
  const identities = [period, ...records].map(({ sync_uid }) => sync_uid)
  // One comparison finds both faults. With a period and three records there are four identities;
  // if one is missing or two are equal, the set holds only three, and 3 < 4 throws.
  if (new Set(identities.filter((it) => it && typeof it === 'string')).size < identities.length)
    throw new Error('整月历史身份缺失或重复')
  // These are the row ids of the PC that made the snapshot. They only have to agree with each
  // other, as replaceHistoryMonth gives the records the id under which the period is stored here.
  if (records.some(({ period_id }) => period_id !== period.id))
    throw new Error('整月历史明细归属不一致')
}

/** The month keeps its row id: the receipt of a close on this PC names it. */
export function replaceHistoryMonth(
  db: Connection,
  { key, period, records }: HistoryMonthSnapshot,
) {
  // Has to be read before the deletes, which remove the row it comes from. It is null for a month
  // that is new here.
  const formerId = findPeriod(db, key)?.id ?? null
  db.run(`DELETE FROM ${HISTORY_RECORDS} WHERE period_id = ?`, [formerId])
  db.run(`DELETE FROM ${HISTORY_PERIODS} WHERE id = ?`, [formerId])
  // For a deleted month the work ends here, with its rows removed and nothing put in their place.
  if (!period) return
  const [periodId] = insertHistoryRows(db, HISTORY_PERIODS, [period], { id: formerId })
  if (!periodId) throw new Error('整月历史保存失败')
  insertHistoryRows(db, HISTORY_RECORDS, records, { id: null, period_id: periodId })
}

/**
 * The records are sorted as canonical text, so the order in which they were stored does not affect
 * the hash. The clock is left out: the same rows give the same hash whatever their clock says.
 */
function historyMonthHash({ key, period, records }: Omit<HistoryMonthSnapshot, 'clock' | 'hash'>) {
  return sha256Hex(
    syncCanonicalJson({
      key,
      period: period ? historyRowContent(period) : null,
      records: records.map((record) => syncCanonicalJson(historyRowContent(record))).sort(),
    }),
  )
}

/**
 * The hash is compared last because the checks before it guarantee the shape it needs; without an
 * array of records, computing it would fail with a less helpful error.
 */
function isComplete(snapshot: HistoryMonthSnapshot): boolean {
  const { key, records, clock, hash } = snapshot
  return (
    typeof key?.unit === 'string' &&
    Number.isInteger(key.year) &&
    Number.isInteger(key.month) &&
    key.month >= 1 &&
    key.month <= 12 &&
    Array.isArray(records) &&
    isRecord(clock) &&
    Object.values(clock).every((count) => Number.isSafeInteger(count) && count >= 0) &&
    hash === historyMonthHash(snapshot)
  )
}

function insertHistoryRows(
  db: Connection,
  table: string,
  rows: readonly StoredValues[],
  overrides: StoredValues,
): number[] {
  const columns = columnNamesOf(db, table)
  return rows.map((row) => {
    // A column that this database lacks stops the whole month, since dropping it would lose data
    // silently. Columns that the row itself lacks are not objected to.
    const unknown = Object.keys(row).find((column) => !columns.has(column))
    if (unknown !== undefined) throw new Error(`整月历史字段不兼容：${unknown}`)
    return insertRow(db, table, { ...row, ...overrides })
  })
}
