/*
 * Moves a person's pay rows from the active to the retired worksheet, or only previews the move.
 * Both ways start from the same plan, which decides whether the move may happen and which rows it
 * takes. The move removes the active rows, inserts the retired ones and stores their ids with the
 * operation batch, all in one transaction. Personnel statuses are refreshed after that, from the
 * committed rows.
 */
import { normalizeIdCardKey } from '../../../shared/identity.ts'
import { isPersonnelWorksheet } from '../../../shared/worksheets/personnel.ts'
import type {
  RetirementTransferPreview,
  RetirementTransferResult,
} from '../../../shared/worksheets/retirement.ts'
import { now } from '../../app/clock.ts'
import {
  type Connection,
  getDatabase,
  insertRow,
  type Row,
  transact,
  updateRow,
} from '../../app/database/index.ts'
import { getWorksheetByName, loadWorksheetDefinitions } from '../definitions/index.ts'
import { readWorksheetIdentityRows, refreshAllPersonnelStatuses } from '../identity/index.ts'
import { removeRows } from '../records/index.ts'
import { TRANSFER } from './awaiting-amounts.ts'
import { buildRetirementTransferPlan } from './plan.ts'
import { buildRetiredRowsFromActive } from './retired-rows.ts'

/** What a transfer keeps with its operation batch, for the revert on either of two paired PCs. */
interface RetirementBatchMeta {
  selectedRecordId: number
  idCard: string
  name: string
  activeRecordIds: number[]
  batches: string[]
  /**
   * Runs parallel to insertedRetiredSyncUids: the same position in both lists means the same row.
   */
  insertedRetiredIds: number[]
  insertedRetiredSyncUids: string[]
}

export async function previewRetirementTransfer(
  recordId: number,
): Promise<RetirementTransferPreview> {
  return buildRetirementTransferPlan(await getDatabase(), recordId).preview
}

/** Moves all rows of the person from 在职工资 to 退休工资. */
export async function transferActiveEmployeeToRetired(
  recordId: number,
): Promise<RetirementTransferResult> {
  const transfer = await transact((db) => {
    // The plan is built anew inside the transaction, so an earlier preview that no longer holds
    // cannot decide what is moved.
    const { preview, activeRows } = buildRetirementTransferPlan(db, recordId)
    if (!preview.canApply) throw new Error(preview.message)

    const retiredRows = buildRetiredRowsFromActive(db, activeRows)
    const activeIds = activeRows.map(({ id }) => id)
    // Comes before the insert and yields the batch id under which the meta is stored below.
    const batchId = removeRows(db, getWorksheetByName('在职工资'), activeIds, {
      kind: TRANSFER,
      targetName: '在职工资->退休工资',
      reason: '在职工资人员转入退休工资',
    })
    // A row that fails here throws out of the transaction, which also brings back the active rows
    // removed above.
    const inserted = retiredRows.map((row) => insertRetiredRow(db, row))
    const meta: RetirementBatchMeta = {
      selectedRecordId: recordId,
      idCard: preview.idCard,
      name: preview.name,
      activeRecordIds: activeIds,
      batches: preview.batches,
      insertedRetiredIds: inserted.map(({ id }) => id),
      insertedRetiredSyncUids: inserted.map(({ syncUid }) => syncUid),
    }
    // Takes the place of the mark by which the recycle bin would restore only half of the transfer.
    updateRow(db, 'operation_batches', batchId, { meta_json: JSON.stringify(meta) })
    // Affected rows are the people's rows moved, not removals plus insertions: two moved rows give
    // 2, not 4.
    return {
      ...preview,
      insertedRows: inserted.length,
      deletedRows: activeIds.length,
      affectedRows: activeIds.length,
    }
  })
  // Needs the committed rows, so it runs outside the transaction; if it fails, the transfer itself
  // stays.
  await refreshAllPersonnelStatuses()
  const statusUpdatedRows = countPersonnelRows(await getDatabase(), transfer.idCard)
  return { ...transfer, statusUpdatedRows }
}

/**
 * insertRow gives only the id, so the sync identity is read back. Without it the other PC could
 * not find the row for a revert, hence the throw.
 */
function insertRetiredRow(db: Connection, row: Row): { id: number; syncUid: string } {
  // One reading of the clock for both columns, so a row not edited since has equal times.
  const time = now().toISOString()
  const id = insertRow(db, '退休工资', { ...row, md_created_at: time, md_updated_at: time })
  const inserted = db.get<{ syncUid: string | null }>(
    'SELECT sync_uid AS syncUid FROM 退休工资 WHERE id = ?',
    [id],
  )
  if (!inserted?.syncUid) throw new Error('转退休新建行缺少同步身份，已回滚，请重试')
  return { id, syncUid: inserted.syncUid }
}

/** The rows that now show the person as retired. */
function countPersonnelRows(db: Connection, idCard: string): number {
  const key = normalizeIdCardKey(idCard)
  // Goes through all personnel worksheets: a person listed once in each of two counts as 2.
  return loadWorksheetDefinitions()
    .filter(isPersonnelWorksheet)
    .flatMap((worksheet) => readWorksheetIdentityRows(db, worksheet, key)).length
}
