/** What an import of a school-hired workbook would change. */

import { isRecord } from '../json.ts'
import type { TemporaryRowIssue } from './checks.ts'
import { copyLedgerRow } from './fields.ts'
import { temporaryPersonKey } from './people.ts'
import { computeTemporaryPayrollRowTotals, type TemporaryRowContent } from './row.ts'
import { TEMPORARY_TOTAL_KEYS } from './totals.ts'

export type PersonFieldValue = string | number | boolean | null

export interface TemporaryPersonDifference {
  name: string
  idCard: string
  kind: 'added' | 'changed' | 'removed'
  /** `field` is a path such as "earnings.backPay" or "totals.netPay". */
  changes: { field: string; before: PersonFieldValue; after: PersonFieldValue }[]
}

/** Counts and totals are those of the month after the import. */
export interface TemporaryImportPreview {
  previewId: string
  period: string
  unitName: string
  preparedBy: string
  existingVersion: number
  hasManualEdits: boolean
  sourceContentHash: string
  personDifferences: TemporaryPersonDifference[]
  existingPeopleCount: number
  rowCount: number
  peopleCount: number
  skippedBlankRows: number
  grossPay: number
  deductionTotal: number
  netPay: number
  employerTotal: number
  personalTax: number
  /** Each as name, "|" and identity number. */
  addedPeople: string[]
  removedPeople: string[]
  rowsWithoutIdCard: number
  warnings: string[]
  blockers: string[]
  issues: TemporaryRowIssue[]
}

export interface TemporaryImportConfirmation {
  previewId: string
  expectedVersion: number
  sourceContentHash: string
  confirmReplaceManualEdits?: boolean
}

export interface TemporaryImportResult {
  period: string
  importVersion: number
  rowCount: number
  peopleCount: number
  replacedVersion: number
}

/**
 * Pairs the rows before and after by person key and reports what differs. As the key is the
 * identity number or else the name, someone whose number is filled in for the first time shows up
 * as one removed and one added person.
 */
export function diffTemporaryPayrollPeople(
  rowsBefore: readonly TemporaryRowContent[],
  rowsAfter: readonly TemporaryRowContent[],
): TemporaryPersonDifference[] {
  // Lists, because people without a number may share a name.
  const unmatched = Map.groupBy(rowsBefore, (row) => temporaryPersonKey(row).key)
  const differences = rowsAfter.map((row) => {
    // Each earlier row is taken out of its group, so it is matched only once: with two earlier
    // namesakes and three later ones, the first two pair up in order and the third counts as
    // added.
    const before = unmatched.get(temporaryPersonKey(row).key)?.shift()
    return difference(row, before ? 'changed' : 'added', before, row)
  })
  // What was not taken out above has no counterpart among the later rows.
  for (const row of [...unmatched.values()].flat())
    differences.push(difference(row, 'removed', row))
  return differences.filter(({ changes }) => changes.length)
}

function difference(
  { name, idCard }: TemporaryRowContent,
  kind: TemporaryPersonDifference['kind'],
  rowBefore?: TemporaryRowContent,
  rowAfter?: TemporaryRowContent,
): TemporaryPersonDifference {
  // A missing side becomes an empty object, so its fields read as null below and the other side's
  // values are listed unless they are null too. An empty text differs from null and is listed.
  const [before, after] = [rowBefore, rowAfter].map((row) => (row ? flatten(row) : {}))
  const changes = Object.keys({ ...before, ...after })
    .map((field) => ({ field, before: before[field] ?? null, after: after[field] ?? null }))
    .filter((change) => change.before !== change.after)
  return { name, idCard, kind, changes }
}

/**
 * Turns one level of nesting into paths, so that two rows can be compared by plain equality: a
 * backPay of 50 within earnings becomes "earnings.backPay" with 50. The row index is left out, so
 * a changed position is no difference. Totals are computed afresh and read null while incomplete,
 * so a partial sum is not shown as a figure.
 */
function flatten(row: TemporaryRowContent): Record<string, PersonFieldValue> {
  const { rowIndex: _, ...members } = copyLedgerRow(row)
  const totals = computeTemporaryPayrollRowTotals(row)
  return Object.fromEntries([
    ...Object.entries(members).flatMap(([member, value]): unknown[][] =>
      isRecord(value)
        ? Object.entries(value).map(([key, inner]) => [`${member}.${key}`, inner])
        : [[member, value]],
    ),
    ...TEMPORARY_TOTAL_KEYS.map((key) => [
      `totals.${key}`,
      totals.complete[key] ? totals[key] : null,
    ]),
  ])
}
