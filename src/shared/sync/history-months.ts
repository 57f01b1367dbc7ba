/** A month of the salary history is right only as a whole, so it travels and is decided as a whole. */

import { distinct } from '../lists.ts'
import { SCHOOL_HIRE_CLOSE_BATCH_PREFIX } from '../payroll/history/school-hire-closes.ts'
import { syncCanonicalJson } from './canonical-json.ts'
import type { StoredValues } from './changes.ts'

export const HISTORY_PERIODS = 'history_salary_periods'
export const HISTORY_RECORDS = 'history_salary_records'

export interface HistoryMonthKey {
  unit: string
  year: number
  month: number
}

/** How many changes of a month each PC has made, by node id. */
export type VersionClock = Record<string, number>

export interface HistoryMonthSnapshot {
  key: HistoryMonthKey
  /** Null when the month does not exist. */
  period: StoredValues | null
  records: StoredValues[]
  clock: VersionClock
  hash: string
}

const LOCAL_COLUMNS = new Set(['id', 'period_id', 'sync_uid', 'synced_at'])

export function isHistoryTable(tableName: string): boolean {
  return tableName === HISTORY_PERIODS || tableName === HISTORY_RECORDS
}

export function clockCovers(a: VersionClock, b: VersionClock): boolean {
  return Object.entries(b).every(([node, count]) => (a[node] ?? 0) >= count)
}

export function clocksEqual(a: VersionClock, b: VersionClock): boolean {
  return clockCovers(a, b) && clockCovers(b, a)
}

export function isClockNewer(a: VersionClock, b: VersionClock): boolean {
  return clockCovers(a, b) && !clockCovers(b, a)
}

export function mergeClocks(a: VersionClock, b: VersionClock): VersionClock {
  const nodes = Object.keys({ ...a, ...b })
  return Object.fromEntries(nodes.map((node) => [node, Math.max(a[node] ?? 0, b[node] ?? 0)]))
}

export function advanceClock(clock: VersionClock, node: string): VersionClock {
  return { ...clock, [node]: (clock[node] ?? 0) + 1 }
}

/** What a row says, without what differs from PC to PC. */
export function historyRowContent(row: StoredValues): Record<string, unknown> {
  return Object.fromEntries(
    Object.entries(row)
      .filter(([column]) => !LOCAL_COLUMNS.has(column))
      .map(([column, value]) => [column, column.endsWith('_json') ? parsed(value) : value]),
  )
}

export function identitySignature({ period, records }: HistoryMonthSnapshot): string {
  return syncCanonicalJson([period?.sync_uid, records.map(({ sync_uid }) => sync_uid).sort()])
}

export function isSealedLocalMonth(period: StoredValues | null | undefined): boolean {
  return period?.snapshot_source === 'local' && period.sealed === 1
}

/** Both PCs come to the same answer; nothing when the user has to decide. */
export function chooseHistoryMonth(
  local: HistoryMonthSnapshot,
  incoming: HistoryMonthSnapshot,
): HistoryMonthSnapshot | undefined {
  if (local.hash === incoming.hash)
    return identitySignature(local) <= identitySignature(incoming) ? local : incoming
  // Even over a seal: whoever has seen the sealed month and changed it has cancelled its close.
  if (isClockNewer(incoming.clock, local.clock)) return incoming
  if (outranks(local, incoming)) return local
  const isUnknownHere = !local.period && !Object.keys(local.clock).length
  return outranks(incoming, local) || isUnknownHere ? incoming : undefined
}

/**
 * A month that was closed counts more than one filled in from the portal or a file. A school-hired
 * close leaves its month marked as filled in too, but nothing could bring its rows back.
 */
function outranks(a: HistoryMonthSnapshot, b: HistoryMonthSnapshot): boolean {
  return (
    isSealedLocalMonth(a.period) &&
    b.period?.snapshot_source === 'integrated' &&
    schoolHireClosesOf(b).every((batchId) => schoolHireClosesOf(a).includes(batchId))
  )
}

function schoolHireClosesOf({ records }: HistoryMonthSnapshot): string[] {
  const batchIds = distinct(records.map(({ batch_id }) => String(batch_id)))
  return batchIds.filter((batchId) => batchId.startsWith(SCHOOL_HIRE_CLOSE_BATCH_PREFIX))
}

/** A damaged text counts as it stands, or one such row would stop every sync. */
function parsed(value: unknown): unknown {
  try {
    return typeof value === 'string' ? JSON.parse(value) : value
  } catch {
    return value
  }
}
