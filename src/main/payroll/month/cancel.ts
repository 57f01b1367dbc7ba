/** Opens a closed month again, or gives up a close that stopped half-way. */

import type { MonthlyPayrollRun } from '../../../shared/payroll/runs/runs.ts'
import { type Period, payrollPeriodKey } from '../../../shared/periods.ts'
import { type Connection, transact, updateRow } from '../../app/database/index.ts'
import { writeLog } from '../../app/log/index.ts'
import { runExclusiveOperation } from '../../app/requests/index.ts'
import {
  assertTemporaryMonthCloseCanReverse,
  outdateRunsWithChangedLines,
  reverseTemporaryMonthClose,
} from '../../temp-payroll/ledger/index.ts'
import { enqueueSerialBusinessTask } from '../../worksheets/import/index.ts'
import { insertOperationBatch } from '../../worksheets/operations/index.ts'
import {
  hasAutomaticMonthCloseReceipt,
  removeAutomaticMonthCloseHistory,
} from '../history/index.ts'
import {
  getMonthlyPayrollRunById,
  listRunsOfMonth,
  logRunSnapshots,
  NO_OUTPUT_PATHS,
} from '../runs/index.ts'
import { resolveSalaryTablesCloseState } from './advance.ts'
import { listCompletedArchiveMoves } from './archive-files.ts'
import {
  CANCEL_LOG_SCOPE,
  cleanupPartiallyArchivedGeneratedFiles,
  deleteArchiveCopies,
  renameRestoredOriginals,
  restoreArchivedRunSourceFiles,
} from './restore-files.ts'
import {
  assertMonthCloseReversible,
  restoreBackpayFieldsAfterReverse,
  reverseSalaryTablesPeriodAdvance,
} from './reverse.ts'

/**
 * The run id only picks the month: in the end all runs of that month are opened again. The task
 * waits in the queue that the close uses too, so a close and its cancellation do not mix their
 * steps.
 */
export function cancelMonthlyPayrollMonthClose(runId: number): Promise<MonthlyPayrollRun> {
  return enqueueSerialBusinessTask(() =>
    runExclusiveOperation('撤销月结', () => performCancelMonthlyPayrollMonthClose(runId)),
  )
}

/**
 * The run's archivedAt decides the way. Without it the close never reached its last write, and
 * only the finished steps are taken back; with it the whole close is reversed.
 */
async function performCancelMonthlyPayrollMonthClose(runId: number): Promise<MonthlyPayrollRun> {
  const run = getMonthlyPayrollRunById(runId)
  if (!run) throw new Error('未找到要取消月结的工资报账记录')
  const period = { year: run.year, month: run.month }
  if (!run.archivedAt) {
    await transact((db) => cancelIncompleteMonthClose(db, period))
    // The run was read before the transaction, so the new state is laid over the old values here
    // instead of reading it again.
    return { ...run, isOutdated: true, canCancelIncompleteMonthClose: false }
  }

  // Archive copies are deleted only after this transaction has committed, for a deleted file would
  // not come back with a rollback. From then on the month is open, so a failed cleanup is logged
  // and not thrown.
  const { batchId, files } = await transact((db) => reopenMonth(db, runId, period))
  try {
    await transact((db) => deleteArchiveCopies(db, batchId, files))
    await cleanupPartiallyArchivedGeneratedFiles(batchId, files)
  } catch (error) {
    writeLog('warn', CANCEL_LOG_SCOPE, '反月结已完成，部分旧归档文件未清理：', error)
  }
  return getMonthlyPayrollRunById(runId) ?? run
}

function reopenMonth(db: Connection, id: number, period: Period) {
  // Checked before the first write: if a table was edited since the close, this throws and the
  // month stays closed as it was.
  const close = assertMonthCloseReversible(db, period)
  const runs = listRunsOfMonth(db, period)
  const archived = runs.filter(({ archivedAt }) => archivedAt)
  // Collected before the loop below empties the archive columns; the cleanup after the commit
  // still needs the old paths.
  const files = { runs: archived, moves: listCompletedArchiveMoves(db, period) }
  const batchId = insertOperationBatch(db, {
    kind: 'monthly-payroll.cancel-month-close',
    targetType: 'monthly-payroll',
    targetName: payrollPeriodKey(period),
    reason: '取消月结并清理生成文件',
    meta: { id, ...period },
  })
  logRunSnapshots(db, batchId, 'cancel-archive', archived)

  reverseSalaryTablesPeriodAdvance(db, batchId, close)
  restoreBackpayFieldsAfterReverse(db, batchId, close)
  restoreArchivedRunSourceFiles(files)
  renameRestoredOriginals(db, files)
  if (close.hasAutomaticHistory) unsealMonth(db, period, batchId)
  // Each run of the month loses its archive and output paths, also those that were not archived.
  // Such a run cannot be closed until its files have been generated or exported again.
  const open = { archived_at: null, archive_dir: null, archive_manifest: null, ...NO_OUTPUT_PATHS }
  for (const run of runs) updateRow(db, 'monthly_payroll_runs', run.id, open)
  outdateRunsWithChangedLines(db, close.schoolHiredLines)
  return { batchId, files }
}

/** Some import files may lie in the month's folder by now, so the month must be generated again. */
function cancelIncompleteMonthClose(db: Connection, period: Period) {
  const runs = listRunsOfMonth(db, period)
  if (runs.some(({ archivedAt }) => archivedAt))
    throw new Error('该月已经完成，不能按未完成月结撤销。')
  // 'to' means that the tables already stand in the next month. A close that failed while moving
  // files, or inside the advance itself, left them in the old month, and then there is nothing to
  // turn back.
  const isAdvanced = resolveSalaryTablesCloseState(period) === 'to'
  const close = isAdvanced ? assertMonthCloseReversible(db, period) : undefined
  assertTemporaryMonthCloseCanReverse(db, period)
  if (!hasAutomaticMonthCloseReceipt(db, period))
    throw new Error('缺少本机未完成月结的可靠留痕，请保留备份交维护核对，不能自动删除历史。')

  // Must be read before the batch below is inserted. The query skips moves older than the newest
  // 'cancel-incomplete' batch, so afterwards it would find none and the sources would stay in the
  // archive.
  const moves = listCompletedArchiveMoves(db, period)
  const batchId = insertOperationBatch(db, {
    kind: 'monthly-payroll.cancel-incomplete',
    targetType: 'monthly-payroll',
    targetName: payrollPeriodKey(period),
    reason: '撤销未完成月结，保留当前工资，重新生成报表',
  })
  logRunSnapshots(db, batchId, 'cancel-archive', runs)
  restoreArchivedRunSourceFiles({ runs, moves })
  if (close) {
    reverseSalaryTablesPeriodAdvance(db, batchId, close)
    restoreBackpayFieldsAfterReverse(db, batchId, close)
  }
  unsealMonth(db, period, batchId)
  // An outdated run is not chosen by the close, which forces new reports first.
  for (const { id } of runs) updateRow(db, 'monthly_payroll_runs', id, { is_outdated: 1 })
}

function unsealMonth(db: Connection, period: Period, batchId: number) {
  reverseTemporaryMonthClose(db, period, batchId)
  removeAutomaticMonthCloseHistory(db, period, batchId)
}
