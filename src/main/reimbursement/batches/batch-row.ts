/** The one row of a batch: its number, its stored report and workbook, and how its push stands. */

import type {
  BatchPushResultReport,
  BatchPushState,
  ReimbursementBatchReport,
} from '../../../shared/reimbursement/batches.ts'
import {
  joinBatchPushes,
  mayHaveArrived,
  pushOutcomeOf,
} from '../../../shared/reimbursement/pushes.ts'
import { type TableRow, textOf } from '../../../shared/reimbursement/tables.ts'
import type { Connection } from '../../app/database/index.ts'
import { sha256OfFile } from '../../app/digests.ts'
import { notePush } from '../../app/restore-marker/index.ts'
import { readRivalVersions } from '../../app/rival-versions.ts'

const MAX_BATCHES_A_DAY = 999

export type PushRecord = BatchPushState & {
  batch_no: string
  sync_uid: string
  push_result_json: string | null
}

type BatchRow = PushRecord & {
  reimbursement_date: string | null
  report_json: string | null
}

/** Reserves nothing: of two batches prepared under one number, the second is refused. */
export function allocateReimbursementBatchNo(db: Connection, date: string): string {
  const day = date.replaceAll('-', '')
  if (!/^\d{8}$/.test(day)) throw new Error('报账日期无效')
  // What is reverted because the other PC has its number must not collide with that PC's next batch.
  const rivals = [...readRivalVersions(db, 'reimbursement_batch').values()]
  const greatest = db.get<{ batchNo: string | null }>(
    `
    SELECT MAX(batch_no) AS batchNo
    FROM (
      SELECT batch_no FROM invoice
      UNION ALL SELECT batch_no FROM reimbursement_batch
      UNION ALL SELECT batch_no FROM reimbursement_source_item
      UNION ALL SELECT value FROM json_each(?)
    )
    WHERE batch_no GLOB ?`,
    [JSON.stringify(rivals.map(({ batch_no }) => batch_no)), `${day}*`],
  )?.batchNo
  const sequence = greatest ? Number.parseInt(greatest.slice(-3), 10) + 1 : 1
  if (!(sequence <= MAX_BATCHES_A_DAY)) throw new Error('当天报账批次已达上限')
  return day + String(sequence).padStart(3, '0')
}

export function assertBatchNoIsFree(db: Connection, batchNo: string) {
  if (readReimbursementBatchState(db, batchNo))
    throw new Error(`批次号 ${batchNo} 已存在，请重新生成报账表`)
}

export function readReimbursementBatchState(db: Connection, batchNo: string): BatchRow | undefined {
  const sql = 'SELECT * FROM reimbursement_batch WHERE batch_no = ?'
  return withRivalPushes(db, db.all<BatchRow>(sql, [batchNo]))[0]
}

/** The batches as if the user had decided already: the other PC's pushes count before that too. */
export function withRivalPushes<Batch extends TableRow>(db: Connection, batches: Batch[]): Batch[] {
  const rivals = readRivalVersions(db, 'reimbursement_batch')
  return batches.map((batch) => ({
    ...batch,
    ...joinBatchPushes(batch, rivals.get(textOf(batch.sync_uid)) ?? {}),
  }))
}

/** Without a path the recorded workbook stays; the state of the push always does. */
export function saveReimbursementBatchRow(
  db: Connection,
  batchNo: string,
  date: string,
  { importPath = '', report }: { importPath?: string; report: ReimbursementBatchReport },
) {
  const detailRows = report.detailRows.map(({ notes: _, ...line }) => line)
  const reportJson = JSON.stringify({ ...report, detailRows })
  db.run(
    `
    INSERT INTO reimbursement_batch (batch_no, reimbursement_date, report_json, import_path,
      import_file_hash, import_status, push_status, updated_at)
    VALUES (?, ?, ?, ?, ?, ?, 'pending', datetime('now'))
    ON CONFLICT (batch_no) DO UPDATE SET
      reimbursement_date = excluded.reimbursement_date,
      report_json = excluded.report_json,
      import_path = coalesce(nullif(excluded.import_path, ''), import_path),
      import_file_hash = coalesce(nullif(excluded.import_file_hash, ''), import_file_hash),
      import_status = coalesce(nullif(excluded.import_status, ''), import_status),
      updated_at = excluded.updated_at`,
    [batchNo, date, reportJson, importPath, importFileHashOf(importPath), importPath && 'ready'],
  )
}

/** A batch that has reached the portal, or may have, stays marked so, even when it is sent again. */
export function markBatchImportReady(db: Connection, batchNo: string, message: string) {
  notePush()
  const batch = readReimbursementBatchState(db, batchNo)
  const earlierResult =
    batch && mayHaveArrived(batch) ? JSON.stringify({ outcome: 'unknown' }) : null
  db.run(
    `
    UPDATE reimbursement_batch
    SET push_status = iif(push_status = 'success', 'success', 'pending'),
      push_message = ?, push_result_json = ?, last_error = NULL, updated_at = datetime('now')
    WHERE batch_no = ?`,
    [message, earlierResult, batchNo],
  )
}

export function recordBatchPushResult(db: Connection, report: BatchPushResultReport) {
  if (!report?.batchNo) throw new Error('批次号为空')
  const { batchNo, success, result, logPath } = report
  const pushStatus = success ? ('success' as const) : ('failed' as const)
  const message = report.message || (success ? '导入表已推送' : '导入表推送失败')
  const staysInDoubt =
    !success && pushOutcomeOf(readReimbursementBatchState(db, batchNo) ?? {}) === 'unknown'
  db.run(
    `
    UPDATE reimbursement_batch
    SET push_status = ?, push_message = ?, last_error = ?,
      push_result_json = coalesce(?, push_result_json),
      push_log_path = coalesce(nullif(?, ''), push_log_path),
      push_started_at = coalesce(nullif(push_started_at, ''), datetime('now')),
      push_finished_at = datetime('now'), updated_at = datetime('now')
    WHERE batch_no = ?`,
    [
      pushStatus,
      message,
      success ? '' : message,
      result && !staysInDoubt ? JSON.stringify(result) : null,
      logPath,
      batchNo,
    ],
  )
  return { batchNo, pushStatus }
}

export function recordPushMessage(db: Connection, batchNo: string, message: string) {
  db.run(
    `
    UPDATE reimbursement_batch
    SET push_message = ?, updated_at = datetime('now')
    WHERE batch_no = ?`,
    [message, batchNo],
  )
}

/** Empty for a file that is gone or cannot be read: it is written again when it is needed. */
export function importFileHashOf(importPath: string): string {
  try {
    return sha256OfFile(importPath)
  } catch {
    return ''
  }
}
