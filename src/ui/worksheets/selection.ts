/** What to change in every selected record. */
export interface BatchChange {
  recordIds: number[]
  column: string
  /** Empty clears the column. */
  value: string
}

/** Of the records that the store knows by a number. */
export function recordIds(rows: readonly { id: unknown }[]): number[] {
  return rows.map(({ id }) => Number(id)).filter((id) => Number.isFinite(id) && id > 0)
}
