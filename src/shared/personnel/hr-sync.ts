/** What a source worksheet would change in 人事信息, and the check of what the user confirmed. */

import { normalizeIdCardKey } from '../identity.ts'

export interface HrSyncChange {
  /** Of 人事信息. */
  fieldName: string
  sourceFieldName?: string
  currentValue: string
  nextValue: string
}

/** One person's changes. */
export interface HrSyncDiff {
  idCard: string
  name: string
  sourceRecordId?: number
  /** In place of `sourceRecordId` for 乡镇补贴. */
  townshipRecordId?: number
  masterRecordId?: number
  /** Absent means update. */
  action?: 'insert' | 'update'
  changes: HrSyncChange[]
}

export interface HrSyncPreview {
  sourceRows: number
  masterRows: number
  comparedFields?: string[]
  updatableRows: number
  insertRows: number
  updateRows: number
  missingIdCardRows: number
  missingLookupRows?: number
  diffs: HrSyncDiff[]
}

export interface TownshipSyncPreview {
  sourceRows: number
  matchedRows: number
  missingMasterRows: number
  updatableRows: number
  diffs: HrSyncDiff[]
}

export interface HrSyncConfirmedChange {
  sourceRecordId?: number
  masterRecordId?: number
  idCard: string
  name: string
  action: 'insert' | 'update'
  fieldName: string
  currentValue: string
  nextValue: string
}

export interface HrSyncResult {
  insertedRows: number
  updatedRows: number
  affectedRows: number
}

const CONFIRMED_MEMBERS = ['masterRecordId', 'name', 'action', 'currentValue', 'nextValue'] as const

/** One entry for each changed field of each person, as the user confirms them. */
export function flattenHrSyncDiffs(diffs: readonly HrSyncDiff[]): HrSyncConfirmedChange[] {
  return diffs.flatMap((diff) => diff.changes.map((change) => toConfirmedChange(diff, change)))
}

/** The fresh differences reduced to the confirmed ones, each of which must still be just so. */
export function confirmHrSyncSelection(
  diffs: readonly HrSyncDiff[],
  confirmed: readonly HrSyncConfirmedChange[],
): HrSyncDiff[] {
  if (!Array.isArray(confirmed)) throw new Error('缺少人事同步预览，请重新预览后确认。')
  const wanted = new Map<string, HrSyncConfirmedChange>()
  for (const change of confirmed) {
    if (typeof change?.idCard !== 'string' || typeof change.fieldName !== 'string')
      throw hrSyncStaleError()
    wanted.set(hrSyncChangeKey({ ...change, idCard: normalizeIdCardKey(change.idCard) }), change)
  }

  const isConfirmed = (fresh: HrSyncConfirmedChange) => {
    const change = wanted.get(hrSyncChangeKey(fresh))
    return change && CONFIRMED_MEMBERS.every((member) => change[member] === fresh[member])
  }
  const kept = diffs
    .map((diff) => ({
      ...diff,
      changes: diff.changes.filter((change) => isConfirmed(toConfirmedChange(diff, change))),
    }))
    .filter(({ changes }) => changes.length)
  // Also when a change was sent twice.
  if (kept.reduce((count, { changes }) => count + changes.length, 0) !== confirmed.length)
    throw hrSyncStaleError()
  return kept
}

function toConfirmedChange(diff: HrSyncDiff, change: HrSyncChange): HrSyncConfirmedChange {
  return {
    sourceRecordId: diff.sourceRecordId ?? diff.townshipRecordId,
    masterRecordId: diff.masterRecordId,
    idCard: diff.idCard,
    name: diff.name,
    action: diff.action ?? 'update',
    fieldName: change.fieldName,
    currentValue: change.currentValue,
    nextValue: change.nextValue,
  }
}

function hrSyncChangeKey({ sourceRecordId, idCard, fieldName }: HrSyncConfirmedChange): string {
  return JSON.stringify([sourceRecordId ?? null, idCard, fieldName])
}

function hrSyncStaleError() {
  return new Error('人事同步预览后来源或目标数据已变化，本次未写入。请重新预览并确认。')
}
