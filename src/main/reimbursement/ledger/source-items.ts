/** The lines of batches that are no invoices: travel registrations. */

import type { LedgerLine } from '../../../shared/reimbursement/batches.ts'
import { type BatchPlace, lineTextsOf } from '../../../shared/reimbursement/ledger.ts'
import { type StoredRow, textOf } from '../../../shared/reimbursement/tables.ts'
import type { Connection } from '../../app/database/index.ts'

/**
 * The batch number is bound twice: as null it makes the first test true for every row, otherwise
 * the second test keeps that one batch.
 */
export function listReimbursementSourceItems(db: Connection, batchNo?: string): LedgerLine[] {
  const items = db.all<StoredRow>(
    `
    SELECT *
    FROM reimbursement_source_item
    WHERE cancelled = 0 AND (? IS NULL OR batch_no = ?)
    ORDER BY id`,
    [batchNo, batchNo],
  )
  // Both id and sourceId carry the source's id, not the row's own. Fields after the spread win
  // over equal names from lineTextsOf, and an amount that is no number counts as 0.
  return items.map((item) => ({
    id: Number(item.source_id),
    sourceType: textOf(item.source_type),
    sourceId: Number(item.source_id),
    sourceNo: textOf(item.source_no),
    ...lineTextsOf(item, item.source_no),
    batchNo: textOf(item.batch_no),
    date: textOf(item.reimbursement_date),
    amount: Number(item.amount) || 0,
  }))
}

export function findActiveReimbursementSource(
  db: Connection,
  sourceType: string,
  sourceId: number,
): { batchNo: string } | undefined {
  // The type belongs to the key, since sources of two types may share an id.
  return db.get(
    `
    SELECT batch_no AS batchNo
    FROM reimbursement_source_item
    WHERE source_type = ? AND source_id = ? AND cancelled = 0`,
    [sourceType, sourceId],
  )
}

/**
 * A source reverted from two batches answers two places; DISTINCT merges lines that agree in
 * batch, number and payee.
 */
export function listCancelledPlacesOfSource(
  db: Connection,
  sourceType: string,
  sourceId: number,
): BatchPlace[] {
  return db.all(
    `
    SELECT DISTINCT batch_no AS batchNo, source_no AS invoiceNo, payee_name AS payeeName
    FROM reimbursement_source_item
    WHERE source_type = ? AND source_id = ? AND cancelled = 1`,
    [sourceType, sourceId],
  )
}

/** Answers how many lines it cancelled; their sources can be reimbursed again. */
export function cancelReimbursementSourcesOfBatch(db: Connection, batchNo: string): number {
  // Rows already cancelled are skipped, so a second call answers 0 and keeps their first
  // cancelled_at.
  return db.run(
    `
    UPDATE reimbursement_source_item
    SET cancelled = 1, cancelled_at = datetime('now')
    WHERE batch_no = ? AND cancelled = 0`,
    [batchNo],
  ).changes
}
