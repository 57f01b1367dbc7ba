/** The totals of the salary tables, worked out again from their parts. This needs no preview. */

import {
  groupCurrentRowsByPerson,
  hasField,
  sumOfPeople,
} from '../../../shared/payroll/tables/salary-people.ts'
import {
  computeActiveUpdates,
  type SalaryRowUpdate,
  totalsCalculator,
  updateOf,
} from '../../../shared/payroll/write-back/write-back-updates.ts'
import { now } from '../../app/clock.ts'
import { type Connection, runInTransaction, updateRow } from '../../app/database/index.ts'
import { loadSalaryTable, loadSalaryTablePeople } from '../tables/index.ts'

export interface ActualPayTotal {
  rowCount: number
  actualPayTotal: number
}

/**
 * For the month close and its cancel, inside their transaction. Outdates no run. Of 其他工资 only
 * the named rows are recomputed: the others may hold a survivor's amount from the workbook.
 */
export function recomputeSalaryTablesAfterBackpayReset(
  db: Connection,
  survivorRowIds: readonly number[] = [],
) {
  runInTransaction(db, () => {
    // Without arrears: they could not be found in a 补扣工资 that has just been zeroed.
    const { updates } = computeActiveUpdates(loadSalaryTable('在职工资'), { arrears: [] })
    writeSalaryRowUpdates(db, updates)
    recomputeOtherSalaryTotals(db, '退休工资')
    recomputeOtherSalaryTotals(db, '其他工资', survivorRowIds)
  })
}

/** Also takes back a survivor's amount that the write-back put only into the totals. */
export function recomputeOtherSalaryTotals(
  db: Connection,
  worksheetName: '退休工资' | '其他工资',
  onlyRowIds?: readonly number[],
): ActualPayTotal {
  const table = loadSalaryTable(worksheetName)
  if (!hasField(table, '证件号码') || !hasField(table, '实发合计'))
    throw new Error(`${worksheetName} 缺少证件号码或实发合计字段`)
  const totalsOf = totalsCalculator(table.worksheet)
  const updates = groupCurrentRowsByPerson(table.rows)
    .flatMap(({ rows }) => rows)
    .filter(({ id }) => onlyRowIds?.includes(id) ?? true)
    .flatMap((before) => updateOf(worksheetName, before, totalsOf(before)))
  runInTransaction(db, () => writeSalaryRowUpdates(db, updates))
  return salaryTableActualPayTotal(worksheetName)
}

export function salaryTableActualPayTotal(worksheetName: string): ActualPayTotal {
  const people = loadSalaryTablePeople(worksheetName)
  return { rowCount: people.length, actualPayTotal: sumOfPeople(people, '实发合计') }
}

export function writeSalaryRowUpdates(db: Connection, updates: readonly SalaryRowUpdate[]) {
  const updatedAt = now().toISOString()
  for (const { worksheetName, before, values } of updates)
    updateRow(db, worksheetName, before.id, { ...values, md_updated_at: updatedAt })
}
