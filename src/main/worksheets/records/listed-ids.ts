import type { Connection, SqlValue } from '../../app/database/index.ts'

let latest: { db: Connection; key: string; ids: number[] } | undefined

/**
 * Answers the ids that the query selects. Whoever turns the pages of a long search or sorted list
 * asks for the same ones each time, so the latest answer serves until anything in the database
 * changes.
 */
export function listIds(db: Connection, sql: string, parameters: readonly SqlValue[]): number[] {
  const state = db.get(`
    SELECT total_changes() AS ownChanges, data_version AS otherChanges
    FROM pragma_data_version`)
  const key = JSON.stringify([state, sql, parameters])
  if (latest?.db === db && latest.key === key) return latest.ids

  // One text, for a row of its own for each id would take longer than finding them.
  const list = db.get<{ ids: string }>(
    `SELECT json_group_array(id) AS ids FROM (${sql})`,
    parameters,
  )
  const ids: number[] = JSON.parse(list?.ids ?? '[]')
  // What another flow has written but not committed yet may vanish without a change being counted.
  latest = db.isInTransaction ? undefined : { db, key, ids }
  return ids
}
