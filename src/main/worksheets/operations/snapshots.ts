import { randomUUID } from 'node:crypto'
import type { Connection, Row, SqlValue } from '../../app/database/connection.ts'
import { getSetting, setSetting } from '../../app/settings/index.ts'
import { quoteIdentifier } from '../definitions/index.ts'

export type RecordChangeAction =
  | 'delete'
  | 'clear'
  | 'wipe'
  | 'restore'
  | 'archive'
  | 'update'
  | 'cancel-archive'
  | 'period-advance'
  | 'period-restore'

interface SnapshotTarget {
  batchId: number
  tableName: string
  worksheetName?: string | null
  action: RecordChangeAction
}

const DELETIONS: ReadonlySet<RecordChangeAction> = new Set(['delete', 'clear', 'wipe'])
const RECYCLE_ORIGIN_KEY = 'local.recycle-origin'

/** Keeps the given rows as they are before the change; `afterValues` holds for every one of them. */
export function logRecordSnapshots(
  db: Connection,
  snapshots: SnapshotTarget & { rows: readonly object[]; afterValues?: object },
) {
  const { batchId, tableName, worksheetName, action, rows, afterValues } = snapshots
  if (rows.length && DELETIONS.has(action)) stampRestoreOrigin(db, batchId)

  const after = afterValues && JSON.stringify(afterValues)
  for (const row of rows)
    db.run(
      `
      INSERT INTO record_change_logs
        (batch_id, table_name, worksheet_name, record_id, action, before_values, after_values)
      VALUES (?, ?, ?, ?, ?, ?, ?)`,
      [batchId, tableName, worksheetName, recordIdOf(row), action, JSON.stringify(row), after],
    )
}

/** Keeps every row that matches the condition; call it before they are changed or deleted. */
export function logTableSnapshot(
  db: Connection,
  snapshot: SnapshotTarget & { whereSql?: string; params?: readonly SqlValue[] },
): number {
  const { whereSql = '1 = 1', params, ...target } = snapshot
  const rows = db.all<Row>(
    `SELECT * FROM ${quoteIdentifier(target.tableName)} WHERE ${whereSql}`,
    params,
  )
  logRecordSnapshots(db, { ...target, rows })
  return rows.length
}

/** Names this installation: only the one that deleted rows may restore them. */
export function getRecycleOriginId(db: Connection, { create }: { create: boolean }) {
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
  const meta = {
    ...JSON.parse(batch.meta ?? '{}'),
    restoreOrigin: getRecycleOriginId(db, { create: true }),
  }
  db.run('UPDATE operation_batches SET meta_json = ? WHERE id = ?', [JSON.stringify(meta), batchId])
}

function recordIdOf(row: { id?: unknown }) {
  return Number(row.id) || null
}
