/*
 * Writes the change log that the recycle bin restores from. Snapshots come either from rows in
 * memory, one insert each, or straight from a table in a single statement. Before a deletion is
 * logged, its operation batch is stamped with the id of this installation, so the batch must exist
 * by then.
 */
import { randomUUID } from 'node:crypto'
import {
  type Connection,
  columnNamesOf,
  insertRow,
  quoteIdentifier,
  type SqlValue,
  updateRow,
} from '../../app/database/index.ts'
import { getSetting, setSetting } from '../../app/settings/index.ts'

type RecordChangeAction =
  | 'delete'
  | 'clear'
  | 'wipe'
  | 'restore'
  | 'archive'
  | 'update'
  | 'cancel-archive'
  | 'period-advance'
  | 'period-restore'

interface ChangeTarget {
  batchId: number
  tableName: string
  /** For a table that is no worksheet a Chinese label, if any. */
  worksheetName?: string | null
  action: RecordChangeAction
}

/**
 * Only these actions stamp the batch, as only their rows can be restored.
 */
const DELETIONS: ReadonlySet<RecordChangeAction> = new Set(['delete', 'clear', 'wipe'])
const RECYCLE_ORIGIN_KEY = 'local.recycle-origin'

/** Keeps the rows as they are before a change; `afterValues` holds for every one of them. */
export function logRecordSnapshots(
  db: Connection,
  snapshots: ChangeTarget & { rows: readonly object[]; afterValues?: object },
) {
  const { rows, afterValues, ...target } = snapshots
  // Without rows there is nothing to restore, so the batch stays unstamped.
  if (rows.length && DELETIONS.has(target.action)) stampRestoreOrigin(db, target.batchId)
  for (const row of rows)
    insertRecordChange(db, {
      ...target,
      recordId: 'id' in row ? row.id : null,
      beforeValues: row,
      afterValues,
    })
}

/**
 * Keeps every row that matches the condition; call it before they are changed or deleted. The
 * database writes the snapshots itself: a cleared worksheet may hold many thousand rows.
 */
export function logTableSnapshot(
  db: Connection,
  snapshot: ChangeTarget & { whereSql?: string; params?: readonly SqlValue[] },
): number {
  const { batchId, tableName, worksheetName, action, whereSql = '1 = 1', params = [] } = snapshot
  // Shared by the count and the insert, so that both see the same rows.
  const source = `FROM ${quoteIdentifier(tableName)} WHERE ${whereSql}`
  const rowCount = Number(db.get(`SELECT COUNT(*) AS total ${source}`, params)?.total)
  // No match means no log entry and no stamp, and the missing batch of a deletion goes unnoticed
  // too.
  if (!rowCount) return 0

  if (DELETIONS.has(action)) stampRestoreOrigin(db, batchId)
  const columns = [...columnNamesOf(db, tableName)]
  // Gives the same kind of id as `insertRecordChange`: 0 and text without a number become NULL.
  const recordId = columns.includes('id')
    ? `CASE typeof(id) WHEN 'integer' THEN NULLIF(id, 0) END`
    : 'NULL'
  // Builds the arguments of json_object in pairs: the column's name as a bound value, then the
  // column itself. The bound values must keep the order of the placeholders: the four fixed ones,
  // the names, then those of the condition.
  const values = columns.map((column) => `?, ${quoteIdentifier(column)}`).join(', ')
  db.run(
    `
    INSERT INTO record_change_logs
      (batch_id, table_name, worksheet_name, action, record_id, before_values)
    SELECT ?, ?, ?, ?, ${recordId}, json_object(${values})
    ${source}`,
    [batchId, tableName, worksheetName, action, ...columns, ...params],
  )
  return rowCount
}

/**
 * Leaves the before or after column empty when that side is not given. An id that is missing, 0 or
 * no number is stored as null.
 */
export function insertRecordChange(
  db: Connection,
  change: ChangeTarget & { recordId: unknown; beforeValues?: object; afterValues?: object },
) {
  const { batchId, tableName, worksheetName, recordId, action, beforeValues, afterValues } = change
  insertRow(db, 'record_change_logs', {
    batch_id: batchId,
    table_name: tableName,
    worksheet_name: worksheetName,
    record_id: Number(recordId) || null,
    action,
    before_values: beforeValues && JSON.stringify(beforeValues),
    after_values: afterValues && JSON.stringify(afterValues),
  })
}

/** Names this installation: only the one that deleted rows may restore them. */
export function getRecycleOriginId(db: Connection, { create }: { create: boolean }) {
  // The id is made once, on the first deletion, and kept in the settings. Without `create` a
  // missing one is answered with undefined.
  const existing = getSetting(db, RECYCLE_ORIGIN_KEY)
  if (existing || !create) return existing || undefined
  const id = randomUUID()
  setSetting(db, RECYCLE_ORIGIN_KEY, id)
  return id
}

function stampRestoreOrigin(db: Connection, batchId: number) {
  const batch = db.get<{ meta: string | null }>(
    'SELECT meta_json AS meta FROM operation_batches WHERE id = ?',
    [batchId],
  )
  if (!batch) throw new Error('删除操作缺少留痕批次，已停止')
  const restoreOrigin = getRecycleOriginId(db, { create: true })
  // The stamp is added to the details already stored with the batch, which must survive.
  const meta = { ...JSON.parse(batch.meta ?? '{}'), restoreOrigin }
  updateRow(db, 'operation_batches', batchId, { meta_json: JSON.stringify(meta) })
}
