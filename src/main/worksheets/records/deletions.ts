/*
 * Deletes one record, several or a whole worksheet, all through the same removal, which logs
 * snapshots before it deletes. Each caller wraps it in a transaction, so that log and deletion
 * succeed or fail together, and refreshes the personnel statuses afterwards. The operation it
 * passes names the kind and reason that the recycle bin lists.
 */
import type {
  WorksheetDefinition,
  WorksheetWriteResult,
} from '../../../shared/worksheets/worksheets.ts'
import { type Connection, countRows, transact } from '../../app/database/index.ts'
import { getWorksheetById, tableNameOf } from '../definitions/index.ts'
import { insertOperationBatch, logTableSnapshot, type OperationBatch } from '../operations/index.ts'
import { outdateRunsForTouchedSalaryRows } from '../salary/index.ts'
import { refreshStatusesAfterRecordWrite } from './statuses.ts'

export async function deleteWorksheetRecord(
  worksheetId: string,
  recordId: number,
): Promise<WorksheetWriteResult> {
  const worksheet = getWorksheetById(worksheetId)
  const deletedRows = await transact((db) => {
    // Read before the removal, because the status refresh needs to know whose row is gone.
    const rows = db.all(`SELECT * FROM ${tableNameOf(worksheet)} WHERE id = ?`, [recordId])
    removeRows(db, worksheet, [recordId], {
      kind: 'worksheet.delete-record',
      reason: '手动删除单条记录',
      meta: { worksheetId, recordId },
    })
    return rows
  })
  await refreshStatusesAfterRecordWrite(worksheet, deletedRows)
  return { worksheetId, worksheetName: worksheet.name, affectedRows: 1 }
}

export async function deleteWorksheetRecords(
  worksheetId: string,
  recordIds: number[],
): Promise<WorksheetWriteResult> {
  const worksheet = getWorksheetById(worksheetId)
  // An empty selection opens no transaction and leaves no empty batch behind.
  if (recordIds.length) {
    await transact((db) =>
      removeRows(db, worksheet, recordIds, {
        kind: 'worksheet.delete-records',
        reason: '手动批量删除记录',
        meta: { worksheetId, recordIds },
      }),
    )
    // Called without rows, unlike the deletion of a single record, which names the row it removed.
    await refreshStatusesAfterRecordWrite(worksheet)
  }
  return { worksheetId, worksheetName: worksheet.name, affectedRows: recordIds.length }
}

export async function clearWorksheet(worksheetId: string): Promise<WorksheetWriteResult> {
  const worksheet = getWorksheetById(worksheetId)
  const total = await transact((db) => {
    // Counted first, as both the batch details and the answer need the number of rows before the
    // clearing.
    const total = countRows(db, worksheet.name)
    removeRows(db, worksheet, 'all', {
      kind: 'worksheet.clear',
      reason: '手动清空工作表',
      meta: { worksheetId, total },
    })
    return total
  })
  await refreshStatusesAfterRecordWrite(worksheet)
  return { worksheetId, worksheetName: worksheet.name, affectedRows: total }
}

/** Deletes rows in a way that the recycle bin can undo; answers the id of the operation batch. */
export function removeRows(
  db: Connection,
  worksheet: WorksheetDefinition,
  recordIds: readonly number[] | 'all',
  operation: OperationBatch,
): number {
  // Kept apart from the column name because it is used twice, for `id` here and for `record_id` in
  // the import rows. The ids [1, 2] are bound as the single text '[1,2]'; clearing binds nothing.
  const isRemoved = recordIds === 'all' ? 'IS NOT NULL' : 'IN (SELECT value FROM json_each(?))'
  const whereSql = `id ${isRemoved}`
  const params = recordIds === 'all' ? [] : [JSON.stringify(recordIds)]

  // The operation is spread last, so a caller may replace the target set here.
  const batchId = insertOperationBatch(db, {
    targetType: 'worksheet',
    targetName: worksheet.name,
    ...operation,
  })
  logTableSnapshot(db, {
    batchId,
    tableName: worksheet.name,
    worksheetName: worksheet.name,
    action: recordIds === 'all' ? 'clear' : 'delete',
    whereSql,
    params,
  })
  // After the deletion this condition would find no rows and so no runs to outdate.
  outdateRunsForTouchedSalaryRows(db, worksheet, whereSql, params)
  db.run(`DELETE FROM ${tableNameOf(worksheet)} WHERE ${whereSql}`, params)
  // Drops the links from imports to the removed rows, limited to this worksheet because other
  // worksheets use the same id numbers.
  db.run(`DELETE FROM import_batch_rows WHERE worksheet_name = ? AND record_id ${isRemoved}`, [
    worksheet.name,
    ...params,
  ])
  return batchId
}
