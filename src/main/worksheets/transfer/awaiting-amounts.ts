import { parseJsonRecord } from '../../../shared/json.ts'
import { parseNumberLoose } from '../../../shared/money.ts'
import { toTrimmedText } from '../../../shared/text.ts'
import type { Connection, Row } from '../../app/database/index.ts'

export const TRANSFER = 'worksheet.retire-active-employee'

/**
 * The rows of 退休工资 that a transfer made, all at 0, and that nobody has changed since. What the
 * other PC has changed shows in the amounts alone: times of change stay on their PC.
 */
export function listRowsAwaitingAmounts(db: Connection): Set<number> {
  const made = db
    .all<{ meta: string | null }>(
      'SELECT meta_json AS meta FROM operation_batches WHERE kind = ?',
      [TRANSFER],
    )
    .flatMap(({ meta }) => parseJsonRecord(meta)?.insertedRetiredSyncUids ?? [])
  const rows = db.all<Row & { id: number }>(
    `
    SELECT id, sync_uid, md_created_at, md_updated_at, 应发工资小计
    FROM 退休工资
    WHERE sync_uid IN (SELECT value FROM json_each(?))`,
    [JSON.stringify(made)],
  )
  const unpaid = rows.filter((row) => !parseNumberLoose(row.应发工资小计))
  return new Set(unpaid.filter((row) => isUnchanged(db, row)).map(({ id }) => id))
}

/** The month close and its cancel also stamp a row, though they only move it to another month. */
export function isUnchanged(db: Connection, { sync_uid, md_created_at, md_updated_at }: Row) {
  let updatedAt = md_updated_at
  while (toTrimmedText(updatedAt) !== toTrimmedText(md_created_at)) {
    const move = db.get(
      `
      SELECT before_values ->> 'md_updated_at' AS updatedAt
      FROM record_change_logs
      WHERE table_name = '退休工资'
        AND action IN ('period-advance', 'period-restore')
        AND before_values ->> 'sync_uid' = ?
        AND after_values ->> 'md_updated_at' = ?
        AND before_values ->> 'md_updated_at' < ?`,
      [sync_uid, updatedAt, updatedAt],
    )
    if (!move) return false
    updatedAt = move.updatedAt
  }
  return true
}
