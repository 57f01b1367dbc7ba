/*
 * Finds the stored versions of a month's ledger for the unit named in the settings and decides
 * whether a change may build on one. Month keys such as 2024-05 are checked and split into year
 * and month before they reach SQL, and rows come back as stored. Whoever wants to change a month
 * passes the version number last seen, so work based on a superseded version is refused. The one
 * write here sets a version's status.
 */
import {
  historyUnitKey,
  parseHistoryFieldConfigs,
} from '../../../shared/payroll/history/history.ts'
import { schoolHireCloseReceipts } from '../../../shared/payroll/history/school-hire-closes.ts'
import {
  isMonthKey,
  type Period,
  payrollPeriodKey,
  periodOfDate,
  periodOfKey,
  previousPayrollPeriod,
} from '../../../shared/periods.ts'
import { parseTemporaryPayrollFunding } from '../../../shared/temp-payroll/funding.ts'
import type { TemporaryPayrollStatus } from '../../../shared/temp-payroll/ledger.ts'
import { now } from '../../app/clock.ts'
import type { Connection, Row } from '../../app/database/index.ts'
import { readUnitSettings } from '../../app/settings/index.ts'
import { listHistoryPeriodRows } from '../../payroll/history/index.ts'
import { parseStoredJsonObject } from './stored-json.ts'

export interface TemporaryPayrollUnitContext {
  unitKey: string
  unitCode: string
  unitName: string
  /** The unit has school-hired staff. */
  enabled: boolean
}

/** One version of a month's ledger, as it is stored. */
export type TemporaryPayrollPeriodRow = Row &
  Period & {
    id: number
    unit_key: string
    unit_name: string
    import_version: number
    /**
     * Flags are stored as 0 or 1, since SQLite has no boolean type. Columns not listed in this
     * type, such as version_source and funding_json, are reached through Row.
     */
    is_current: number
    status: TemporaryPayrollStatus
    source_file_name: string
    source_content_hash: string
    has_manual_edits: number
    row_count: number
    people_count: number
    gross_pay: number
    deduction_total: number
    net_pay: number
    employer_total: number
    personal_tax: number
    salary_payment_status: string
    insurance_payment_status: string
    housing_payment_status: string
    remark: string
    created_at: string
    updated_at: string
  }

export function readTemporaryPayrollUnitContext(db: Connection): TemporaryPayrollUnitContext {
  const { unitImportCode, unitFullName, hasTemporaryStaff } = readUnitSettings(db)
  return {
    unitKey: historyUnitKey(unitImportCode, unitFullName),
    unitCode: unitImportCode,
    unitName: unitFullName,
    enabled: hasTemporaryStaff === true,
  }
}

/** Without a version number, the month's current version. */
export function findTemporaryPayrollPeriod(
  db: Connection,
  unitKey: string,
  periodKey: string,
  version?: number,
): TemporaryPayrollPeriodRow | undefined {
  const { year, month } = parseYearMonthKey(periodKey)
  if (version !== undefined && !(Number.isInteger(version) && version > 0))
    throw new Error('临时工资版本号无效')
  // One query serves both cases: version 3 gives import_version = 3, no version gives is_current =
  // 1. Testing version for truth is enough because 0 was refused above. Either way at most one row
  // matches, by the table's unique constraints.
  return db.get<TemporaryPayrollPeriodRow>(
    `
    SELECT *
    FROM temporary_payroll_periods
    WHERE unit_key = ? AND year = ? AND month = ? AND ${version ? 'import_version' : 'is_current'} = ?`,
    [unitKey, year, month, version ?? 1],
  )
}

export function getTemporaryPayrollVersion(
  db: Connection,
  periodKey: string,
  version: number,
): TemporaryPayrollPeriodRow {
  // The unit key comes from today's settings, so a version stored under another key is reported as
  // missing.
  const { unitKey } = readTemporaryPayrollUnitContext(db)
  const stored = findTemporaryPayrollPeriod(db, unitKey, periodKey, version)
  if (!stored) throw new Error(`${periodKey} 的临时工资第 ${version} 版不存在`)
  return stored
}

/** Oldest first. */
export function listTemporaryPayrollPeriodVersions(
  db: Connection,
  unitKey: string,
  { year, month }: Period,
) {
  return db.all<TemporaryPayrollPeriodRow>(
    `
    SELECT *
    FROM temporary_payroll_periods
    WHERE unit_key = ? AND year = ? AND month = ?
    ORDER BY import_version`,
    [unitKey, year, month],
  )
}

/** One for each month of the unit, newest month first. */
export function listCurrentVersions(db: Connection) {
  return db.all<TemporaryPayrollPeriodRow>(
    `
    SELECT *
    FROM temporary_payroll_periods
    WHERE unit_key = ? AND is_current = 1
    ORDER BY year DESC, month DESC`,
    [readTemporaryPayrollUnitContext(db).unitKey],
  )
}

/** The month after the last close; else the newest open one; else the last calendar month. */
export function guessCurrentTemporaryPayrollPeriod(db: Connection): string {
  const afterCloses = listHistoryPeriodRows(db)
    .flatMap((month) => schoolHireCloseReceipts(parseHistoryFieldConfigs(month.field_configs_json)))
    .map(({ nextPeriod }) => nextPeriod)
  // YYYY-MM keys sort as text in calendar order. The latest month wins, not the most recent act of
  // closing: if June 2024 was closed first and May after it, the answer is still 2024-07.
  const afterLastClose = afterCloses.sort().at(-1)
  if (afterLastClose) return afterLastClose
  const months = listCurrentVersions(db)
  // The list is newest first, so this finds the newest month not archived. If all are archived, it
  // falls back to the newest archived one, not to the month after it.
  const newest = months.find(({ status }) => status !== 'archived') ?? months.at(0)
  return payrollPeriodKey(newest ?? previousPayrollPeriod(periodOfDate(now())))
}

export function assertTemporaryPayrollMonthEditable(db: Connection, periodKey: string) {
  const { unitKey } = readTemporaryPayrollUnitContext(db)
  // A month without a ledger passes. Neither the unit's switch nor a version number is checked
  // here.
  if (findTemporaryPayrollPeriod(db, unitKey, periodKey)?.status === 'archived')
    throw new Error('本月校聘工资已归档，不能修改')
}

/** The month's current version, if it has one; fails unless a change may build on it. */
export function findEditableTemporaryPayrollPeriod(
  db: Connection,
  periodKey: string,
  expectedVersion: number,
) {
  // Comes first, so an archived month is refused for that reason even if the unit is switched off
  // or the version is stale.
  assertTemporaryPayrollMonthEditable(db, periodKey)
  const unit = readTemporaryPayrollUnitContext(db)
  const current = findTemporaryPayrollPeriod(db, unit.unitKey, periodKey)
  assertTemporaryPayrollEditable(unit, current, expectedVersion)
  return current
}

function assertTemporaryPayrollEditable(
  unit: TemporaryPayrollUnitContext,
  current: TemporaryPayrollPeriodRow | undefined,
  expectedVersion: number,
) {
  if (!unit.enabled) throw new Error('临时人员工资功能已停用，请先在单位设置中启用')
  if (!Number.isSafeInteger(expectedVersion) || expectedVersion < 0)
    throw new Error('临时工资 expectedVersion 无效，请刷新后重试')
  // Version 0 stands for a month with no ledger yet, so a first save must expect 0. If a page was
  // opened on version 3 and version 4 has been saved since, 4 !== 3 refuses the change instead of
  // building on old data.
  if ((current?.import_version ?? 0) !== expectedVersion)
    throw new Error('临时工资版本已变化，请刷新并重新核对后保存')
  if (current?.status === 'archived') throw new Error('该月临时工资已归档，不能修改；请先撤销归档')
}

/**
 * Checks nothing about the version or the status text, so that is up to the caller; an id without
 * a row changes nothing.
 */
export function setTemporaryVersionStatus(db: Connection, periodId: number, status: string) {
  db.run(
    `
    UPDATE temporary_payroll_periods
    SET status = ?, updated_at = CURRENT_TIMESTAMP
    WHERE id = ?`,
    [status, periodId],
  )
}

/**
 * Throws on damaged JSON, which also makes the ledger view of that version fail rather than show
 * empty funding.
 */
export function fundingOf(version?: TemporaryPayrollPeriodRow) {
  return parseTemporaryPayrollFunding(
    parseStoredJsonObject(version?.funding_json, '临时工资资金归属'),
  )
}

export function parseYearMonthKey(key: string): Period {
  if (!isMonthKey(key)) throw new Error(`月份格式应为有效的 YYYY-MM：${key}`)
  return periodOfKey(key)
}
