/** Takes the salary tables into the next month. The close's batch keeps every row as it was. */

import { parseNumberLoose } from '../../../shared/money.ts'
import type { PeriodAdvance } from '../../../shared/payroll/month/month.ts'
import {
  hasField,
  type SalaryRow,
  type SalaryTable,
} from '../../../shared/payroll/tables/salary-people.ts'
import {
  formatPeriodZh,
  nextPeriod,
  type Period,
  parsePeriodParts,
  payrollPeriodKey,
  samePeriod,
} from '../../../shared/periods.ts'
import {
  BACKPAY_FIELDS,
  SALARY_PERIOD_FIELDS,
  SALARY_WORKSHEET_NAMES,
} from '../../../shared/worksheets/salary.ts'
import { classifySalaryTablesCloseSide } from '../../../shared/worksheets/salary-tables.ts'
import { now } from '../../app/clock.ts'
import { type Connection, type Row, updateRow } from '../../app/database/index.ts'
import { logRecordSnapshots } from '../../worksheets/operations/index.ts'
import { loadSalaryTable } from '../tables/index.ts'
import { recomputeSalaryTablesAfterBackpayReset } from '../write-back/index.ts'

/** Whether the tables still hold the month, or an earlier close has advanced them. */
export function resolveSalaryTablesCloseState(period: Period): 'empty' | 'from' | 'to' {
  const tables = loadSalaryTables().map((table) => summarizeTablePeriods(table, period))
  const side = classifySalaryTablesCloseSide(tables)
  // Only a mixed state is an error. The message lists the months found in each table, so that the
  // user can see which one is out of step.
  if (side !== 'mixed') return side
  const summaries = tables.map((table) => `${table.worksheetName}：${table.periodSummary}`)
  throw new Error(
    `三张工资表的月份与本次月结不一致，不能继续。当前为：${summaries.join('；')}；本次应处理 ${formatPeriodZh(period)}。请先把三张表统一到本月后再月结。`,
  )
}

/** Back pay and back deductions are for one month only. */
export function zeroBackpayFieldsAtMonthClose(db: Connection, batchId: number) {
  // Collects the ids of the changed rows per table; the recomputation at the end needs them.
  const zeroed = new Map<string, number[]>()
  for (const table of loadSalaryTables()) {
    const fields = BACKPAY_FIELDS.filter((field) => hasField(table, field))
    // A row counts as soon as one of the fields is not zero; all the back pay fields its table has
    // are then set to 0. Rows without such amounts get neither a log entry nor a new timestamp.
    const rows = table.rows.filter((row) => fields.some((field) => parseNumberLoose(row[field])))
    if (!rows.length) continue
    const zeros = Object.fromEntries(fields.map((field) => [field, 0]))
    const tableName = table.worksheet.name
    const change = { batchId, tableName, worksheetName: tableName, action: 'update' } as const
    // Logs the rows as they were loaded, under the batch's id. findBackpayTakenOff later reads the
    // old 补发工资 from these 'update' entries.
    logRecordSnapshots(db, { ...change, rows, afterValues: zeros })
    for (const { id } of rows) updateRow(db, tableName, id, stamped(zeros))
    zeroed.set(
      tableName,
      rows.map(({ id }) => id),
    )
  }
  // Runs after all tables are zeroed, so that it does not work with amounts still to be cleared.
  // The ids are undefined if 其他工资 had nothing to zero.
  if (zeroed.size) recomputeSalaryTablesAfterBackpayReset(db, zeroed.get('其他工资'))
}

/** Finds no row where an earlier attempt has moved them all. */
export function advanceSalaryTablesPeriod(
  db: Connection,
  batchId: number,
  from: Period,
): PeriodAdvance {
  const to = nextPeriod(from)
  // Stamped once, so all rows moved by this call share one timestamp. Closing month 12 of 2024
  // writes '2025' and '1', both as text.
  const afterValues = stamped({ 业务年度: String(to.year), 月份: String(to.month) })
  const worksheetRows = loadSalaryTables().map((table) => {
    const worksheetName = table.worksheet.name
    // Rows of other months, or with an unreadable one, stay where they are. A table without
    // matching rows still reports a rowCount of 0.
    const rows = table.rows.filter((row) => isRowOfPeriod(row, from))
    const change = { batchId, tableName: worksheetName, worksheetName }
    // The action name is what findBackpayTakenOff searches for; changing it here alone would break
    // that lookup.
    logRecordSnapshots(db, { ...change, action: 'period-advance', rows, afterValues })
    for (const { id } of rows) updateRow(db, worksheetName, id, afterValues)
    return { worksheetName, rowCount: rows.length }
  })
  return { from, to, worksheetRows }
}

/** The back pay that the month's last close has taken off the row, though it may be cancelled by now. */
export function findBackpayTakenOff(
  db: Connection,
  tableName: string,
  syncUid: string,
  closed: Period,
): number {
  // The newest batch that advanced this very row comes first, and only that one is used. The LEFT
  // JOIN keeps it even if it zeroed nothing for the row: the amount is then NULL, instead of an
  // older batch's amount being taken by mistake. ?1 stands in two places, so three parameters are
  // enough.
  const taken = db.get(
    `
    SELECT zeroed.before_values ->> '补发工资' AS amount
    FROM operation_batches AS batch
      JOIN record_change_logs AS advanced
        ON advanced.batch_id = batch.id AND advanced.action = 'period-advance'
      LEFT JOIN record_change_logs AS zeroed
        ON zeroed.batch_id = batch.id AND zeroed.action = 'update'
          AND zeroed.before_values ->> 'sync_uid' = ?1
    WHERE batch.kind = 'monthly-payroll.archive-month' AND batch.target_name = ?2
      AND advanced.table_name = ?3 AND advanced.before_values ->> 'sync_uid' = ?1
    ORDER BY batch.created_at DESC, batch.id DESC`,
    [syncUid, payrollPeriodKey(closed), tableName],
  )
  return parseNumberLoose(taken?.amount)
}

export function loadSalaryTables(): SalaryTable[] {
  return SALARY_WORKSHEET_NAMES.map((name) => loadSalaryTable(name))
}

export function hasPeriodFields(table: SalaryTable): boolean {
  return SALARY_PERIOD_FIELDS.every((field) => hasField(table, field))
}

/**
 * Reads the two fixed columns only; the function of the same name for history rows also accepts
 * other headers.
 */
export function periodOfRow(row: Row): Period | undefined {
  return parsePeriodParts(row.业务年度, row.月份)
}

/**
 * False if either month is missing, so a row without a readable month never counts as belonging to
 * the period.
 */
export function isRowOfPeriod(row: SalaryRow, period?: Period): boolean {
  const own = periodOfRow(row)
  return Boolean(own && period && samePeriod(own, period))
}

/**
 * Returns a copy, in which the current time replaces any md_updated_at already among the values.
 */
export function stamped(values: Row): Row {
  return { ...values, md_updated_at: now().toISOString() }
}

function summarizeTablePeriods(table: SalaryTable, period: Period) {
  const { worksheet, rows } = table
  if (!hasPeriodFields(table))
    throw new Error(`${worksheet.name} 缺少业务年度或月份，不能执行本地主本月结。`)
  // Rows without a valid month form a group of their own, so they show up in the summary instead
  // of vanishing. With 8 rows in the month to close and 2 blank ones, totalRows is 10, fromRows 8
  // and toRows 0, which reveals the gap.
  const months = Map.groupBy(rows.map(periodOfRow), (own) =>
    own ? formatPeriodZh(own) : '月份为空或无效',
  )
  // The lookup has to format the month exactly as the grouping did, since the formatted text is
  // the key.
  const countOf = (month: Period) => months.get(formatPeriodZh(month))?.length ?? 0
  const entries = Array.from(months, ([month, { length }]) => `${month}${length}行`)
  return {
    worksheetName: worksheet.name,
    totalRows: rows.length,
    fromRows: countOf(period),
    toRows: countOf(nextPeriod(period)),
    periodSummary: entries.join('、') || '无数据',
  }
}
