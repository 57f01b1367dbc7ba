/** The totals of the stored salary tables. One run hands the same cache to all of them. */

import {
  activeBackpayRowsOf,
  retiredBackpayRowsOf,
} from '../../../shared/payroll/tables/local-backpay.ts'
import {
  activeAggregatesOf,
  actualPayByBatchOf,
  insuranceTotalsOf,
  retiredHousingRowsOf,
  retiredHousingTotalsOf,
  salaryTableTotalsOf,
} from '../../../shared/payroll/tables/salary-aggregates.ts'
import {
  type SalaryTableRowsCache,
  sumOfPeople,
} from '../../../shared/payroll/tables/salary-people.ts'
import type { Period } from '../../../shared/periods.ts'
import { loadConfirmedInsuranceArrears, loadSalaryTable, loadSalaryTablePeople } from './tables.ts'

/**
 * The confirmed arrears are loaded with the same cache as the table, so both rest on the same
 * rows. The insurance basis calls this without arguments and takes the 个税 of the result as the
 * month's tax.
 */
export function aggregateActiveSalary(batchCode?: string, cache?: SalaryTableRowsCache) {
  const arrears = loadConfirmedInsuranceArrears(cache)
  return activeAggregatesOf(loadSalaryTable('在职工资', cache), arrears, batchCode)
}

export function sumActiveInsurance(cache?: SalaryTableRowsCache) {
  return insuranceTotalsOf(loadSalaryTable('在职工资', cache))
}

/**
 * The batch is filtered while loading, so the sum runs over people of batch 002 only.
 */
export function sumActiveTransportAllowanceBatch002(cache?: SalaryTableRowsCache) {
  return sumOfPeople(loadSalaryTablePeople('在职工资', '002', cache), '交通费')
}

/**
 * Takes no cache, unlike the other totals, so rows already loaded in a run are not shared with it.
 */
export function sumActualPayByBatch() {
  return actualPayByBatchOf(loadSalaryTable('在职工资'))
}

export function sumRetiredHousingTotals(cache?: SalaryTableRowsCache) {
  return retiredHousingTotalsOf(loadSalaryTable('退休工资', cache))
}

export function listRetiredHousingRows(cache?: SalaryTableRowsCache) {
  return retiredHousingRowsOf(loadSalaryTable('退休工资', cache))
}

/**
 * The table name goes to the loader unchecked, so the caller has to pass a valid one.
 */
export function sumSalaryTableTotals(tableName: string, cache?: SalaryTableRowsCache) {
  return salaryTableTotalsOf(loadSalaryTable(tableName, cache))
}

/**
 * The undefined argument is the batch code: people of all batches are wanted, and the cache comes
 * after it.
 */
export function buildActiveBackpayRows(period: Period, cache?: SalaryTableRowsCache) {
  const people = loadSalaryTablePeople('在职工资', undefined, cache)
  return activeBackpayRowsOf(people, loadConfirmedInsuranceArrears(cache), period)
}

/**
 * Needs no arrears, in contrast to the active staff.
 */
export function buildRetiredBackpayRows(period: Period, cache?: SalaryTableRowsCache) {
  return retiredBackpayRowsOf(loadSalaryTablePeople('退休工资', undefined, cache), period)
}
