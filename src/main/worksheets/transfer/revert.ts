/*
 * Undoes a transfer to retirement from what its operation batch recorded: the deletion snapshots
 * of 在职工资 and the sync uids of the rows added to 退休工资. The preview and the revert load the same
 * data and go through the same check, which answers with a reason or nothing. The revert then
 * works in one transaction, restoring the active rows, deleting the retired ones and logging both
 * under a new batch. Personnel statuses are refreshed after that.
 */
import { normalizeIdCardKey } from '../../../shared/identity.ts'
import { parseJsonRecord } from '../../../shared/json.ts'
import { distinct } from '../../../shared/lists.ts'
import { messageOf, toTrimmedText } from '../../../shared/text.ts'
import type {
  RetirementRevertPreview,
  RetirementRevertResult,
} from '../../../shared/worksheets/retirement.ts'
import {
  type Connection,
  columnNamesOf,
  getDatabase,
  insertRow,
  type Row,
  transact,
} from '../../app/database/index.ts'
import { getWorksheetByName } from '../definitions/index.ts'
import { listPayRows, payKeyOf, refreshAllPersonnelStatuses } from '../identity/index.ts'
import {
  assertRecycleSnapshotMatchesCurrentPeriod,
  insertOperationBatch,
  logRecordSnapshots,
} from '../operations/index.ts'
import { outdateRunsForTouchedSalaryRows } from '../salary/index.ts'
import { isUnchanged, TRANSFER } from './awaiting-amounts.ts'

interface RetirementBatch {
  id: number
  syncUid: string
  kind: string
  idCard: string
  name: string
  batches: string[]
  /** Absent in batches of older versions, whose rows cannot be told apart safely. */
  insertedRetiredSyncUids?: string[]
}

/**
 * One logged deletion from 在职工资; beforeValues is the JSON of the row as it stood before.
 */
interface DeletionSnapshot {
  id: number
  recordId: number | null
  tableName: string
  worksheetName: string | null
  beforeValues: string
}

/**
 * Reverts are found again by this kind, so changing it would hide earlier ones from the check for
 * a second revert.
 */
const REVERT = 'worksheet.retire-active-employee.revert'

export async function previewRetirementRevert(batchId: number): Promise<RetirementRevertPreview> {
  const db = await getDatabase()
  const batch = loadRetirementBatch(db, batchId)
  const snapshots = listActiveSnapshots(db, batchId)
  const message = checkRetirementRevertable(db, batch, snapshots)
  // A refused revert looks up no rows and reports zeros.
  const retiredRows = message
    ? []
    : (batch?.insertedRetiredSyncUids ?? []).map((syncUid) => findRetiredRow(db, syncUid))
  // Rows already gone are counted but do not block: with three recorded uids and one row gone, two
  // are to be deleted and one is missing. Rows changed since the transfer are likewise just
  // counted, and the revert deletes them too.
  const presentRows = retiredRows.filter((row) => row !== undefined)
  return {
    batchId,
    canRevert: !message,
    message,
    idCard: batch?.idCard ?? '',
    name: batch?.name ?? '',
    batches: batch?.batches ?? [],
    activeRowsToRestore: message ? 0 : snapshots.length,
    retiredRowsToDelete: presentRows.length,
    retiredRowsMissing: retiredRows.length - presentRows.length,
    modifiedRetiredRows: presentRows.filter((row) => !isUnchanged(db, row)).length,
  }
}

/** Puts the person's rows back into 在职工资 and takes out of 退休工资 what the transfer added. */
export async function revertRetirementTransfer(batchId: number): Promise<RetirementRevertResult> {
  const revert = await transact((db) => {
    const batch = loadRetirementBatch(db, batchId)
    const snapshots = listActiveSnapshots(db, batchId)
    // Checked again inside the transaction, since the data may have changed after the preview was
    // shown.
    const refusal = checkRetirementRevertable(db, batch, snapshots)
    if (refusal || !batch) throw new Error(refusal)

    const { idCard, name, batches, insertedRetiredSyncUids = [] } = batch
    // Created first because the restore and archive logs need its id. Its meta names the source
    // batch, which is how a later attempt finds that the transfer was already reverted.
    const revertBatchId = insertOperationBatch(db, {
      kind: REVERT,
      targetType: 'worksheet',
      targetName: '退休工资->在职工资',
      reason: '撤销人员转退休，恢复为在职',
      meta: { sourceBatchId: batchId, sourceBatchSyncUid: batch.syncUid, idCard, name, batches },
    })
    // Restoring comes before deleting, and a conflict throws, so the person's retired rows are not
    // removed without the active ones being back. That is also why conflictActiveRows is 0
    // whenever a result is returned.
    for (const snapshot of snapshots) restoreActiveRowBySyncUid(db, revertBatchId, snapshot)
    const deletedRetiredRows = deleteRetiredRowsBySyncUid(
      db,
      revertBatchId,
      insertedRetiredSyncUids,
    )
    return {
      batchId,
      revertBatchId,
      idCard,
      name,
      restoredActiveRows: snapshots.length,
      conflictActiveRows: 0,
      deletedRetiredRows,
      messages: [
        `已恢复在职工资 ${snapshots.length} 行，删除退休工资 ${deletedRetiredRows} 行，人员状态已刷新为在职`,
      ],
    }
  })
  // Waits for the transaction to end, so the statuses are worked out from the tables as the revert
  // left them.
  await refreshAllPersonnelStatuses()
  return { ...revert, statusRefreshed: true }
}

/** Answers why the transfer cannot be reverted; nothing when it can. */
function checkRetirementRevertable(
  db: Connection,
  batch: RetirementBatch | undefined,
  snapshots: readonly DeletionSnapshot[],
): string | undefined {
  // The order matters. The later checks rely on the batch existing, being a transfer and having
  // both its own sync uid and the list of inserted ones; without that list, staysRetired would
  // take the transfer's own rows for foreign ones.
  if (!batch) return '未找到该操作批次'
  if (batch.kind !== TRANSFER) return '该批次不是人员转退休操作'
  if (!batch.syncUid || !batch.insertedRetiredSyncUids)
    return '此退休记录由旧版本生成，未登记跨机稳定身份，为避免删错人已停止自动撤销，请按专项数据修复处理'
  if (findRetirementRevertBatch(db, batch)) return '该退休操作已撤销过，无需重复撤销'
  if (!snapshots.length) return '缺少可恢复的在职删除快照，本次撤销已停止，请人工核对'
  // The assertion throws, but the preview needs a text to show, so the error becomes a refusal.
  try {
    assertRecycleSnapshotMatchesCurrentPeriod(batch.id, snapshots)
  } catch (error) {
    return `不能撤销退休：${messageOf(error)}`
  }
  if (staysRetired(db, batch))
    return `不能撤销退休：${batch.name || batch.idCard} 在「退休工资」中还有不是转退休时生成的记录，撤销后会既在职又退休。请先在「退休工资」中删去这些记录，再撤销退休`
}

/** Whether 退休工资 has rows of the person that the transfer did not make. */
function staysRetired(db: Connection, { idCard, insertedRetiredSyncUids = [] }: RetirementBatch) {
  const person = normalizeIdCardKey(idCard)
  // Numbers are compared after normalizing, which is done here and not in SQL. If the batch has no
  // ID number, the empty key matches nobody.
  return db
    .all('SELECT 证件号码, sync_uid FROM 退休工资')
    .some(
      (row) =>
        person &&
        normalizeIdCardKey(row.证件号码) === person &&
        !insertedRetiredSyncUids.includes(toTrimmedText(row.sync_uid)),
    )
}

function loadRetirementBatch(db: Connection, batchId: number): RetirementBatch | undefined {
  const batch = db.get<{ syncUid: string | null; kind: string; meta: string | null }>(
    'SELECT sync_uid AS syncUid, kind, meta_json AS meta FROM operation_batches WHERE id = ?',
    [batchId],
  )
  if (!batch) return undefined
  // Unreadable meta counts as empty, which leaves the list of inserted uids undefined and so leads
  // to a refusal.
  const meta = parseJsonRecord(batch.meta) ?? {}
  return {
    id: batchId,
    syncUid: toTrimmedText(batch.syncUid),
    kind: batch.kind,
    idCard: toTrimmedText(meta.idCard),
    name: toTrimmedText(meta.name),
    batches: textsOf(meta.batches) ?? [],
    insertedRetiredSyncUids: textsOf(meta.insertedRetiredSyncUids),
  }
}

/** Batch ids differ between paired PCs; reverts of older versions name nothing else. */
function findRetirementRevertBatch(db: Connection, batch: RetirementBatch) {
  return db
    .all<{ meta: string | null }>(
      'SELECT meta_json AS meta FROM operation_batches WHERE kind = ?',
      [REVERT],
    )
    .find(({ meta }) => {
      // The numeric id counts just where no sync uid was recorded. A revert from the other PC with
      // sourceBatchId 12 therefore does not block the local batch 12 when the uids differ.
      const { sourceBatchSyncUid, sourceBatchId } = parseJsonRecord(meta) ?? {}
      return sourceBatchSyncUid
        ? sourceBatchSyncUid === batch.syncUid
        : Number(sourceBatchId) === batch.id
    })
}

function listActiveSnapshots(db: Connection, batchId: number): DeletionSnapshot[] {
  return db.all(
    `
    SELECT id,
      record_id AS recordId,
      table_name AS tableName,
      worksheet_name AS worksheetName,
      before_values AS beforeValues
    FROM record_change_logs
    WHERE batch_id = ?
      AND table_name = '在职工资'
      AND action = 'delete'
      AND before_values IS NOT NULL
    ORDER BY id`,
    [batchId],
  )
}

/** Refuses rather than guesses: a row without its identity might be somebody else's by now. */
function restoreActiveRowBySyncUid(db: Connection, revertBatchId: number, log: DeletionSnapshot) {
  const values = parseJsonRecord(log.beforeValues) as Row | undefined
  if (!values) throw new Error('在职删除快照为空，本次撤销已停止，请人工核对')
  const syncUid = toTrimmedText(values.sync_uid)
  if (!syncUid) throw new Error('旧在职删除快照缺少稳定身份，不能按原机行号恢复，请人工核对')
  const isThere = db.get('SELECT 1 FROM 在职工资 WHERE sync_uid = ?', [syncUid])
  // The sync uid finds the same row, and the pay key finds a row for the same pay that was entered
  // anew under another uid.
  if (isThere || listPayRows(db, '在职工资').has(payKeyOf(values)))
    throw new Error('要恢复的在职记录已经存在，本次撤销已停止，退休工资未删除，请人工核对')

  // The former id is reused when it is free. If another row has taken it, null leaves the choice
  // to the database, and the sync uid still identifies the row.
  const formerId = values.id ?? log.recordId
  const isTaken = db.get('SELECT 1 FROM 在职工资 WHERE id = ?', [formerId])
  const columns = columnNamesOf(db, log.tableName)
  // The table may have lost columns since the snapshot was taken, and naming one of them would
  // make the insert fail.
  const row = Object.fromEntries(Object.entries(values).filter(([name]) => columns.has(name)))
  const id = insertRow(db, log.tableName, { ...row, id: isTaken ? null : formerId })
  logRecordSnapshots(db, {
    batchId: revertBatchId,
    tableName: log.tableName,
    worksheetName: log.worksheetName ?? log.tableName,
    action: 'restore',
    rows: [{ id }],
    afterValues: { sourceChangeLogId: log.id },
  })
  // Runs after the insert, because the affected month is read from the row itself.
  outdateRunsForTouchedSalaryRows(db, getWorksheetByName(log.tableName), 'id = ?', [id])
}

/** Answers how many of the rows were still there. */
function deleteRetiredRowsBySyncUid(db: Connection, batchId: number, syncUids: readonly string[]) {
  const worksheet = getWorksheetByName('退休工资')
  const rows = syncUids
    .map((syncUid) => findRetiredRow(db, syncUid))
    .filter((row) => row !== undefined)
  // The full rows are logged before the loop deletes them, since their values cannot be read
  // afterwards.
  logRecordSnapshots(db, {
    batchId,
    tableName: worksheet.name,
    worksheetName: worksheet.name,
    action: 'archive',
    rows,
  })
  for (const { sync_uid } of rows) {
    // Has to precede the delete: once the row is gone the condition matches nothing and no run
    // would be flagged.
    outdateRunsForTouchedSalaryRows(db, worksheet, 'sync_uid = ?', [sync_uid])
    db.run('DELETE FROM 退休工资 WHERE sync_uid = ?', [sync_uid])
  }
  return rows.length
}

function findRetiredRow(db: Connection, syncUid: string): Row | undefined {
  return db.get('SELECT * FROM 退休工资 WHERE sync_uid = ?', [syncUid])
}

function textsOf(value: unknown): string[] | undefined {
  // Undefined and an empty list mean different things to the check: a missing list refuses the
  // revert, while an empty one passes. Repeated and blank entries are dropped, so a uid is not
  // looked up or counted twice.
  if (!Array.isArray(value)) return undefined
  return distinct(value.map(toTrimmedText)).filter(Boolean)
}
