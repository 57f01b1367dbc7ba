/** What a user changes by hand. */

import { isRecord } from '../../../shared/json.ts'
import { isPositiveInteger } from '../../../shared/numbers.ts'
import { parseTemporaryPayrollRows } from '../../../shared/temp-payroll/checks.ts'
import { parseTemporaryPayrollFunding } from '../../../shared/temp-payroll/funding.ts'
import type {
  TemporaryPayrollLedgerView,
  TemporaryPayrollRemovalRequest,
  TemporaryPayrollSaveRequest,
} from '../../../shared/temp-payroll/ledger.ts'
import type { TemporaryRowContent } from '../../../shared/temp-payroll/row.ts'
import { stampTemporaryAmountSources } from '../../../shared/temp-payroll/sources.ts'
import { toTrimmedText } from '../../../shared/text.ts'
import { type Connection, transact } from '../../app/database/index.ts'
import { runExclusiveOperation } from '../../app/requests/index.ts'
import { findOverlapsWithActiveStaff } from './active-staff.ts'
import { loadTemporaryPayrollRecords } from './records.ts'
import { saveTemporaryPayrollVersion } from './save.ts'
import {
  findEditableTemporaryPayrollPeriod,
  parseYearMonthKey,
  readTemporaryPayrollUnitContext,
} from './versions.ts'
import { getTemporaryPayrollLedgerView } from './view.ts'

type Removal = TemporaryPayrollRemovalRequest['months'][number]

/**
 * Upper limit on the months in one removal request; 1200 passes and 1201 is refused.
 */
const MOST_MONTHS_AT_ONCE = 1200
/**
 * Spread into the save request of both entry points. The stored manual-edit flag is what later
 * makes an import over the same month ask for explicit confirmation.
 */
const BY_HAND = { versionSource: 'manual', hasManualEdits: true } as const

export function saveTemporaryPayrollLedgerManual(
  request: TemporaryPayrollSaveRequest,
): Promise<TemporaryPayrollLedgerView> {
  // The view is read inside the same transaction as the save, so the caller gets the ledger with
  // its new version already in it.
  return runExclusiveOperation('保存临时工资台账', () => transact((db) => saveLedger(db, request)))
}

/** From all of the months, or from none. */
export async function removeTemporaryPayrollRows(request: TemporaryPayrollRemovalRequest) {
  // Checked before the exclusive operation begins, so a malformed request is refused without
  // opening a transaction.
  const removals = checkedRemovals(request?.months)
  await runExclusiveOperation('批量移除校聘工资', () =>
    transact((db) => {
      for (const removal of removals) removeFromMonth(db, removal)
    }),
  )
}

function saveLedger(db: Connection, request: TemporaryPayrollSaveRequest) {
  const { period, expectedVersion, funding, remark } = request
  const current = findEditableTemporaryPayrollPeriod(db, period, expectedVersion)
  const rows = parseTemporaryPayrollRows(request.rows)
  // An empty list skips the staff lookup but is still saved, giving the month a new version
  // without rows.
  if (rows.length) assertNobodyIsActiveStaff(db, period, rows)
  const previousRows = current ? loadTemporaryPayrollRecords(db, current.id) : []
  // An undefined funding or remark takes the previous version's value in the save. An empty remark
  // is not undefined, so it clears the old one.
  saveTemporaryPayrollVersion(db, {
    ...BY_HAND,
    period,
    expectedVersion,
    unit: readTemporaryPayrollUnitContext(db),
    rows: stampTemporaryAmountSources(rows, 'manual', previousRows),
    funding: funding === undefined ? undefined : parseTemporaryPayrollFunding(funding),
    remark: remark === undefined ? undefined : toTrimmedText(remark),
  })
  return getTemporaryPayrollLedgerView(db, { period })
}

/**
 * Overlaps flagged as byName are dropped and do not block the save. The others are all listed in
 * one error.
 */
function assertNobodyIsActiveStaff(db: Connection, period: string, rows: TemporaryRowContent[]) {
  const overlaps = findOverlapsWithActiveStaff(db, period, rows).filter(({ byName }) => !byName)
  if (overlaps.length)
    throw new Error(`与当月在职人员身份重叠：${overlaps.map(({ label }) => label).join('、')}`)
}

function removeFromMonth(db: Connection, { period, expectedVersion, rowIndexes }: Removal) {
  const current = findEditableTemporaryPayrollPeriod(db, period, expectedVersion)
  const stored = current ? loadTemporaryPayrollRecords(db, current.id) : []
  const removed = new Set(rowIndexes)
  const rows = stored.filter(({ rowIndex }) => !removed.has(rowIndex))
  // Every requested index must match exactly one stored row. With stored rows 1 to 4 and a request
  // for 2 and 5, one row goes while two were asked for, so the month is refused. A month without a
  // version fails too, as nothing can match.
  if (stored.length - rows.length !== removed.size) throw new Error('校聘工资记录已变化，请刷新')
  const unit = readTemporaryPayrollUnitContext(db)
  // The remaining rows keep their rowIndex, so removing row 2 of 3 leaves 1 and 3. Funding and
  // remark are left out and therefore carried over.
  saveTemporaryPayrollVersion(db, { ...BY_HAND, period, expectedVersion, unit, rows })
}

function checkedRemovals(months: unknown): Removal[] {
  if (!Array.isArray(months) || !months.length || months.length > MOST_MONTHS_AT_ONCE)
    throw new Error('请选择需要移除的记录')
  const seen = new Set<string>()
  for (const entry of months) {
    if (!isRecord(entry) || typeof entry.period !== 'string') throw new Error('校聘工资月份无效')
    parseYearMonthKey(entry.period)
    // A month may appear once: removing from it raises its version number, so a second entry would
    // name a version that is no longer current.
    if (seen.has(entry.period) || !areRowIndexes(entry.rowIndexes))
      throw new Error('校聘工资移除范围无效')
    seen.add(entry.period)
  }
  return months
}

/**
 * Duplicates are refused by size: [2, 2] makes a set of 1 against a length of 2. An empty list is
 * refused as well.
 */
function areRowIndexes(list: unknown) {
  return (
    Array.isArray(list) &&
    list.length > 0 &&
    list.every(isPositiveInteger) &&
    new Set(list).size === list.length
  )
}
