/** Takes the salary tables back into a closed month, by what the close's batch has kept. */

import { isRecord, parseJsonRecord } from '../../../shared/json.ts'
import {
  hasField,
  type SalaryRow,
  type SalaryTable,
} from '../../../shared/payroll/tables/salary-people.ts'
import { type Period, payrollPeriodKey } from '../../../shared/periods.ts'
import { BACKPAY_FIELDS, SALARY_PERIOD_FIELDS } from '../../../shared/worksheets/salary.ts'
import { type Connection, type Row, updateRow } from '../../app/database/index.ts'
import {
  assertTemporaryMonthCloseCanReverse,
  type SchoolHiredLines,
} from '../../temp-payroll/ledger/index.ts'
import { logRecordSnapshots } from '../../worksheets/operations/index.ts'
import { recomputeSalaryTablesAfterBackpayReset } from '../write-back/index.ts'
import {
  hasPeriodFields,
  isRowOfPeriod,
  loadSalaryTables,
  periodOfRow,
  stamped,
} from './advance.ts'

/**
 * Found once by assertMonthCloseReversible and handed to the two functions that restore rows,
 * which use its id to read the close's logs.
 */
export interface CloseBatch {
  id: number
  /**
   * True only when the batch's meta says enabled with exactly true; absent meta counts as false.
   */
  hasAutomaticHistory: boolean
  /** As they were at the close. */
  schoolHiredLines: SchoolHiredLines
}

/** A row as the close logged it, and as it is now. */
interface LoggedRow {
  /**
   * No current row means that it was deleted after the close.
   */
  before: Row
  after: Row
  current?: SalaryRow
}

/** Answers the batch of the close, once it is sure that no row has changed since. */
export function assertMonthCloseReversible(db: Connection, period: Period): CloseBatch {
  assertTemporaryMonthCloseCanReverse(db, period)
  const batch = findMonthCloseBatch(db, period)
  if (!batch) throw new Error('缺少月结操作记录，不能安全反月结。')
  if (!batch.hasAdvance) throw new Error('缺少工资月份推进快照，不能安全反月结。')
  // Every table is checked before the caller gets a batch to work with, so a fault in the last one
  // is found before the first is changed.
  for (const table of loadSalaryTables()) {
    const { name } = table.worksheet
    if (!hasPeriodFields(table)) throw new Error(`${name}结构不完整，不能安全反月结。`)
    const advanced = readLoggedRows(db, batch.id, table, 'period-advance')
    // The close logs one advance for each row, so 120 logs against 121 rows mean someone was
    // added. One deletion and one addition would keep the counts equal, but the deleted row then
    // has no current row and fails the next check.
    if (advanced.length !== table.rows.length)
      throw new Error(`${name}在月结后新增或删除了人员，不能反月结。`)
    if (!advanced.every(isAsCloseLeftIt))
      throw new Error(`${name}在月结后已被修改，不能反月结。请保留已封存历史，在当前月份处理调整。`)
  }
  const { automaticHistory, schoolHiredLines } = parseJsonRecord(batch.meta) ?? {}
  const hasAutomaticHistory = isRecord(automaticHistory) && automaticHistory.enabled === true
  return {
    id: batch.id,
    hasAutomaticHistory,
    schoolHiredLines: new Map(Array.isArray(schoolHiredLines) ? schoolHiredLines : []),
  }
}

/**
 * Writes row by row and throws on the first that does not fit, so the caller needs one transaction
 * around it to take back the rows already restored.
 */
export function reverseSalaryTablesPeriodAdvance(
  db: Connection,
  batchId: number,
  close: CloseBatch,
) {
  for (const table of loadSalaryTables()) {
    const tableName = table.worksheet.name
    const change = { batchId, tableName, worksheetName: tableName }
    const advanced = readLoggedRows(db, close.id, table, 'period-advance')
    for (const { before, after, current } of advanced) {
      if (!periodOfRow(before) || !periodOfRow(after))
        throw new Error('月结恢复记录不完整或工资数据已变化，反月结已取消')
      // The row must still stand in the period the close moved it to, or the old period would
      // overwrite a later change.
      if (!current || !isRowOfPeriod(current, periodOfRow(after)))
        throw new Error('工资期间在恢复过程中发生变化，反月结已取消')
      // Only the period columns go back; other values in the row stay as they are.
      const afterValues = stamped(pick(before, SALARY_PERIOD_FIELDS))
      logRecordSnapshots(db, { ...change, action: 'period-restore', rows: [current], afterValues })
      updateRow(db, tableName, current.id, afterValues)
    }
  }
}

export function restoreBackpayFieldsAfterReverse(
  db: Connection,
  batchId: number,
  close: CloseBatch,
) {
  let isAnyRestored = false
  for (const table of loadSalaryTables()) {
    const tableName = table.worksheet.name
    const change = { batchId, tableName, worksheetName: tableName }
    // A survivor's amount from the workbook stood only in the totals: no recompute brings it back.
    const totals = tableName === '其他工资' ? ['应发工资小计', '实发合计'] : []
    // The tables do not share all of these columns, so those a table lacks are left out.
    const fields = [...BACKPAY_FIELDS, ...totals].filter((field) => hasField(table, field))
    for (const { before, current } of readLoggedRows(db, close.id, table, 'update')) {
      // A row that is gone is passed over here, not treated as an error.
      if (!current) continue
      logRecordSnapshots(db, { ...change, action: 'restore', rows: [current] })
      updateRow(db, tableName, current.id, stamped(pick(before, fields)))
      isAnyRestored = true
    }
  }
  // Runs once after all tables, since the totals must be worked out from the restored fields.
  if (isAnyRestored) recomputeSalaryTablesAfterBackpayReset(db)
}

/** Of several attempts the one counts that advanced the tables. */
function findMonthCloseBatch(db: Connection, period: Period) {
  // An attempt that advanced the tables comes before newer ones that did not: batch 7 with an
  // advance wins over batch 9 without. If none has one, the newest is answered with hasAdvance 0,
  // which gives its own error.
  return db.get<{ id: number; meta: string | null; hasAdvance: number }>(
    `
    SELECT id, meta_json AS meta,
      EXISTS (
        SELECT 1
        FROM record_change_logs
        WHERE batch_id = batch.id AND action = 'period-advance') AS hasAdvance
    FROM operation_batches AS batch
    WHERE kind = 'monthly-payroll.archive-month' AND target_name = ?
    ORDER BY hasAdvance DESC, created_at DESC, id DESC
    LIMIT 1`,
    [payrollPeriodKey(period)],
  )
}

/**
 * The current rows are those of the table passed in, so they are as fresh as the caller's load.
 */
function readLoggedRows(
  db: Connection,
  batchId: number,
  { worksheet, rows }: SalaryTable,
  action: 'period-advance' | 'update',
): LoggedRow[] {
  const byId = new Map(rows.map((row) => [row.id, row]))
  const logs = db.all<{ recordId: number | null; before: string | null; after: string | null }>(
    `
    SELECT record_id AS recordId, before_values AS "before", after_values AS "after"
    FROM record_change_logs
    WHERE batch_id = ? AND table_name = ? AND action = ?
    ORDER BY id`,
    [batchId, worksheet.name, action],
  )
  return logs.map((log) => {
    const [before, after] = [log.before, log.after].map(
      (text) => parseJsonRecord(text) ?? {},
    ) as Row[]
    // The id in the snapshot goes first; the log's own record id serves when the snapshot has
    // none.
    return { before, after, current: byId.get(Number(before.id ?? log.recordId)) }
  })
}

function isAsCloseLeftIt({ before, after, current }: LoggedRow) {
  if (!current || !isRowOfPeriod(current, periodOfRow(after))) return false
  // Where both snapshots hold a column, the later value counts. The period columns are left out
  // because isRowOfPeriod has judged them already.
  const compared = Object.entries({ ...before, ...after }).filter(
    ([column]) =>
      !column.startsWith('md_') && !['sync_uid', ...SALARY_PERIOD_FIELDS].includes(column),
  )
  // Compared as text, so 12.5 equals “12.5” and null equals an empty text, but 0 differs from
  // null. Without the length test an empty log would pass, as every is true on an empty list.
  return (
    compared.length > 0 &&
    compared.every(([column, value]) => String(value ?? '') === String(current[column] ?? ''))
  )
}

/**
 * A column the row lacks is left out and not set to null, so an update made from the result does
 * not touch it.
 */
function pick(row: Row, columns: readonly string[]): Row {
  return Object.fromEntries(Object.entries(row).filter(([column]) => columns.includes(column)))
}
