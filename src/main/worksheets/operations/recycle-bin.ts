/*
 * Lists the operations that deleted rows and puts such rows back from their JSON snapshots. A
 * restore runs in one transaction: it reads the snapshots of the batch, checks the installation
 * and the salary month, then tries record by record, so that one conflict does not hold up the
 * others. Each record ends in an outcome that is counted and perhaps explained; a restored row is
 * also logged under a new batch, and the payroll runs it touches are outdated. The snapshots
 * themselves stay, so a batch can be restored again and then meets its own rows as conflicts.
 */
import { normalizeIdCardKey } from '../../../shared/identity.ts'
import { parseJsonRecord } from '../../../shared/json.ts'
import { messageOf } from '../../../shared/text.ts'
import { isSalaryWorksheetName } from '../../../shared/worksheets/personnel.ts'
import type {
  RecycleBinBatch,
  RecycleRestoreResult,
} from '../../../shared/worksheets/recycle-bin.ts'
import {
  type Connection,
  columnNamesOf,
  insertRow,
  quoteIdentifier,
  type Row,
  transact,
} from '../../app/database/index.ts'
import { getWorksheetByName } from '../definitions/index.ts'
import {
  listIdCards,
  listPayRows,
  payKeyOf,
  refreshAllPersonnelStatuses,
} from '../identity/index.ts'
import { outdateRestoredRuns, outdateRunsForTouchedSalaryRows } from '../salary/index.ts'
import { insertOperationBatch } from './batches.ts'
import { assertRecycleSnapshotMatchesCurrentPeriod } from './recycle-period.ts'
import { getRecycleOriginId, insertRecordChange } from './snapshots.ts'

/**
 * One log entry of a deletion. `beforeValues` is the JSON text of the whole row; `recordId` is
 * null where the row had no usable id.
 */
interface DeletedRecord {
  logId: number
  tableName: string
  worksheetName: string | null
  recordId: number | null
  beforeValues: string
}

/**
 * What became of one record. `kind` is also the first part of a counter's name in the result,
 * 'conflict' for `conflictRows`, so a new kind needs a counter to match.
 */
interface Outcome {
  kind: 'restored' | 'skipped' | 'conflict' | 'failed'
  message?: string
  /** The row as it stands in the table again. */
  row?: Row
}

/** Nobody is paid as both; an import refuses it too. */
const OPPOSITES = new Map([
  ['在职工资', '退休工资'],
  ['退休工资', '在职工资'],
])

/**
 * Shared by the listing and the restore, so that a listed batch has records to bring back. Updates
 * keep their earlier values too, but their rows were not deleted.
 */
const IS_RESTORABLE = `action IN ('delete', 'clear', 'wipe') AND before_values IS NOT NULL`
const MOST_BATCHES = 500
/**
 * Limits the explanations only; the counters go on beyond it.
 */
const MOST_MESSAGES = 12

/** The newest operations that deleted rows, those already restored among them. */
export function listRecycleBinBatches(db: Connection, limit?: number): RecycleBinBatch[] {
  // Begins at FROM so that it serves both the count and the EXISTS test. It refers to the batch of
  // the outer query.
  const deletedRecords = `
    FROM record_change_logs
    WHERE batch_id = operation_batches.id AND ${IS_RESTORABLE}`
  // The id decides between batches with the same time, which keeps the order stable.
  return db.all<RecycleBinBatch>(
    `
    SELECT id, kind, target_type AS targetType, target_name AS targetName, reason,
      (SELECT COUNT(*) ${deletedRecords}) AS recordCount,
      COALESCE(created_at, '') AS createdAt
    FROM operation_batches
    WHERE EXISTS (SELECT 1 ${deletedRecords})
    ORDER BY created_at DESC, id DESC
    LIMIT ?`,
    [clampRecycleListLimit(limit)],
  )
}

/** Brings back the deleted rows whose place is still free; nothing is overwritten. */
export async function restoreRecycleBinBatch(batchId: number): Promise<RecycleRestoreResult> {
  // The checks throw before anything is written. An empty batch is answered first, so an unknown
  // id gets a message instead of a complaint about its origin.
  const result = await transact((db) => {
    const records = readDeletedRecords(db, batchId)
    if (!records.length) return emptyResult(batchId, ['该批次没有可恢复的删除快照'])
    assertDeletedHere(db, batchId)
    assertRecycleSnapshotMatchesCurrentPeriod(batchId, records)
    return restoreRecords(db, batchId, records)
  })
  // Runs once the transaction is over, and only if rows came back, since otherwise nobody's status
  // can have changed through it.
  if (result.restoredRows) await refreshAllPersonnelStatuses()
  return result
}

function restoreRecords(db: Connection, batchId: number, records: DeletedRecord[]) {
  const result = emptyResult(batchId)
  // Written before the first attempt because the log entries need its id. It therefore exists even
  // if every record turns out to be a conflict.
  const restoreBatchId = insertOperationBatch(db, {
    kind: 'recycle-bin.restore-batch',
    targetType: 'operation-batch',
    targetName: String(batchId),
    reason: '从回收站恢复删除记录',
    meta: { sourceBatchId: batchId },
  })
  // Of a batch that deleted both tables, everybody comes back as they were.
  const listed = new Map(Array.from(OPPOSITES.keys(), (name) => [name, listIdCards(db, name)]))
  // Grouped so that the columns and the pay rows are read once per table and not once per record.
  for (const [tableName, recordsOfTable] of Map.groupBy(records, (record) => record.tableName)) {
    const columns = columnNamesOf(db, tableName)
    // Holds the rows that stood in the table before this loop; those it restores are not added.
    const paid = listPayRows(db, tableName)
    const restoredIds: number[] = []
    for (const record of recordsOfTable) {
      // The opposite worksheet is asked first, as the second function already inserts the row.
      const { kind, message, row } =
        findOppositePay(record, listed) ?? restoreChangeLogRow(db, columns, paid, record)
      result[`${kind}Rows`]++
      if (message && result.messages.length < MOST_MESSAGES) result.messages.push(message)
      if (!row) continue
      logRestoredRow(db, restoreBatchId, batchId, record, row)
      if (record.recordId) restoredIds.push(record.recordId)
    }
    if (tableName === 'monthly_payroll_runs') outdateRestoredRuns(db, restoredIds, batchId)
    // Must follow the inserts: the runs are found through the ids of rows that stand in the table
    // again.
    outdateRunsOfRestoredRows(db, recordsOfTable[0]?.worksheetName, restoredIds)
  }
  if (!result.messages.length) result.messages.push(`已恢复 ${result.restoredRows} 行`)
  return result
}

/**
 * Answers undefined when nothing speaks against the row. A table outside the pair has no opposite,
 * so the lookup under '' finds no list and the record passes.
 */
function findOppositePay(
  { tableName, beforeValues }: DeletedRecord,
  listed: ReadonlyMap<string, ReadonlySet<string>>,
): Outcome | undefined {
  const opposite = OPPOSITES.get(tableName) ?? ''
  const { 证件号码: idCard, 姓名: name } = parseJsonRecord(beforeValues) ?? {}
  if (!listed.get(opposite)?.has(normalizeIdCardKey(idCard))) return undefined
  return {
    kind: 'conflict',
    message: `${name || idCard} 已在「${opposite}」中，${tableName}的这一行没有恢复，以免两处都发工资`,
  }
}

/**
 * Tries one record, cheapest reasons first: no data, no table, id taken, no column in common,
 * already paid. Only then does it insert, and an error that leaves the transaction open becomes an
 * outcome, so the caller can go on with the next record.
 */
function restoreChangeLogRow(
  db: Connection,
  columns: ReadonlySet<string>,
  paid: ReadonlyMap<string, Row[]>,
  { logId, tableName, recordId, beforeValues }: DeletedRecord,
): Outcome {
  const values = (parseJsonRecord(beforeValues) ?? {}) as Row
  if (!Object.keys(values).length)
    return { kind: 'skipped', message: `日志 ${logId} 没有可恢复的数据` }
  // An empty set of columns is the sign that the table does not exist.
  if (!columns.size) return { kind: 'skipped', message: `表 ${tableName} 不存在，已跳过` }

  // The snapshot's own id goes before the one in the log. It is written back to the values below,
  // so that the row returns under its old id and other records that name it fit again.
  const id = values.id ?? recordId
  if (columns.has('id') && id !== null && id !== '') {
    if (db.get(`SELECT 1 FROM ${quoteIdentifier(tableName)} WHERE id = ?`, [id]))
      return { kind: 'conflict', message: `${tableName} 原记录 ${id} 已存在，未覆盖` }
    values.id = id
  }
  const row: Row = {}
  // The table may have changed since the deletion. A field without a column is dropped, and a
  // column missing from the snapshot is left to the database: {id: 9, 旧字段: 1} becomes {id: 9}.
  for (const column of columns) if (Object.hasOwn(values, column)) row[column] = values[column]
  if (!Object.keys(row).length)
    return { kind: 'skipped', message: `日志 ${logId} 没有匹配当前表结构的字段` }

  const conflict: Outcome = {
    kind: 'conflict',
    message: `${tableName} 原记录 ${id || logId} 触发唯一约束，未恢复`,
  }
  // Finds the same person and pay batch even if written in another way, which a unique constraint
  // on the stored text would let through.
  if (paid.has(payKeyOf(row))) return conflict
  try {
    insertRow(db, tableName, row)
    return { kind: 'restored', row }
  } catch (error) {
    // A full disk ends the whole transaction, not only this row.
    if (!db.isInTransaction) throw error
    return isUniqueConstraintError(error)
      ? conflict
      : { kind: 'failed', message: `${tableName} 日志 ${logId} 恢复失败：${messageOf(error)}` }
  }
}

/**
 * Notes which log entry and batch the row came from, with the values actually written. There are
 * no earlier values, as the row was absent before.
 */
function logRestoredRow(
  db: Connection,
  restoreBatchId: number,
  sourceBatchId: number,
  { logId, tableName, worksheetName, recordId }: DeletedRecord,
  row: Row,
) {
  insertRecordChange(db, {
    batchId: restoreBatchId,
    tableName,
    worksheetName,
    recordId: row.id ?? recordId,
    action: 'restore',
    afterValues: { sourceChangeLogId: logId, sourceBatchId, values: row },
  })
}

/**
 * Does nothing for tables that are no salary worksheet. The ids travel as one JSON array, '[1,2]'
 * for two rows, so their number does not change the SQL.
 */
function outdateRunsOfRestoredRows(
  db: Connection,
  worksheetName: string | null | undefined,
  ids: readonly number[],
) {
  if (!worksheetName || !isSalaryWorksheetName(worksheetName)) return
  outdateRunsForTouchedSalaryRows(
    db,
    getWorksheetByName(worksheetName),
    'id IN (SELECT value FROM json_each(?))',
    [JSON.stringify(ids)],
  )
}

/** Another PC's rows, or those of a batch that must be reverted as a whole, are not restored here. */
function assertDeletedHere(db: Connection, batchId: number) {
  const batch = db.get<{ meta: string | null }>(
    'SELECT meta_json AS meta FROM operation_batches WHERE id = ?',
    [batchId],
  )
  const { restoreOrigin } = parseJsonRecord(batch?.meta) ?? {}
  // Only looks the origin up: creating one during a check would name an installation that has
  // deleted nothing. A batch without a stamp is refused as well.
  if (!restoreOrigin || restoreOrigin !== getRecycleOriginId(db, { create: false }))
    throw new Error(
      '请在执行删除的原实例恢复；旧批次缺少可靠的原实例标记，不能自动恢复，请保留快照交由维护核对',
    )
}

/**
 * Sorted by table and then by log id, so that the rows of a table return in the order in which
 * they were logged.
 */
function readDeletedRecords(db: Connection, batchId: number): DeletedRecord[] {
  return db.all<DeletedRecord>(
    `
    SELECT id AS logId, table_name AS tableName, worksheet_name AS worksheetName,
      record_id AS recordId, before_values AS beforeValues
    FROM record_change_logs
    WHERE batch_id = ? AND ${IS_RESTORABLE}
    ORDER BY table_name, id`,
    [batchId],
  )
}

function emptyResult(batchId: number, messages: string[] = []): RecycleRestoreResult {
  return { batchId, restoredRows: 0, skippedRows: 0, conflictRows: 0, failedRows: 0, messages }
}

/**
 * NaN fails the comparison as 0 and negative numbers do, so undefined, 0 and -5 all give 100.
 * Otherwise 3.7 gives 3 and 1000 gives 500.
 */
function clampRecycleListLimit(limit: unknown): number {
  const count = Math.trunc(Number(limit))
  return count > 0 ? Math.min(count, MOST_BATCHES) : 100
}

/**
 * Judged by the text of the message, so it depends on the wording of the database driver.
 */
function isUniqueConstraintError(error: unknown): boolean {
  return /SQLITE_CONSTRAINT|UNIQUE constraint|PRIMARY KEY/i.test(messageOf(error))
}
