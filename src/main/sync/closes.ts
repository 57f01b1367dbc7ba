/**
 * One PC has closed the month, or cancelled its close, while the other one changed the same record.
 * Whichever version the user keeps, it stays with the month that the salary tables are in.
 */

import { parseJsonRecord } from '../../shared/json.ts'
import { parseNumberLoose, roundMoney } from '../../shared/money.ts'
import { joinRunStanding } from '../../shared/payroll/runs/standing.ts'
import { comparePeriods, type Period, parsePeriodParts, samePeriod } from '../../shared/periods.ts'
import type { RecordIdentity, StoredValues } from '../../shared/sync/changes.ts'
import { isSalaryWorksheetName } from '../../shared/worksheets/personnel.ts'
import {
  BACKPAY_FIELDS,
  recomputeSalaryRowTotals,
  salaryTotalColumns,
} from '../../shared/worksheets/salary.ts'
import { getWorksheetLocalColumns } from '../../shared/worksheets/worksheets.ts'
import type { Connection } from '../app/database/index.ts'
import { findBackpayTakenOff } from '../payroll/month/index.ts'
import { isPayrollMonthOver } from '../payroll/runs/index.ts'
import { getWorksheetByName } from '../worksheets/definitions/index.ts'
import { findPrevailingSalaryPeriod } from '../worksheets/salary/index.ts'

/** The columns in which the kept version would undo a close, or its cancelling. */
export function joinClose(
  db: Connection,
  record: RecordIdentity,
  kept: StoredValues,
  other: StoredValues,
): StoredValues {
  const { tableName } = record
  if (isSalaryWorksheetName(tableName)) {
    const isDeleted = !Object.keys(other).length
    return joinSalaryMonth(db, record, kept, isDeleted ? findDeletedRow(db, record) : other)
  }
  if (tableName !== 'monthly_payroll_runs') return {}
  const period = parsePeriodParts(kept.year ?? other.year, kept.month ?? other.month)
  return period ? joinRunStanding(kept, other, isPayrollMonthOver(db, period)) : {}
}

/** What is for one month only comes from the version that is in that month, save unpaid back pay. */
function joinSalaryMonth(
  db: Connection,
  record: RecordIdentity,
  kept: StoredValues,
  other: StoredValues,
): StoredValues {
  const [own, theirs] = [kept, other].map((row) => parsePeriodParts(row.业务年度, row.月份))
  const month = findPrevailingSalaryPeriod(db) ?? monthAfterClose(db, [own, theirs])
  if (!month || !own || samePeriod(month, own)) return {}
  // Neither version may be, where both PCs list the conflict or no close has moved the row.
  const there = theirs && samePeriod(month, theirs) ? other : undefined
  const joined: StoredValues = {
    业务年度: String(month.year),
    月份: String(month.month),
    ...(there && '补扣工资' in there && { 补扣工资: there.补扣工资 }),
    ...('补发工资' in kept && { 补发工资: moveBackPay(db, record, kept, own, month, there) }),
  }
  const moved = { ...kept, ...joined }
  const isSamePay = BACKPAY_FIELDS.every(
    (field) => parseNumberLoose(moved[field]) === parseNumberLoose(kept[field]),
  )
  // A survivor's amount from the workbook stands only in the totals.
  return isSamePay ? joined : { ...joined, ...totalsOf(record.tableName, moved) }
}

/**
 * A close has paid only what it took off, and cancelled it gives that back. Where the version has no
 * back pay beyond that, the one that is in the month already counts.
 */
function moveBackPay(
  db: Connection,
  { tableName, syncUid }: RecordIdentity,
  kept: StoredValues,
  from: Period,
  to: Period,
  there: StoredValues | undefined,
) {
  const isClosed = comparePeriods(from, to) < 0
  const taken = findBackpayTakenOff(db, tableName, syncUid, isClosed ? from : to)
  const backPay = parseNumberLoose(kept.补发工资)
  if (there && backPay <= (isClosed ? taken : 0)) return there.补发工资
  return roundMoney(isClosed ? Math.max(backPay - taken, 0) : backPay + taken)
}

/** As the recycle bin has it: it may have been through the close before. */
function findDeletedRow(db: Connection, { tableName, syncUid }: RecordIdentity): StoredValues {
  const sql = `
    SELECT before_values AS json
    FROM record_change_logs
    WHERE table_name = ? AND action = 'delete' AND json_valid(before_values)
      AND before_values ->> 'sync_uid' = ?
    ORDER BY id DESC`
  const log = db.get<{ json: string }>(sql, [tableName, syncUid])
  return (parseJsonRecord(log?.json) ?? {}) as StoredValues
}

/** For tables of which most rows are in conflict. */
function monthAfterClose(db: Connection, months: (Period | undefined)[]): Period | undefined {
  const [earlier, later = earlier] = months.filter((it) => it !== undefined).sort(comparePeriods)
  return earlier && isPayrollMonthOver(db, earlier) ? later : earlier
}

function totalsOf(tableName: string, row: StoredValues): StoredValues {
  const columns = getWorksheetLocalColumns(getWorksheetByName(tableName))
  recomputeSalaryRowTotals(tableName, columns, row)
  const names = salaryTotalColumns(tableName, columns).map(({ columnName }) => columnName)
  return Object.fromEntries(names.map((name) => [name, row[name]]))
}
