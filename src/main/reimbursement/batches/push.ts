/** A confirmed batch on its way into the portal, and back out of the books. */

import { withClaimsSettled } from '../../../shared/invoices/advance-claims.ts'
import type {
  BatchPushResultReport,
  BatchRevertResult,
  BatchWorkbook,
} from '../../../shared/reimbursement/batches.ts'
import {
  type DirectPayPushPackage,
  toPortalPayRecords,
} from '../../../shared/reimbursement/portal-records.ts'
import { textOf } from '../../../shared/reimbursement/tables.ts'
import { toTrimmedText } from '../../../shared/text.ts'
import { now } from '../../app/clock.ts'
import { type Connection, transact, updateRow } from '../../app/database/index.ts'
import { isFile } from '../../app/files.ts'
import { openWithSystem } from '../files.ts'
import { listBatchDetailRows, revertReimbursementBatch } from '../ledger/installments.ts'
import {
  importFileHashOf,
  markBatchImportReady,
  readReimbursementBatchState,
  recordBatchPushResult,
  recordPushMessage,
  saveReimbursementBatchRow,
} from './batch-row.ts'
import { loadInvoicesByIds } from './confirmation.ts'
import { isBatchImportWorkbook, writeBatchImportWorkbook } from './import-workbook.ts'
import { batchNoDate, loadBatchReportWithNotes } from './stored-report.ts'

export async function openBatchReport(batchNo: string, kind?: string) {
  if (!batchNo) throw new Error('批次号为空')
  if ((kind ?? 'import') !== 'import')
    throw new Error('报账明细和报销凭证已改为应用内查看，不再生成 Excel 文件')
  const workbook = await ensureBatchImportWorkbook(batchNo)
  if (!isFile(workbook.importPath)) throw new Error('报表文件不存在')
  await openWithSystem(workbook.importPath)
  return { ...workbook, openedPath: workbook.importPath }
}

export async function prepareBatchImportPush(batchNo: string): Promise<DirectPayPushPackage> {
  if (!batchNo) throw new Error('批次号为空')
  const workbook = await ensureBatchImportWorkbook(batchNo)
  const message = workbook.regenerated ? '导入表已重建，等待推送' : '导入表已准备，等待推送'
  const records = await transact((db) => {
    // Read again: the batch may have been reverted while its workbook was written.
    const records = toPortalPayRecords(loadBatchReportWithNotes(db, batchNo))
    if (!records.length) throw new Error('导入表没有可推送的数据')
    markBatchImportReady(db, batchNo, message)
    return records
  })
  return {
    batchNo,
    ...workbook,
    importFileHash: importFileHashOf(workbook.importPath),
    importStatus: 'ready',
    pushStatus: 'pending',
    records,
    recordCount: records.length,
    message,
  }
}

export function markBatchImportPushResult(report: BatchPushResultReport) {
  return transact((db) => {
    const result = recordBatchPushResult(db, report)
    if (report.success) settleAdvanceClaims(db, report.batchNo)
    return result
  })
}

export async function revertBatch(
  batchNo: string,
  confirmation: string,
): Promise<BatchRevertResult> {
  if (toTrimmedText(confirmation).toLowerCase() !== 'ok')
    throw new Error('未确认撤销（需要输入 ok）')
  return transact((db) => {
    const wasPushed = readReimbursementBatchState(db, batchNo)?.push_status === 'success'
    const affected = revertReimbursementBatch(db, batchNo)
    if (wasPushed && affected) {
      const time = now().toLocaleString('zh-CN')
      recordPushMessage(
        db,
        batchNo,
        `已在本地撤销（${time}）；撤销前已推送到一体化，需在一体化删除对应记录`,
      )
    }
    return { affected, wasPushed }
  })
}

/** Who paid the shop all the same has decided, and is not asked again for the next installment. */
function settleAdvanceClaims(db: Connection, batchNo: string) {
  const lines = listBatchDetailRows(db, batchNo).filter((it) => it.sourceType === 'invoice')
  const ids = lines.map(({ sourceId }) => sourceId)
  for (const { id, notes } of loadInvoicesByIds(db, ids)) {
    const settled = withClaimsSettled(textOf(notes))
    if (settled !== textOf(notes)) updateRow(db, 'invoice', id, { notes: settled })
  }
}

async function ensureBatchImportWorkbook(batchNo: string): Promise<BatchWorkbook> {
  const { report, recordedPath } = await transact((db) => ({
    report: loadBatchReportWithNotes(db, batchNo),
    recordedPath: readReimbursementBatchState(db, batchNo)?.import_path ?? '',
  }))
  const regenerated = !isBatchImportWorkbook(recordedPath)
  const importPath = regenerated ? await writeBatchImportWorkbook(report) : recordedPath
  const date = report.date || batchNoDate(batchNo)
  await transact((db) => saveReimbursementBatchRow(db, batchNo, date, { importPath, report }))
  return { importPath, regenerated }
}
