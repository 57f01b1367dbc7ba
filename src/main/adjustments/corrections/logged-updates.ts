/** A tool's write is one operation batch; its undo takes them back from the newest on. */

import type {
  CorrectionTool,
  RevertLastBatchResult,
  StoredRow,
  WriteOfOtherMonth,
} from '../../../shared/adjustments/corrections/changes.ts'
import { parseJsonRecord } from '../../../shared/json.ts'
import { readExactPeriod, samePeriod } from '../../../shared/periods.ts'
import { toTrimmedText } from '../../../shared/text.ts'
import { now } from '../../app/clock.ts'
import { type Connection, updateRow } from '../../app/database/index.ts'
import { getWorksheetByName, tableNameOf } from '../../worksheets/definitions/index.ts'
import { insertOperationBatch, logRecordSnapshots } from '../../worksheets/operations/index.ts'
import {
  findSalaryTablesPeriod,
  outdateRunsForTouchedSalaryRows,
  recomputeSalaryTotalsForUpdate,
} from '../../worksheets/salary/index.ts'

type Values = Record<string, string | number | null>

export interface LoggedWorksheetUpdate {
  worksheetName: string
  /** As read in the same transaction. */
  row: StoredRow
  /**
   * The undo compares and restores exactly these columns, so a column that is written but not
   * listed here would not be taken back.
   */
  after: Values
}

const TOOLS: Record<CorrectionTool, { reason: string; emptyMessage: string }> = {
  'salary-brief': { reason: '撤销调资简表写入', emptyMessage: '没有可撤销的调资写入' },
  'township-check': { reason: '撤销乡镇补贴核对写入', emptyMessage: '没有可撤销的乡镇补贴写入' },
  'retiree-housing': { reason: '撤销退休房补调整', emptyMessage: '没有可撤销的房补调整' },
}

/** Answers the batch's id, or 0 when there is nothing to write. */
export function applyLoggedWorksheetUpdates(
  db: Connection,
  tool: CorrectionTool,
  { targetName, reason, meta }: { targetName: string; reason: string; meta: object },
  updates: readonly LoggedWorksheetUpdate[],
): number {
  if (!updates.length) return 0
  // The version mark in `meta` tells findLastBatch that this batch comes from the time when undo
  // records name their source by `sync_uid`.
  const batchId = insertOperationBatch(db, {
    kind: `${tool}.apply`,
    targetType: 'worksheet',
    targetName,
    reason,
    meta: { ...meta, loggedUndoIdentityVersion: 1 },
  })
  // The row as read is logged as the earlier state, then written.
  for (const update of updates) {
    const { worksheetName, row, after } = update
    // Without the totals: with them, any later edit of the row would block its undo.
    logRecordSnapshots(db, {
      batchId,
      tableName: worksheetName,
      worksheetName,
      action: 'update',
      rows: [row],
      afterValues: after,
    })
    writeRow(db, update)
  }
  return batchId
}

/** Rows and batches go by `sync_uid`, so that either PC of a pair can undo what the other wrote. */
export function revertLastLoggedBatch(db: Connection, tool: CorrectionTool): RevertLastBatchResult {
  const batch = findLastBatch(db, tool)
  const logs = readLoggedRows(db, batch.id)
  // Checked for the whole batch before anything is written: a single row without an identity
  // refuses the undo entirely.
  if (logs.some(({ before }) => !toTrimmedText(before.sync_uid)))
    throw new Error('这批旧操作缺少可靠的记录身份，不能按本机行号自动撤销，请人工核对')

  // The undo is a batch of its own that names its source. This entry is what marks the source as
  // reverted, even if rows are skipped below.
  insertOperationBatch(db, {
    kind: `${tool}.revert`,
    targetType: 'operation-batch',
    targetName: String(batch.id),
    reason: TOOLS[tool].reason,
    meta: { sourceBatchSyncUid: batch.syncUid },
  })
  let restoredRows = 0
  // Newest first, so a row written twice in one batch goes back step by step: after 1 to 2 to 3,
  // the 3 is returned to 2 and then the 2 to 1.
  for (const { worksheetName, before, after } of logs) {
    const table = tableNameOf(getWorksheetByName(worksheetName))
    const [row, second] = db.all<StoredRow>(`SELECT * FROM ${table} WHERE sync_uid = ?`, [
      before.sync_uid,
    ])
    const columns = Object.keys(after)
    // A row is skipped if it is gone, if its `sync_uid` is not unique, or if a written column has
    // changed since. Values are compared as text with null equal to an empty string, so 100 and
    // '100' agree. Edits in other columns do not matter.
    if (
      !row ||
      second ||
      columns.some((column) => String(row[column] ?? '') !== String(after[column] ?? ''))
    )
      continue
    writeRow(db, {
      worksheetName,
      row,
      after: Object.fromEntries(columns.map((column) => [column, before[column] ?? null])),
    })
    restoredRows++
  }

  const skippedRows = logs.length - restoredRows
  const skipped = skippedRows ? `；${skippedRows} 行写入后又被修改过，未恢复，请人工核对` : ''
  return {
    batchId: batch.id,
    restoredRows,
    skippedRows,
    message: `已撤销 ${restoredRows} 行${skipped}`,
  }
}

/**
 * The period comes from the first logged row that has a readable year and month; personnel rows,
 * for instance, may have none. The count still covers all rows of the batch. If no batch is left
 * to undo, findLastBatch throws here too.
 */
export function findWriteOfOtherMonth(
  db: Connection,
  tool: CorrectionTool,
): WriteOfOtherMonth | null {
  const logs = readLoggedRows(db, findLastBatch(db, tool).id)
  const [period] = logs.flatMap(({ before }) => readExactPeriod(before.业务年度, before.月份) ?? [])
  const current = findSalaryTablesPeriod()
  return period && current && !samePeriod(period, current)
    ? { period, rowCount: logs.length }
    : null
}

/** The last written first. */
function readLoggedRows(db: Connection, batchId: number) {
  return db
    .all<{ worksheetName: string; before: string; after: string }>(
      `
      SELECT table_name AS worksheetName, before_values AS "before", after_values AS "after"
      FROM record_change_logs
      WHERE batch_id = ?
      ORDER BY id DESC`,
      [batchId],
    )
    .map((log) => ({
      ...log,
      before: parseBatchLogJson(log.before),
      after: parseBatchLogJson(log.after),
    }))
}

function findLastBatch(db: Connection, tool: CorrectionTool) {
  const batchesOf = (kind: string) =>
    db
      .all<{ id: number; syncUid: string | null; meta: string | null }>(
        `
        SELECT id, sync_uid AS syncUid, meta_json AS meta
        FROM operation_batches
        WHERE kind = ?
        ORDER BY id DESC`,
        [kind],
      )
      .map(({ id, syncUid, meta }) => ({
        id,
        syncUid: toTrimmedText(syncUid),
        meta: parseBatchLogJson(meta),
      }))

  // An undo record without a source leaves an empty string in this set, which is tested below.
  const reverted = new Set(
    batchesOf(`${tool}.revert`).map(({ meta }) => toTrimmedText(meta.sourceBatchSyncUid)),
  )
  // An apply batch without a `sync_uid` is picked as well, so that it is refused by the next check
  // and not passed over in favour of an older batch.
  const batch = batchesOf(`${tool}.apply`).find(({ syncUid }) => !syncUid || !reverted.has(syncUid))
  if (!batch) throw new Error(TOOLS[tool].emptyMessage)
  if (!batch.syncUid) throw new Error('这批旧操作缺少可靠的批次身份，不能自动撤销，请人工核对')
  // An undo record without a source could belong to any older batch. Only batches with the version
  // mark are exempt, since their undo names them.
  if (reverted.has('') && batch.meta.loggedUndoIdentityVersion !== 1)
    throw new Error(
      '旧撤销记录缺少来源批次的稳定身份，无法确认这批旧写入是否已撤销；已停止自动撤销，请人工核对',
    )
  return batch
}

/**
 * Used for both write and undo, so either way the runs concerned are outdated and the totals
 * recomputed before the row is stored. `changes` is a copy, which keeps the time stamp out of the
 * caller's `after`.
 */
function writeRow(db: Connection, { worksheetName, row, after }: LoggedWorksheetUpdate) {
  const worksheet = getWorksheetByName(worksheetName)
  const changes = { ...after, md_updated_at: now().toISOString() }
  outdateRunsForTouchedSalaryRows(db, worksheet, 'id = ?', [row.id])
  recomputeSalaryTotalsForUpdate(db, worksheet, row.id, changes)
  updateRow(db, worksheetName, row.id, changes)
}

/**
 * Empty or unreadable text becomes an empty record. As an earlier state it has no `sync_uid`, so
 * the undo refuses the batch.
 */
function parseBatchLogJson(text: string | null): Values {
  return (parseJsonRecord(text) ?? {}) as Values
}
