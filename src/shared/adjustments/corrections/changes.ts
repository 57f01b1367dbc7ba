/** What the three correcting tools share: they compare, the user ticks, they write. */

import { normalizeIdCardKey } from '../../identity.ts'
import type { Period } from '../../periods.ts'
import { isInFirstBatch } from '../active-changes.ts'

/** A worksheet's row under its column names. */
export type StoredRow = { id: number } & Record<string, string | number | null>

export type ChangeFlag = 'normal' | 'decrease' | 'zeroing'

export interface Change {
  /** Holds the whole difference and where it was found: a tick on stale data matches nothing. */
  key: string
  flag: ChangeFlag
}

export interface Ticked {
  selectedKeys: string[]
}

export interface NamedPerson {
  idCard: string
  name: string
}

export type CorrectionTool = 'salary-brief' | 'township-check' | 'retiree-housing'

/** The write that an undo would take back, where the tables have left its month. */
export interface WriteOfOtherMonth {
  period: Period
  rowCount: number
}

export interface RevertLastBatchResult {
  batchId: number
  restoredRows: number
  skippedRows: number
  message: string
}

export function flagOf(current: number, next: number): ChangeFlag {
  if (next >= current && next !== 0) return 'normal'
  return next === 0 ? 'zeroing' : 'decrease'
}

export function withKey<Keyed extends Change>(change: Keyed, ...circumstances: unknown[]): Keyed {
  return { ...change, key: JSON.stringify([change, ...circumstances]) }
}

/** The ticked ones among the fresh changes, and how many ticks found none. */
export function pickTicked<Keyed extends Change>(changes: readonly Keyed[], selectedKeys: unknown) {
  const keys = new Set(Array.isArray(selectedKeys) ? selectedKeys.map(String) : [])
  const ticked = changes.filter(({ key }) => keys.has(key))
  return { ticked, staleCount: keys.size - ticked.length }
}

export interface TickedList {
  changes: readonly Change[]
  ticked: ReadonlySet<Change>
}

/**
 * The ticks on a list that has been compared again: what stood on the last one keeps the user's
 * choice, and of what is new all but the changes that lower somebody's pay are ticked.
 */
export function tickedAfresh<Row extends Change>(
  changes: readonly Row[],
  last: TickedList | undefined,
): Set<Row> {
  const choices = new Map(last?.changes.map((change) => [change.key, last.ticked.has(change)]))
  return new Set(changes.filter(({ key, flag }) => choices.get(key) ?? flag === 'normal'))
}

export function staleMessages(staleCount: number, unit: '人' | '项'): string[] {
  return staleCount
    ? [`${staleCount} ${unit}勾选的内容已变化或差异已消失，未写入，请重新预览确认`]
    : []
}

export function groupByIdCard<Row extends Record<string, unknown>>(
  rows: readonly Row[],
  column: string,
) {
  const groups = Map.groupBy(rows, (row) => normalizeIdCardKey(row[column]))
  groups.delete('')
  return groups
}

/** The rows of 在职工资 in batch 001, by person. */
export function groupFirstBatch(rows: readonly StoredRow[]) {
  return groupByIdCard(rows.filter(isInFirstBatch), '证件号码')
}
