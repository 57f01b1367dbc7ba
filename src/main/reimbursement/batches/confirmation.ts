/** An invoice batch is made in two steps, and the second stores only what the first has shown. */

import { assertReportHasNoErrors } from '../../../shared/reimbursement/batch-report.ts'
import {
  type BatchOverrides,
  MAX_BATCH_LINES,
  type PreparedBatch,
  type PreparedPackage,
} from '../../../shared/reimbursement/batches.ts'
import { isInvoiceOpen } from '../../../shared/reimbursement/ledger.ts'
import { type StoredRow, textOf } from '../../../shared/reimbursement/tables.ts'
import { type Connection, getDatabase, transact } from '../../app/database/index.ts'
import { appendInvoiceReimbursementEntry } from '../ledger/installments.ts'
import {
  allocateReimbursementBatchNo,
  assertBatchNoIsFree,
  saveReimbursementBatchRow,
} from './batch-row.ts'
import { assertBatchImportPath, writeBatchImportWorkbook } from './import-workbook.ts'
import { batchImportFingerprint, buildInvoiceBatchReport } from './report.ts'

/** Writes the workbook, and nothing into the database. */
export async function prepareBatchPackage(
  invoiceIds: number[],
  date: string,
  overrides?: BatchOverrides,
): Promise<PreparedBatch> {
  const ids = selectedIds(invoiceIds)
  if (ids.length > MAX_BATCH_LINES) throw new Error('单次报账最多100行，请拆分批次')
  if (hasRepeats(ids)) throw new Error('发票不能重复选择')

  const db = await getDatabase()
  const invoices = loadOpenInvoices(db, ids, overrides)
  const batchNo = allocateReimbursementBatchNo(db, textOf(date))
  const report = buildInvoiceBatchReport(db, invoices, textOf(date), batchNo, overrides)
  assertReportHasNoErrors(report)
  const importPath = await writeBatchImportWorkbook(report)
  return { ...report, importPath, reportFingerprint: batchImportFingerprint(report) }
}

export async function confirmBatch(
  invoiceIds: number[],
  date: string,
  batchNo: string,
  overrides?: BatchOverrides,
  prepared?: Partial<PreparedPackage>,
): Promise<{ batchNo: string; count: number }> {
  const ids = selectedIds(invoiceIds)
  if (!batchNo) throw new Error('批次号为空，请重新生成报账表')
  if (ids.length > MAX_BATCH_LINES || hasRepeats(ids))
    throw new Error('每批最多100张且不能重复选择')
  const importPath = prepared?.importPath ? assertBatchImportPath(prepared.importPath) : ''

  return transact((db) => {
    assertBatchNoIsFree(db, batchNo)
    const invoices = loadOpenInvoices(db, ids, overrides)
    const report = buildInvoiceBatchReport(db, invoices, textOf(date), textOf(batchNo), overrides)
    if (importPath && prepared?.reportFingerprint !== batchImportFingerprint(report))
      throw new Error('发票内容或剩余金额已改变，请重新生成报账表')
    assertReportHasNoErrors(report)

    for (const line of report.detailRows)
      appendInvoiceReimbursementEntry(db, line.id, report.date, report.batchNo, line)
    saveReimbursementBatchRow(db, report.batchNo, report.date, { importPath, report })
    return { batchNo: report.batchNo, count: ids.length }
  })
}

/** In the order of the ids; one without a row is left out. */
export function loadInvoicesByIds(db: Connection, ids: number[]): StoredRow[] {
  return db.all(
    `
    SELECT invoice.*
    FROM json_each(?) AS wanted
    JOIN invoice ON invoice.id = wanted.value
    ORDER BY wanted.key`,
    [JSON.stringify(ids)],
  )
}

function loadOpenInvoices(db: Connection, ids: number[], overrides?: BatchOverrides): StoredRow[] {
  const invoices = loadInvoicesByIds(db, ids).filter(
    ({ id, sync_uid }) => (overrides?.[id]?.syncUid ?? sync_uid) === sync_uid,
  )
  if (invoices.length < ids.length) throw new Error('部分发票不存在，请刷新后重试')
  const closed = invoices.find((invoice) => !isInvoiceOpen(invoice))
  if (closed) throw new Error(`发票 #${closed.id} 当前状态不是待报销`)
  return invoices
}

function selectedIds(invoiceIds: unknown): number[] {
  if (!Array.isArray(invoiceIds) || !invoiceIds.length) throw new Error('未选择发票')
  return invoiceIds.map(Number)
}

function hasRepeats(ids: number[]): boolean {
  return new Set(ids).size < ids.length
}
