import type { WorksheetRecordRow } from '../../shared/worksheets/worksheets.ts'

/** What to change in every selected record. */
export interface BatchChange {
  recordIds: number[]
  column: string
  /** Empty clears the column. */
  value: string
}

/** Of the records that the store knows by a number. */
export function idsOf(rows: readonly { id: unknown }[]): number[] {
  return rows.map(({ id }) => Number(id)).filter((id) => Number.isFinite(id) && id > 0)
}

/** The records as the page holds them now, without those it no longer has. */
export function asTheyAreNow(
  records: readonly WorksheetRecordRow[],
  page: readonly WorksheetRecordRow[],
): WorksheetRecordRow[] {
  const ids = new Set(records.map(({ id }) => id))
  const found = new Map(page.filter(({ id }) => ids.has(id)).map((row) => [row.id, row]))
  return records.flatMap(({ id }) => found.get(id) ?? [])
}
