/** Completes or takes back the carry-forward of a month that has a receipt of a combined close. */

import { parseJsonRecord } from '../../../shared/json.ts'
import { nextPeriod, type Period, payrollPeriodKey } from '../../../shared/periods.ts'
import {
  computeTemporaryPayrollRowTotals,
  type TemporaryPayrollRow,
} from '../../../shared/temp-payroll/row.ts'
import { type Connection, insertRow, updateRow } from '../../app/database/index.ts'
import { logRecordSnapshots, logTableSnapshot } from '../../worksheets/operations/index.ts'
import {
  assertTemporaryMonthCloseCanReverse,
  fingerprintTemporaryPayrollPeriod,
  stripTemporaryPeriodSystemColumns,
} from './close-receipts.ts'
import { insertTemporaryPayrollRecord, loadTemporaryPayrollRecords } from './records.ts'
import { totalColumns } from './save.ts'
import {
  findTemporaryPayrollPeriod,
  listTemporaryPayrollPeriodVersions,
  setTemporaryVersionStatus,
  type TemporaryPayrollPeriodRow,
} from './versions.ts'

const PERIODS = 'temporary_payroll_periods'

/**
 * Does nothing without a receipt or when the receipt is already marked as advanced, so a repeated
 * call does not carry the month twice. Where there is no current version, the receipt is still
 * marked, with null as its next version.
 */
export function carryTemporaryPayrollToNextMonth(db: Connection, period: Period, batchId: number) {
  const { receipt, current } = assertTemporaryMonthCloseCanReverse(db, period) ?? {}
  if (!receipt || receipt.advanced) return
  const next = current ? carryVersion(db, current, batchId) : null
  const batch = db.get<{ meta: string | null }>(
    'SELECT meta_json AS meta FROM operation_batches WHERE id = ?',
    [batchId],
  )
  if (!batch) throw new Error('缺少本次月结操作记录')
  // The other entries of the batch's meta are kept; only the receipt is written anew, with its
  // mark and the fingerprint of the carried version.
  const meta = {
    ...parseJsonRecord(batch.meta),
    temporaryMonthClose: { ...receipt, advanced: true, next },
  }
  updateRow(db, 'operation_batches', batchId, { meta_json: JSON.stringify(meta) })
}

/** Before the history month goes, for that holds the receipt. */
export function reverseTemporaryMonthClose(db: Connection, period: Period, batchId: number) {
  // Both the receipt and the current version must be there, and the month must have been carried,
  // or there is nothing to take back.
  const { receipt, current } = assertTemporaryMonthCloseCanReverse(db, period) ?? {}
  if (!receipt?.advanced || !receipt.source || !current) return
  const change = { batchId, action: 'cancel-archive' } as const
  const [carried] = listTemporaryPayrollPeriodVersions(db, receipt.unitKey, nextPeriod(period))
  // Records and period are logged before the deletes, since afterwards there would be no rows left
  // to snapshot. The records go first, as they refer to the period by its id.
  logTableSnapshot(db, {
    ...change,
    tableName: 'temporary_payroll_records',
    whereSql: 'period_id = ?',
    params: [carried.id],
  })
  logRecordSnapshots(db, { ...change, tableName: PERIODS, rows: [carried] })
  db.run('DELETE FROM temporary_payroll_records WHERE period_id = ?', [carried.id])
  db.run('DELETE FROM temporary_payroll_periods WHERE id = ?', [carried.id])

  // The closed month gets back the status noted in the receipt, which need not be a draft.
  const { status } = receipt.source
  logRecordSnapshots(db, {
    ...change,
    tableName: PERIODS,
    rows: [current],
    afterValues: { status },
  })
  setTemporaryVersionStatus(db, current.id, status)
}

/**
 * Logs the version as it was, with the status it is about to get, before changing it; both belong
 * to the caller's batch.
 */
export function archiveTemporaryPayrollVersion(
  db: Connection,
  version: TemporaryPayrollPeriodRow,
  batchId: number,
) {
  const afterValues = { status: 'archived' }
  logRecordSnapshots(db, {
    batchId,
    tableName: PERIODS,
    action: 'archive',
    rows: [version],
    afterValues,
  })
  setTemporaryVersionStatus(db, version.id, afterValues.status)
}

/**
 * Copies the version and its people into the next month as a new draft, then archives the source.
 * The result describes the copy as stored.
 */
function carryVersion(db: Connection, source: TemporaryPayrollPeriodRow, batchId: number) {
  const month = nextPeriod(source)
  const rows = loadTemporaryPayrollRecords(db, source.id).map(zeroTemporaryPayrollBackpay)
  // Later entries override those copied from the source, so month, totals, status and file details
  // must stay below the spread. Payments start as unpaid again, whatever the source had reached.
  const periodId = insertRow(db, PERIODS, {
    ...stripTemporaryPeriodSystemColumns(source),
    ...month,
    ...totalColumns(rows),
    import_version: 1,
    is_current: 1,
    status: 'draft',
    version_source: 'manual',
    has_manual_edits: 0,
    source_file_name: '',
    source_content_hash: '',
    salary_payment_status: 'unpaid',
    insurance_payment_status: 'unpaid',
    housing_payment_status: 'unpaid',
  })
  for (const row of rows) insertTemporaryPayrollRecord(db, periodId, row)
  archiveTemporaryPayrollVersion(db, source, batchId)
  const carried = findTemporaryPayrollPeriod(db, source.unit_key, payrollPeriodKey(month))
  if (!carried) throw new Error('临时工资下月结转保存失败')
  // Taken only after all records are inserted, so that the fingerprint covers the finished month.
  return { version: 1, fingerprint: fingerprintTemporaryPayrollPeriod(db, carried) }
}

/**
 * Back pay and back deductions belong to one month only: a back pay of 300 becomes 0 in the copy,
 * and its source is set to manual. The nested objects are copied, so the loaded row stays
 * unchanged.
 */
function zeroTemporaryPayrollBackpay(row: TemporaryPayrollRow): TemporaryPayrollRow {
  const zeroed: TemporaryPayrollRow = {
    ...row,
    earnings: { ...row.earnings, backPay: 0 },
    otherDeductions: { ...row.otherDeductions, backDeduction: 0 },
    amountSources: {
      ...row.amountSources,
      'earnings.backPay': 'manual',
      'otherDeductions.backDeduction': 'manual',
    },
  }
  // The spread still brings the old totals along, which count the removed amounts, so they are
  // computed again from the zeroed row.
  return { ...zeroed, totals: computeTemporaryPayrollRowTotals(zeroed) }
}
