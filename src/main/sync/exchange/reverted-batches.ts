import type { RecordChange } from '../../../shared/sync/changes.ts'
import type { Connection } from '../../app/database/index.ts'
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
    if (rival && !listBatchDetailRows(db, batchNo).length)
      db.run('DELETE FROM reimbursement_batch WHERE id = ?', [rival.id])
  }
}
