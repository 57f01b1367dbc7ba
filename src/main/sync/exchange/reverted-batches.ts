import { parseReimbursementEntries } from '../../../shared/reimbursement/ledger.ts'
import { mayHaveArrived } from '../../../shared/reimbursement/pushes.ts'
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
    const rival = db.get<StoredRow>(
      'SELECT * FROM reimbursement_batch WHERE batch_no = ? AND sync_uid <> ?',
      [batchNo, syncUid],
    )
    if (!rival || listBatchDetailRows(db, batchNo).length) continue
    db.run('DELETE FROM reimbursement_batch WHERE id = ?', [rival.id])
    const paidByOther = invoicesPaidBy(batchNo, changes)
    forgetRevertedLines(db, batchNo, mayHaveArrived(rival) ? paidByOther : undefined)
  }
}

/**
 * What the portal got of the other batch would seem to be theirs. Lines that were pushed themselves
 * stay, but for the invoices that the other batch pays: of those it would pass for reverted.
 */
function forgetRevertedLines(db: Connection, batchNo: string, paidByOther?: string[]) {
  const invoices = db.all<StoredRow>(
    'SELECT id, sync_uid, reimbursement_entries FROM invoice WHERE instr(reimbursement_entries, ?)',
    [JSON.stringify(batchNo)],
  )
  for (const invoice of invoices) {
    if (paidByOther && !paidByOther.includes(String(invoice.sync_uid))) continue
    const kept = parseReimbursementEntries(invoice).filter((entry) => entry.batchNo !== batchNo)
    updateRow(db, 'invoice', invoice.id, { reimbursement_entries: JSON.stringify(kept) })
  }
  if (!paidByOther) db.run('DELETE FROM reimbursement_source_item WHERE batch_no = ?', [batchNo])
}

function invoicesPaidBy(batchNo: string, changes: readonly RecordChange[]): string[] {
  return changes.flatMap(({ tableName, syncUid, payload }) => {
    const invoice = tableName === 'invoice' && payload ? payload.values : {}
    const isPaid = parseReimbursementEntries(invoice).some((entry) => entry.batchNo === batchNo)
    return isPaid ? syncUid : []
  })
}
