import { normalizeIdCardKey } from '../identity.ts'
import { toTrimmedText } from '../text.ts'
import type { WorksheetValue } from '../worksheets/worksheets.ts'

export const PERSONNEL_MASTER_WORKSHEET = '人事信息'

/** A worksheet as the personnel rules see it: its rows under the names of their fields. */
export interface FieldTable {
  name: string
  fields: readonly string[]
  /** Oldest first. */
  rows: readonly FieldRow[]
}

export interface FieldRow {
  id: number
  md_updated_at: string | null
  [fieldName: string]: WorksheetValue | undefined
}

/** The first of the names that the table has as a field. */
export function firstField({ fields }: Pick<FieldTable, 'fields'>, names: readonly string[]) {
  return names.find((name) => fields.includes(name))
}

export function cellText(row: FieldRow | undefined, field: string | undefined): string {
  return field ? toTrimmedText(row?.[field]) : ''
}

/** Of two rows of one person the later counts. */
export function rowsByIdCard(rows: readonly FieldRow[], field: string): Map<string, FieldRow> {
  const people = new Map(rows.map((row) => [normalizeIdCardKey(row[field]), row]))
  people.delete('')
  return people
}
