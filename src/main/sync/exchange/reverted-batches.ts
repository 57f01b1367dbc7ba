import { parseReimbursementEntries } from '../../../shared/reimbursement/ledger.ts'
import type { StoredRow } from '../../../shared/reimbursement/tables.ts'
import type { RecordChange } from '../../../shared/sync/changes.ts'
import { type Connection, updateRow } from '../../app/database/index.ts'
import { listBatchDetailRows } from '../../reimbursement/index.ts'

/**
 * Two PCs that confirm a batch on one day give it the same number. The way out is to revert one,
 * whose row then has to make room. Runs before the package's own lines of that number are written,
 * and is captured: the other PC fails on the row until it hears that it is gone.
 */
export function removeRevertedBatches(db: Connection, changes: readonly RecordChange[]) {
  for (const { tableName, syncUid, payload } of changes) {
    if (tableName !== 'reimbursement_batch' || !payload) continue
    const batchNo = String(payload.values.batch_no)
    const rival = db.get(
      'SELECT id FROM reimbursement_batch WHERE batch_no = ? AND sync_uid <> ?',
      [batchNo, syncUid],
    )
    if (!rival || listBatchDetailRows(db, batchNo).length) continue
    db.run('DELETE FROM reimbursement_batch WHERE id = ?', [rival.id])
    forgetRevertedInstallments(db, batchNo, changes)
  }
}

/** Of the invoices that the other batch pays: its installments would pass for the reverted ones. */
function forgetRevertedInstallments(
  db: Connection,
  batchNo: string,
  changes: readonly RecordChange[],
) {
  for (const { tableName, syncUid, payload } of changes) {
    const incoming = tableName === 'invoice' && payload ? payload.values : {}
    if (!parseReimbursementEntries(incoming).some((entry) => entry.batchNo === batchNo)) continue
    const sql = 'SELECT id, reimbursement_entries FROM invoice WHERE sync_uid = ?'
    const invoice = db.get<StoredRow>(sql, [syncUid])
    if (!invoice) continue
    const kept = parseReimbursementEntries(invoice).filter((entry) => entry.batchNo !== batchNo)
    updateRow(db, 'invoice', invoice.id, { reimbursement_entries: JSON.stringify(kept) })
  }
}
