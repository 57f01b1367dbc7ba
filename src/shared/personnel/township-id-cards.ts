/*
 * Plans identity card numbers for rows that lack one, going by name, without changing the rows.
 * One pass settles each row as a fill, an issue or neither, and the tallies are then taken from
 * those two lists. The set of numbers held in the table grows with each fill, so a number given to
 * an earlier row is a conflict for a later one.
 */
import { normalizeIdCardKey, normalizeNameKey } from '../identity.ts'
import { withoutBlanks } from '../text.ts'
import type { FieldRow } from './table.ts'

export interface TownshipIdCardIssue {
  name: string
  rowId: number
  reason: 'not-found' | 'duplicate' | 'conflict'
  /**
   * Distinct numbers found for the name; a duplicate caused by a namesake in the table shows 1
   * here.
   */
  matchedCount: number
}

export interface TownshipIdCardFill {
  updatedRows: number
  notFoundRows: number
  duplicateRows: number
  conflictRows: number
  issues: TownshipIdCardIssue[]
}

/**
 * Which rows of 乡镇补贴 get the one number that their name has elsewhere, and why others don't. Of two
 * people with one name in the table nobody can tell whose it is.
 */
export function planTownshipIdCards(
  rows: readonly FieldRow[],
  candidates: ReadonlyMap<string, ReadonlySet<string>>,
) {
  const rowsByName = Map.groupBy(rows, (row) => normalizeNameKey(row.姓名))
  const held = new Set(rows.map((row) => normalizeIdCardKey(row.身份证号)))
  const fills: { rowId: number; idCard: string }[] = []
  const issues: TownshipIdCardIssue[] = []

  for (const row of rows) {
    const name = withoutBlanks(row.姓名)
    const own = normalizeIdCardKey(row.身份证号)
    const found = [...(candidates.get(normalizeNameKey(name)) ?? [])]
    // Namesakes include rows that already hold a number, so one such row keeps an empty one from
    // being filled.
    const hasNamesake = rowsByName.get(normalizeNameKey(name))?.length !== 1
    const report = (reason: TownshipIdCardIssue['reason']) =>
      issues.push({ name, rowId: row.id, reason, matchedCount: found.length })

    // A row with its own number but no candidate goes on and is reported as not-found.
    if (!name || (found.length === 1 && found[0] === own)) continue
    if (found.length !== 1) report(found.length ? 'duplicate' : 'not-found')
    else if (!own && hasNamesake) report('duplicate')
    else if (own || held.has(found[0])) report('conflict')
    else {
      held.add(found[0])
      fills.push({ rowId: row.id, idCard: found[0] })
    }
  }

  const count = (reason: TownshipIdCardIssue['reason']) =>
    issues.filter((issue) => issue.reason === reason).length
  const result: TownshipIdCardFill = {
    updatedRows: fills.length,
    notFoundRows: count('not-found'),
    duplicateRows: count('duplicate'),
    conflictRows: count('conflict'),
    issues,
  }
  return { fills, result }
}
