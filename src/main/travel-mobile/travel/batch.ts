/** A travel batch is made in two steps, and the second stores only what the first has shown. */

import { distinct } from '../../../shared/lists.ts'
import { assertReportHasNoErrors } from '../../../shared/reimbursement/batch-report.ts'
import {
  MAX_BATCH_LINES,
  type PreparedPackage,
  type ReportLine,
} from '../../../shared/reimbursement/batches.ts'
import { textOf } from '../../../shared/reimbursement/tables.ts'
import type {
  TravelAccountChoices,
  TravelBatchPrepareResult,
  TravelSubjectChoices,
} from '../../../shared/travel-mobile/batch.ts'
import { type Connection, insertRow, transact } from '../../app/database/index.ts'
import { isFile } from '../../app/files.ts'
import {
  allocateReimbursementBatchNo,
  assertBatchImportPath,
  assertBatchNoIsFree,
  batchImportFingerprint,
  findActiveReimbursementSource,
  saveReimbursementBatchRow,
  writeBatchImportWorkbook,
} from '../../reimbursement/index.ts'
import {
  buildTravelBatchReport,
  type TravelBatchOrder,
  type TravelBatchReport,
} from './batch-report.ts'

/** Writes the workbook; neither the number nor the registrations are taken yet. */
export async function prepareTravelReimbursementBatch(
  registrationIds: number[],
  date: string,
  choices?: TravelSubjectChoices,
  accounts?: TravelAccountChoices,
): Promise<TravelBatchPrepareResult> {
  const ids = selectedIds(registrationIds)
  if (ids.length > MAX_BATCH_LINES) throw new Error('单次报账最多100条，请拆分批次')
  if (distinct(ids).length < ids.length) throw new Error('差旅登记不能重复选择')

  // Number and report come from one transaction, so both rest on the same state of the database.
  // The workbook is written only after it has ended.
  const report = await transact((db) => {
    const batchNo = allocateReimbursementBatchNo(db, textOf(date))
    return buildTravelBatchReport(db, { ids, date: textOf(date), batchNo, choices, accounts })
  })
  assertReportHasNoErrors(report)
  const { missingBanks, batchNo } = report
  // No file and no fingerprint exist in this case. The caller has to prepare again, with the
  // accounts added or chosen.
  if (missingBanks.length) return { needsBankInfo: true, missingBanks, batchNo, date }
  return { ...report, ...(await writePackage(report)) }
}

export async function confirmTravelReimbursementBatch(
  registrationIds: number[],
  date: string,
  batchNo: string,
  prepared?: Partial<PreparedPackage>,
  choices?: TravelSubjectChoices,
  accounts?: TravelAccountChoices,
): Promise<{ batchNo: string; count: number }> {
  const ids = selectedIds(registrationIds)
  if (!batchNo) throw new Error('批次号为空，请重新生成报账表')
  const order = { ids, date: textOf(date), batchNo: textOf(batchNo), choices, accounts }
  // This step may wait for a file to be written, so what it checked can be out of date by the time
  // the transaction below starts.
  const { importPath, reportFingerprint } = await keepOrRewritePackage(order, prepared)

  return transact((db) => {
    // The report is built once more inside the storing transaction and compared with the
    // fingerprint. A correction, void or new account that came in after the workbook was made
    // therefore stops the batch instead of being stored unseen.
    const report = buildConfirmableReport(db, order, reportFingerprint)
    for (const line of report.detailRows) insertTravelSourceItem(db, order, line)
    saveReimbursementBatchRow(db, order.batchNo, order.date, { importPath, report })
    return { batchNo: order.batchNo, count: ids.length }
  })
}

async function keepOrRewritePackage(order: TravelBatchOrder, prepared?: Partial<PreparedPackage>) {
  const reportFingerprint = prepared?.reportFingerprint
  // The path comes from the caller, so it is checked before the file system is asked about it.
  const importPath = prepared?.importPath && assertBatchImportPath(prepared.importPath)
  // A file that still exists is kept without building a report here; the comparison follows in the
  // storing transaction.
  if (importPath && isFile(importPath)) return { importPath, reportFingerprint }
  // The old fingerprint is checked before a new workbook is written, so a lost file is replaced
  // only by one with the same content. The new package then brings its own fingerprint.
  return writePackage(await transact((db) => buildConfirmableReport(db, order, reportFingerprint)))
}

async function writePackage(report: TravelBatchReport): Promise<PreparedPackage> {
  const importPath = await writeBatchImportWorkbook(report)
  // Taken from the very report that was written, so it stands for the content of the workbook.
  return { importPath, reportFingerprint: batchImportFingerprint(report) }
}

function buildConfirmableReport(db: Connection, order: TravelBatchOrder, fingerprint?: string) {
  assertBatchNoIsFree(db, order.batchNo)
  const report = buildTravelBatchReport(db, order)
  assertReportHasNoErrors(report)
  // Preparing returns missing banks as an answer, but here they are an error: nothing may be
  // stored without a payee account.
  const payees = report.missingBanks.map(({ payeeName }) => payeeName)
  if (payees.length)
    throw new Error(`以下人员仍缺银行信息，或尚未选择收款账号：${payees.join('、')}`)
  if (fingerprint && fingerprint !== batchImportFingerprint(report))
    throw new Error('差旅登记金额、银行信息或记账科目已改变，请重新生成报账表')
  return report
}

function insertTravelSourceItem(db: Connection, order: TravelBatchOrder, line: ReportLine) {
  const earlier = findActiveReimbursementSource(db, 'travel', line.id)
  if (earlier) throw new Error(`该差旅登记已进入报账批次 ${earlier.batchNo}，不能重复报账`)
  // The values are copied from the line as they are now. A later correction of the registration
  // does not reach them, which is why describeChange can find a difference.
  insertRow(db, 'reimbursement_source_item', {
    batch_no: order.batchNo,
    reimbursement_date: order.date,
    source_type: 'travel',
    source_id: line.id,
    source_no: line.sourceNo,
    payee_name: line.payeeName,
    amount: line.amount,
    payee_bank: line.payeeBank,
    payee_account: line.payeeAccount,
    reimbursement_subject: line.reimbursementSubject,
    summary: line.summary,
    dept_eco_class: line.deptEcoClass,
    remark: line.remark,
  })
}

function selectedIds(ids: unknown): number[] {
  if (!Array.isArray(ids) || !ids.length) throw new Error('未选择差旅登记')
  // An id sent as the text "12" becomes 12. One that is no number becomes NaN, matches no
  // registration and fails when the report is built.
  return ids.map(Number)
}
