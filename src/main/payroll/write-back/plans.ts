/** The salary workbook held against the stored tables and aliases. Nothing here writes. */

import type { IdentityOptions } from '../../../shared/payroll/identity-review.ts'
import type { SalaryTableRowsCache } from '../../../shared/payroll/salary-people.ts'
import type { ParsedSalaryWorkbook, SalaryWorkbookPerson } from '../../../shared/payroll/sources.ts'
import { compareSalaryRows } from '../../../shared/payroll/table-comparison.ts'
import type { SalaryWriteBackPlan } from '../../../shared/payroll/write-back.ts'
import {
  mergeWriteBackPreviews,
  OTHER_SALARY_COMPARE_FIELDS,
  planActiveBackpay,
  planActiveItems,
  planSalaryFieldWriteBack,
} from '../../../shared/payroll/write-back-plan.ts'
import { loadIdentityAliases } from './aliases.ts'
import { loadSalaryTable, loadSalaryTableRowsCache } from './tables.ts'

type People = readonly SalaryWorkbookPerson[]

/** The month's three plans as one, from one reading of the tables. */
export function planWorkbookWriteBack(
  { activePeople, survivorPeople }: Pick<ParsedSalaryWorkbook, 'activePeople' | 'survivorPeople'>,
  options: Pick<IdentityOptions, 'allowIdentityFallback'> = {},
): SalaryWriteBackPlan {
  const cache = loadSalaryTableRowsCache(['在职工资', '其他工资'])
  return mergeWriteBackPreviews(
    compareActiveSalaryTable(activePeople, options, cache),
    planActiveBackpayWriteBack(activePeople, options, cache),
    compareOtherSalaryTable(survivorPeople, options, cache),
  )
}

export function compareSalaryRowsWithTable(
  sourceName: string,
  people: People,
  worksheetName: string,
  fieldNames: readonly string[],
  options: IdentityOptions = {},
) {
  const table = loadSalaryTable(worksheetName)
  const identity = withAliases(worksheetName, options)
  return compareSalaryRows(sourceName, people, table, fieldNames, identity)
}

function compareActiveSalaryTable(
  people: People,
  options: IdentityOptions,
  cache: SalaryTableRowsCache,
) {
  const table = loadSalaryTable('在职工资', cache)
  return planActiveItems(people, table, withAliases('在职工资', options))
}

function planActiveBackpayWriteBack(
  people: People,
  options: IdentityOptions,
  cache: SalaryTableRowsCache,
) {
  const table = loadSalaryTable('在职工资', cache)
  return planActiveBackpay(people, table, withAliases('在职工资', options))
}

function compareOtherSalaryTable(
  people: People,
  options: IdentityOptions,
  cache: SalaryTableRowsCache,
) {
  const table = loadSalaryTable('其他工资', cache)
  const identity = withAliases('其他工资', options)
  return planSalaryFieldWriteBack(people, table, OTHER_SALARY_COMPARE_FIELDS, identity)
}

function withAliases(worksheetName: string, options: IdentityOptions): IdentityOptions {
  return {
    ...options,
    confirmedIdentityAliases:
      options.confirmedIdentityAliases ?? loadIdentityAliases(worksheetName),
  }
}
