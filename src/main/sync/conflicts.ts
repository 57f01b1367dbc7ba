/** Both PCs have changed the same record or month; the user says which version holds. */

import { parseJsonRecord } from '../../shared/json.ts'
import { batchesUnknownTo } from '../../shared/reimbursement/ledger.ts'
import {
  isHistoryMonthChange,
  type RecordChange,
  type RecordIdentity,
  type StoredValues,
  type SyncChange,
} from '../../shared/sync/changes.ts'
import {
  type SyncConflictChoice,
  type SyncConflictView,
  statusOfChoice,
} from '../../shared/sync/conflicts.ts'
import { buildHistoryMonthDiff } from '../../shared/sync/history-month-diff.ts'
import { isHistoryTable } from '../../shared/sync/history-months.ts'
import { joinPushes } from '../../shared/sync/pushes.ts'
import { type Connection, getDatabase, transact } from '../app/database/index.ts'
import { runExclusiveOperation } from '../app/requests/index.ts'
import {
  appendChange,
  readRecordRevision,
  upsertRecordRevision,
  voidChangesOf,
} from './capture/journal.ts'
import { withoutCapture } from './capture/triggers.ts'
import { joinClose } from './closes.ts'
import { closeConflict, listOpenConflicts, type OpenConflict } from './exchange/conflict-store.ts'
import { removeEmptiedLaterVersions } from './exchange/emptied-ledgers.ts'
import { RecordWriter } from './exchange/record-writer.ts'
import {
  deleteRecordBySyncUid,
  hasRecord,
  listDependentRecords,
  type RecordTables,
  readRecordTables,
  readSyncRecordPayload,
} from './exchange/records.ts'
import { refreshConflictLocalMonth, resolveHistoryMonthConflict } from './history/incoming.ts'

/** Exclusive, because it notes down which state of a month the user has been shown. */
export function listSyncConflicts(): Promise<SyncConflictView[]> {
  return runExclusiveOperation('核对同步冲突', () =>
    transact((db) => {
      const tables = readRecordTables(db)
      return listOpenConflicts(db).map((conflict) => viewOf(db, tables, conflict))
    }),
  )
}

export async function resolveSyncConflict(conflictId: number, choice: SyncConflictChoice) {
  if (choice !== 'keep-local' && choice !== 'take-peer') throw new Error('请选择保留本机或采用对端')
  if (isHistoryMonthChange(incomingOf(requireConflict(await getDatabase(), conflictId))))
    await runExclusiveOperation('选择整月历史', () =>
      transact((db) =>
        withoutCapture(db, () => resolveHistoryMonthConflict(db, conflictId, choice)),
      ),
    )
  else await transact((db) => resolveRecordConflict(db, requireConflict(db, conflictId), choice))
}

function viewOf(db: Connection, tables: RecordTables, conflict: OpenConflict): SyncConflictView {
  const { incomingJson, localJson, ...head } = conflict
  const change = incomingOf(conflict)
  const { operation } = change
  const view: SyncConflictView = {
    ...head,
    status: 'open',
    incomingOperation: operation === 'delete' || operation === 'insert' ? operation : 'update',
    localValues: {},
    incomingValues: {},
  }
  if (isHistoryMonthChange(change)) {
    const incoming = change.payload.historyMonth
    const local = refreshConflictLocalMonth(db, conflict.id, incoming)
    return { ...view, historyMonth: buildHistoryMonthDiff(local, incoming) }
  }
  const table = tables.get(conflict.tableName)
  return {
    ...view,
    localValues: (table && readSyncRecordPayload(db, table, conflict.syncUid))?.values ?? {},
    incomingValues: (change as RecordChange).payload?.values ?? {},
  }
}

/**
 * Either choice goes to the other PC as a change of the very version that the user was shown. If
 * that PC has moved on meanwhile, or has decided otherwise, it gets a conflict of its own.
 */
function resolveRecordConflict(db: Connection, conflict: OpenConflict, choice: SyncConflictChoice) {
  const { tableName, syncUid } = conflict
  if (isHistoryTable(tableName))
    throw new Error(
      '历史工资必须按整月核对，不能逐行选择。请保留两端备份，确定完整基准后重建首次同步。',
    )
  const tables = readRecordTables(db)
  if (!tables.has(tableName)) throw new Error(`冲突数据表不在同步范围：${tableName}`)

  const incoming = { ...incomingOf(conflict), tableName, syncUid } as RecordChange
  const knowledge = knowledgeToKeep(db, viewOf(db, tables, conflict), choice)
  const writer = new RecordWriter(db, tables)
  if (choice === 'take-peer') {
    if (incoming.operation === 'delete') deleteDependentRecords(db, tables, incoming)
    else removeEmptiedLaterVersions(db, incoming)
    withoutCapture(db, () => writer.write(incoming))
  }
  // The decision itself brings it to the other PC.
  withoutCapture(db, () => writer.amend(conflict, knowledge))
  const baseRevision = Number(incoming.newRevision) || 1
  const decision = {
    tableName,
    syncUid,
    operation: hasRecord(db, conflict) ? ('update' as const) : ('delete' as const),
    baseRevision,
    newRevision: Math.max(readRecordRevision(db, conflict) ?? 1, baseRevision) + 1,
  }
  voidChangesOf(db, conflict, 'all')
  appendChange(db, decision)
  upsertRecordRevision(db, decision)
  closeConflict(db, conflict.id, statusOfChoice(choice))
  writer.finish()
}

/**
 * What the kept version must take over from the other one. Fails where it can't: a paid invoice
 * would be open again or gone on both PCs, or a pushed record gone, and be paid a second time.
 */
function knowledgeToKeep(
  db: Connection,
  view: SyncConflictView,
  choice: SyncConflictChoice,
): StoredValues {
  const { tableName, localValues, incomingValues } = view
  const keepsLocal = choice === 'keep-local'
  const [kept, lost] = keepsLocal ? [localValues, incomingValues] : [incomingValues, localValues]
  const [own, other, side] = keepsLocal
    ? ['保留本机', '采用对端', '本机']
    : ['采用对端', '保留本机', '对端']
  const batches = tableName === 'invoice' ? batchesUnknownTo(kept, lost) : []
  // Where both are paid, one of them has to go: the question has named the batches.
  if (batches.length && !batchesUnknownTo(lost, kept).length)
    throw new Error(
      `这张发票已在批次 ${batches.join('、')} 中报销，“${own}”会丢掉这笔报账记录，可能再付一次。请选择“${other}”。${side}改过的内容不会保留，还要用的请先记下，随后撤销该批，改正发票，再重新报账`,
    )
  const isDeleted = !Object.keys(kept).length
  const standing = joinClose(db, view, kept, lost)
  if (isDeleted && standing.archived_at)
    throw new Error(`这个月已经月结，“${own}”会删除它的报账记录。请选择“${other}”`)
  const pushes = joinPushes(tableName, { ...kept, ...standing }, lost)
  if (isDeleted && Object.keys(pushes).length)
    throw new Error(
      `这条记录已经推送过或可能推送过，“${own}”会把它删除，可能再付一次。请选择“${other}”，要删除的随后再删`,
    )
  return { ...standing, ...pushes }
}

/** Captured: they may be on their way to the other PC, which has no place for them any more. */
function deleteDependentRecords(db: Connection, tables: RecordTables, record: RecordIdentity) {
  for (const dependent of listDependentRecords(db, tables, record))
    deleteRecordBySyncUid(db, dependent)
}

function requireConflict(db: Connection, id: number): OpenConflict {
  const [conflict] = listOpenConflicts(db, 'id = ?', [id])
  if (!conflict) throw new Error('同步冲突不存在或已经处理')
  return conflict
}

function incomingOf({ incomingJson }: OpenConflict): Partial<SyncChange> {
  return parseJsonRecord(incomingJson) ?? {}
}
