/** What travels of a record, and the rules that need no database. */

import { syncCanonicalJson } from './canonical-json.ts'
import type { HistoryMonthSnapshot } from './history-months.ts'

export type StoredValues = Record<string, string | number | null>
export type SyncOperation = 'insert' | 'update' | 'delete'

export interface RecordIdentity {
  tableName: string
  syncUid: string
}

export interface RecordPayload {
  values: StoredValues
  /** Row ids differ between the PCs: a foreign key travels as the identity of its record. */
  references?: Record<string, RecordIdentity>
}

export interface SyncChange<Payload = RecordPayload | HistoryMonthPayload | null>
  extends RecordIdentity {
  nodeId: string
  sequence: number
  operation: SyncOperation
  baseRevision: number
  newRevision: number
  contentHash: string
  changedAt: string
  payload: Payload
}

export interface HistoryMonthPayload {
  historyMonth: HistoryMonthSnapshot
}

export type RecordChange = SyncChange<RecordPayload | null>
export type HistoryMonthChange = SyncChange<HistoryMonthPayload>

type Revised = RecordIdentity & Pick<SyncChange, 'sequence' | 'baseRevision'>

/** Each PC works it out from its own salary worksheets, and may be a step behind the other. */
const PERSONNEL_STATUS = '人员状态'
/** When and why each PC outdated a run, or superseded a school-hired version, is no difference. */
const INCIDENTAL_COLUMNS: ReadonlyMap<string, readonly string[]> = new Map([
  ['monthly_payroll_runs', ['outdated_at', 'outdated_reason']],
  ['temporary_payroll_periods', ['updated_at']],
])

export function isHistoryMonthChange(change: Partial<SyncChange>): change is HistoryMonthChange {
  return Boolean((change.payload as Partial<HistoryMonthPayload> | null)?.historyMonth)
}

export function syncChangeId(nodeId: string, sequence: number): string {
  return `${nodeId}#${sequence}`
}

export function recordKey({ tableName, syncUid }: RecordIdentity): string {
  return `${tableName}\n${syncUid}`
}

/** One change per record: its last one, reaching back to the revision before its first. */
export function compactChangeLog<Change extends Revised>(
  log: readonly Change[],
): { changes: Change[]; voidedSequences: number[] } {
  const latest = new Map<string, Change>()
  const voidedSequences: number[] = []
  for (const change of log.toSorted(bySequence)) {
    const earlier = latest.get(recordKey(change))
    if (earlier) voidedSequences.push(earlier.sequence)
    latest.set(recordKey(change), { ...change, baseRevision: (earlier ?? change).baseRevision })
  }
  return {
    changes: [...latest.values()].sort(bySequence),
    voidedSequences: voidedSequences.sort((a, b) => a - b),
  }
}

export function bySequence(a: { sequence: number }, b: { sequence: number }): number {
  return a.sequence - b.sequence
}

/** A record that this PC has never seen is no conflict. */
export function isRevisionConflict(change: Revised, localRevision: number | undefined): boolean {
  return localRevision !== undefined && localRevision !== change.baseRevision
}

/** `local` is absent when this PC has deleted the record. */
export function leavesRecordAsItIs(change: RecordChange, local: RecordPayload | undefined) {
  const { payload, tableName, operation } = change
  if (operation === 'delete') return !local
  if (!local || !payload?.values) return false
  const incidental = [PERSONNEL_STATUS, ...(INCIDENTAL_COLUMNS.get(tableName) ?? [])]
  return (
    Object.entries(payload.values).every(
      ([column, value]) => local.values[column] === value || incidental.includes(column),
    ) && syncCanonicalJson(payload.references) === syncCanonicalJson(local.references)
  )
}

/**
 * The given order, except that a change follows the ones that bring the records it refers to.
 * There is at most one change per record.
 */
export function orderChangesForApply(
  changes: readonly RecordChange[],
  existsLocally: (record: RecordIdentity) => boolean,
): RecordChange[] {
  const bringing = new Map(
    changes.filter(({ operation }) => operation !== 'delete').map((it) => [recordKey(it), it]),
  )
  const ordered = new Set<RecordChange>()
  const begun = new Set<RecordChange>()
  const visit = (change: RecordChange) => {
    if (ordered.has(change)) return
    if (begun.has(change)) throw new Error('同步变更存在循环关联，不能安全应用')
    begun.add(change)
    for (const reference of Object.values(change.payload?.references ?? {})) {
      const parent = bringing.get(recordKey(reference))
      if (parent && parent !== change && !existsLocally(reference)) visit(parent)
    }
    ordered.add(change)
  }
  changes.forEach(visit)
  return [...ordered]
}
