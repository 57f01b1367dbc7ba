/** Triggers mark the months that are written to, so that a sync never reads the others again. */

import {
  HISTORY_PERIODS,
  HISTORY_RECORDS,
  type HistoryMonthKey,
} from '../../../shared/sync/history-months.ts'
import type { Connection } from '../../app/database/index.ts'
import type { Trigger } from '../tables.ts'

const MARK_PREFIX = 'history-month.touched.'
const ROWS_OF_EVENTS = { INSERT: ['NEW'], UPDATE: ['OLD', 'NEW'], DELETE: ['OLD'] }

export function historyMonthMarkTriggers(): Trigger[] {
  return [HISTORY_PERIODS, HISTORY_RECORDS].flatMap((table) =>
    Object.entries(ROWS_OF_EVENTS).map(([event, rows]) => {
      const name = `sync_month_${event.toLowerCase()}_${table}`
      // A developer's copy of the database has no node, and must stay without any state.
      const sql = `CREATE TRIGGER ${name}
    AFTER ${event} ON ${table}
    WHEN EXISTS (SELECT 1 FROM sync_nodes)
    BEGIN
      ${rows.map((row) => markSql(table, row)).join('\n      ')}
    END`
      return { name, sql }
    }),
  )
}

/** The marked months; their marks are gone afterwards. */
export function takeTouchedMonths(db: Connection): HistoryMonthKey[] {
  return db
    .all<{ key: string }>(
      `DELETE FROM sync_local_state WHERE key GLOB '${MARK_PREFIX}*' RETURNING key`,
    )
    .map(({ key }) => {
      const [unit, year, month] = JSON.parse(key.slice(MARK_PREFIX.length))
      return { unit, year, month }
    })
}

function markSql(table: string, row: string): string {
  const month =
    table === HISTORY_PERIODS
      ? `json_array(${row}.unit_key, ${row}.year, ${row}.month) WHERE 1`
      : `json_array(unit_key, year, month) FROM ${HISTORY_PERIODS} WHERE id = ${row}.period_id`
  return `INSERT INTO sync_local_state (key) SELECT '${MARK_PREFIX}' || ${month}
      ON CONFLICT DO NOTHING;`
}
