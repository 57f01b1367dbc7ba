/** Back deductions that earlier versions recorded in a run. They are settled here; none is made. */

import type { FinalResultAction } from '../../../shared/adjustments/assessment/types.ts'
import {
  type FinalDeductionItem,
  type FinalDeductionRunRow,
  parseFinalReportSnapshot,
} from '../../../shared/payroll/outputs/final-deductions.ts'
import type { InsuranceFinalResult } from '../../../shared/payroll/outputs/report.ts'
import { type Period, payrollPeriodKey } from '../../../shared/periods.ts'
import { toTrimmedText } from '../../../shared/text.ts'
import { now } from '../../app/clock.ts'
import { type Connection, getDatabase, transact, updateRow } from '../../app/database/index.ts'
import { readUnitSettings } from '../../app/settings/index.ts'
import {
  collectFinalDeductionResults,
  outdateRunsAndBackpayFiles,
} from '../../payroll/runs/index.ts'
import { snapshotPayrollWriteBackState } from '../../payroll/write-back/index.ts'
import { insertOperationBatch, logRecordSnapshots } from '../../worksheets/operations/index.ts'

/**
 * Links each action to the status it leads to and to the member that receives the time.
 */
const OUTCOMES = {
  execute: { status: 'executed', timeMember: 'executedAt' },
  cancel: { status: 'cancelled', timeMember: 'cancelledAt' },
} as const

export async function listFinalDeductionResults(): Promise<InsuranceFinalResult[]> {
  return collectOfUnit(await getDatabase()).items.map(({ result }) => result)
}

/**
 * Settles one scheduled result as executed or cancelled. The log entries, the changed run
 * snapshots and the outdating of the period's files belong to one transaction, so a failure in one
 * of them leaves none behind.
 */
export async function updateFinalDeductionResultStatus(
  change: FinalResultAction,
): Promise<InsuranceFinalResult> {
  const evidence = toTrimmedText(change?.evidence)
  // The evidence is tested first, so a missing request is refused before its action is read.
  // `Object.hasOwn` keeps out inherited names such as 'toString'.
  if (!evidence || !Object.hasOwn(OUTCOMES, change.action))
    throw new Error('需提供实际执行或取消依据')
  const { status, timeMember } = OUTCOMES[change.action]

  return transact((db) => {
    const { rows: runs, items } = collectOfUnit(db)
    const item = items.find(({ result }) => result.key === change.key)
    if (!item) throw new Error('最终补扣结果不存在')
    // Repeating a settled action gives back the stored result and writes nothing. This comes
    // before the period check, so a repeat also succeeds after the period has been sealed; the new
    // evidence is not kept.
    if (item.result.status === status) return item.result
    const period = requireOpenPeriod(db, item)
    if (item.result.status !== 'scheduled') throw new Error('已执行或已取消结果不能普通重来')
    // Only cancelling is held back by an upload; marking the result as executed stays possible.
    if (status === 'cancelled' && mayBackpayBeUploaded(db, period))
      throw new Error('本期存在已上传或结果不明补发，不能普通取消')

    // The computed member adds only the time that fits the action: 'cancel' sets status
    // 'cancelled' and cancelledAt, and leaves executedAt alone.
    const result = { ...item.result, status, evidence, [timeMember]: now().toISOString() }
    const batchId = insertOperationBatch(db, {
      kind: `insurance-assessment.${change.action}`,
      targetType: 'monthly-payroll-run',
      targetName: String(item.runId),
      reason: evidence,
    })
    // Every copy: two that differ would stop all reading of the unit's results.
    for (const run of runs) replaceResultInRun(db, run, result, batchId)
    outdateRunsAndBackpayFiles(db, period)
    return result
  })
}

function collectOfUnit(db: Connection) {
  return collectFinalDeductionResults(db, readUnitSettings(db).unitFullName)
}

/**
 * A result can be changed only while its run is unarchived, the current period is known and
 * unsealed, and its execution month equals the key of that period.
 */
function requireOpenPeriod(db: Connection, { archived, result }: FinalDeductionItem): Period {
  const { period, sealed } = snapshotPayrollWriteBackState(db)
  if (archived || sealed || !period || result.executionMonth !== payrollPeriodKey(period))
    throw new Error('执行期已变更或封存，需专门核实，不可普通修改')
  return period
}

/**
 * An unknown outcome counts like a success, because the upload may have arrived.
 */
function mayBackpayBeUploaded(db: Connection, { year, month }: Period) {
  const sql = `
    SELECT 1
    FROM monthly_payroll_backpay_push_ledger
    WHERE year = ? AND month = ? AND outcome IN ('success', 'unknown')`
  return db.get(sql, [year, month]) !== undefined
}

/**
 * Runs that do not hold the key are left alone, without a log entry or an update; this also covers
 * a run whose snapshot yields no results.
 */
function replaceResultInRun(
  db: Connection,
  { id, year, month, archivedAt, reportSnapshot }: FinalDeductionRunRow,
  result: InsuranceFinalResult,
  batchId: number,
) {
  const snapshot = parseFinalReportSnapshot(reportSnapshot)
  const held = snapshot?.insuranceFinalResults
  if (!held?.some(({ key }) => key === result.key)) return
  const tableName = 'monthly_payroll_runs'
  const before = { id, year, month, archived_at: archivedAt, report_snapshot: reportSnapshot }
  // The old row is logged before the update, under the column names of the table and not the
  // camelCase names of the query.
  logRecordSnapshots(db, { batchId, tableName, action: 'update', rows: [before] })
  // The position of the result in the list and the other members of the snapshot are kept; only
  // the entry with the same key is exchanged.
  const insuranceFinalResults = held.map((own) => (own.key === result.key ? result : own))
  updateRow(db, tableName, id, {
    report_snapshot: JSON.stringify({ ...snapshot, insuranceFinalResults }),
  })
}
