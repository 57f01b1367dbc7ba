/*
 * Reads the salary tables for the rest of the payroll code, either from the database or from a set
 * of rows loaded beforehand. Callers that need several answers from one state load the rows once
 * and pass them along as the cache; the other loaders go through the same lookup. The confirmed
 * insurance arrears are chosen from stored batch records, the unit's full name and the rows of
 * 在职工资.
 */
import {
  type InsuranceArrearsEntry,
  SALARY_WRITEBACK_CLASSIFICATION_KIND,
  selectConfirmedInsuranceArrears,
} from '../../../shared/payroll/tables/insurance-arrears.ts'
import {
  listSalaryTablePeople,
  type SalaryRow,
  type SalaryTable,
  type SalaryTablePerson,
  type SalaryTableRowsCache,
} from '../../../shared/payroll/tables/salary-people.ts'
import { SALARY_WORKSHEET_NAMES } from '../../../shared/worksheets/salary.ts'
import { getDatabaseSync, readAllRows } from '../../app/database/index.ts'
import { readUnitSettings } from '../../app/settings/index.ts'
import { findWorksheetByName, getWorksheetByName } from '../../worksheets/definitions/index.ts'

/** A table that is not defined is left out. */
export function loadSalaryTableRowsCache(
  tableNames: readonly string[] = SALARY_WORKSHEET_NAMES,
): SalaryTableRowsCache {
  // Filtered first, so an undefined name has no entry in the map and callers can test for it with
  // `has`.
  const defined = tableNames.filter((name) => findWorksheetByName(name))
  return new Map(defined.map((name) => [name, loadSalaryTable(name).rows]))
}

export function loadSalaryTable(tableName: string, cache?: SalaryTableRowsCache): SalaryTable {
  const worksheet = getWorksheetByName(tableName)
  // A cached empty list counts as a hit; the database is read only when the cache is absent or has
  // no entry for this table. Cached rows are handed out as they are, not copied.
  const rows = cache?.get(tableName) ?? readAllRows<SalaryRow>(getDatabaseSync(), worksheet.name)
  return { worksheet, rows }
}

export function loadSalaryTablePeople(
  tableName: string,
  batchCode?: string,
  cache?: SalaryTableRowsCache,
): SalaryTablePerson[] {
  return listSalaryTablePeople(loadSalaryTable(tableName, cache), batchCode)
}

export function loadConfirmedInsuranceArrears(
  cache?: SalaryTableRowsCache,
): InsuranceArrearsEntry[] {
  const db = getDatabaseSync()
  const batches = db.all<{ meta: string }>(
    `
    SELECT meta_json AS meta
    FROM operation_batches
    WHERE kind = ?
    ORDER BY id`,
    [SALARY_WRITEBACK_CLASSIFICATION_KIND],
  )
  // With no classification batch there can be no confirmed arrears, so neither the settings nor
  // 在职工资 is read.
  if (!batches.length) return []
  return selectConfirmedInsuranceArrears(
    batches.map(({ meta }) => meta),
    readUnitSettings(db).unitFullName,
    loadSalaryTable('在职工资', cache),
  )
}
