/*
 * Finds temporary staff who also stand among the active staff of the same month. The active people
 * come from the current salary tables if these hold that month, otherwise from the salary history.
 * Either source is reduced to sets of normalized ID numbers and names, against which the temporary
 * rows are matched.
 */
import { normalizeIdCardKey, normalizeNameKey } from '../../../shared/identity.ts'
import {
  listSalaryTablePeople,
  type SalaryRow,
} from '../../../shared/payroll/tables/salary-people.ts'
import { type Period, samePeriod } from '../../../shared/periods.ts'
import { findTemporaryRowsOverlappingActiveStaff } from '../../../shared/temp-payroll/people.ts'
import type { TemporaryRowContent } from '../../../shared/temp-payroll/row.ts'
import { type Connection, readAllRows } from '../../app/database/index.ts'
import { findHistoryPeriod } from '../../payroll/history/index.ts'
import { getWorksheetByName } from '../../worksheets/definitions/index.ts'
import { findSalaryTablesPeriod } from '../../worksheets/salary/index.ts'
import { parseYearMonthKey } from './versions.ts'

interface Person {
  name: string
  idCard: string
}

/** Whoever stands in both payrolls would be paid and insured twice. */
export function findOverlapsWithActiveStaff(
  db: Connection,
  periodKey: string,
  rows: readonly TemporaryRowContent[],
) {
  const { idCards, nameKeys } = loadActiveStaffIdentitiesForMonth(db, periodKey)
  return findTemporaryRowsOverlappingActiveStaff(rows, idCards, nameKeys)
}

function loadActiveStaffIdentitiesForMonth(db: Connection, periodKey: string) {
  const period = parseYearMonthKey(periodKey)
  const people = salaryTablesHold(period) ? currentPeople(db) : archivedPeople(db, period)
  // Empty keys are dropped, for a blank ID number or name identifies nobody and must not count as
  // something to match.
  return {
    idCards: new Set(people.map(({ idCard }) => normalizeIdCardKey(idCard)).filter(Boolean)),
    nameKeys: new Set(people.map(({ name }) => normalizeNameKey(name)).filter(Boolean)),
  }
}

function salaryTablesHold(period: Period) {
  const held = findSalaryTablesPeriod()
  // When the tables hold no period at all, the answer is false and the history is used.
  return held !== undefined && samePeriod(held, period)
}

function currentPeople(db: Connection): Person[] {
  const worksheet = getWorksheetByName('在职工资')
  const rows = readAllRows<SalaryRow>(db, worksheet.name)
  return listSalaryTablePeople({ worksheet, rows })
}

function archivedPeople(db: Connection, period: Period): Person[] {
  // A month without history binds null, and in SQL a comparison with NULL is not true, so the
  // result is an empty list rather than an error.
  return db.all<Person>(
    `
    SELECT name, id_card AS idCard
    FROM history_salary_records
    WHERE period_id = ? AND salary_type_id = 'local-active'`,
    [findHistoryPeriod(db, period)?.id ?? null],
  )
}
