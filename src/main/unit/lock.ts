/*
 * Decides whether business data already fixes who the unit is. It counts the rows of the
 * worksheets and of a fixed list of other tables; a single row is enough to lock. The state can be
 * shown to the user, or turned into an error that names the tables in the way.
 */
import { lockingTablesText, type UnitSettingsLockState } from '../../shared/app/settings.ts'
import { LOOKUP_WORKSHEET_NAMES } from '../../shared/worksheets/lookups.ts'
import { type Connection, countRows, tableNamesOf } from '../app/database/index.ts'
import { loadWorksheetDefinitions } from '../worksheets/definitions/index.ts'

/** What locks the unit besides the worksheets, and the name the user reads. */
const UNIT_LOCK_TABLES: readonly [table: string, name: string][] = [
  ['monthly_payroll_runs', '工资报账记录'],
  ['invoice', '发票登记'],
  ['reimbursement_batch', '报账批次'],
  ['reimbursement_source_item', '非发票报账明细'],
  ['travel_application_edit', '差旅申请'],
  ['payment_voucher', '付款凭证'],
  ['mobile_invoice_captures', '扫码发票记录'],
  ['integrated_direct_payment_entry', '一体化直接支付记录'],
  ['integrated_direct_payment_notice', '一体化直接支付通知'],
  ['history_salary_periods', '历史工资期间'],
  ['history_salary_records', '历史工资明细'],
  ['temporary_payroll_periods', '临聘工资期间'],
  ['temporary_payroll_records', '临聘工资明细'],
]

export function getUnitSettingsLockState(db: Connection): UnitSettingsLockState {
  // Lookup worksheets hold reference values, not business data, so their rows do not lock.
  const worksheets = loadWorksheetDefinitions()
    .filter(({ name }) => !LOOKUP_WORKSHEET_NAMES.includes(name))
    .map(({ name }): [string, string] => [name, name])
  // Counting rows in a table that does not exist would fail, so absent ones are dropped first.
  const existing = new Set(tableNamesOf(db))
  const tables = [...worksheets, ...UNIT_LOCK_TABLES]
    .filter(([table]) => existing.has(table))
    .map(([table, name]) => ({ name, rows: countRows(db, table) }))
    .filter(({ rows }) => rows > 0)
  // Two salaries and one housing row give a rowCount of 3.
  const rowCount = tables.reduce((sum, { rows }) => sum + rows, 0)
  return { locked: rowCount > 0, rowCount, tables }
}

export function assertUnitIsNotLocked(db: Connection) {
  const lock = getUnitSettingsLockState(db)
  if (!lock.locked) return
  throw new Error(
    `系统已有业务数据（${lockingTablesText(lock)}），只能修改预算项目编码和五险/个税/公积金缴存账户`,
  )
}
