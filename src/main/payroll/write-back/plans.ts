/** The salary workbook held against the stored tables and aliases. Nothing here writes. */

import type {
  ParsedSalaryWorkbook,
  SalaryWorkbookPerson,
} from '../../../shared/payroll/sources/sources.ts'
import type { IdentityOptions } from '../../../shared/payroll/tables/identity-review.ts'
import { compareSalaryRows } from '../../../shared/payroll/write-back/table-comparison.ts'
import type { SalaryWriteBackPlan } from '../../../shared/payroll/write-back/write-back.ts'
import {
  compareActiveSalaryTable,
  compareOtherSalaryTable,
  mergeWriteBackPreviews,
  planActiveBackpayWriteBack,
} from '../../../shared/payroll/write-back/write-back-plan.ts'
import { loadIdentityAliases, loadSalaryTable } from '../tables/index.ts'

/** The month's three plans as one, from one reading of the tables. */
export function planWorkbookWriteBack(
  { activePeople, survivorPeople }: Pick<ParsedSalaryWorkbook, 'activePeople' | 'survivorPeople'>,
  options: Pick<IdentityOptions, 'allowIdentityFallback'> = {},
): SalaryWriteBackPlan {
  // Both plans for 在职工资 below are compared with this same set of rows, so they cannot contradict
  // each other about the old values.
  const [active, other] = ['在职工资', '其他工资'].map((name) => loadSalaryTable(name))
  // Aliases belong to one table: a match confirmed for 在职工资 does not count in 其他工资.
  const [ofActive, ofOther] = ['在职工资', '其他工资'].map((name) => withAliases(name, options))
  // The active people are compared twice, once for their amounts and once for backpay, while
  // survivors go only to 其他工资. The merge also brings together the identity reviews that the caller
  // may confirm.
  return mergeWriteBackPreviews(
    compareActiveSalaryTable(activePeople, active, ofActive),
    planActiveBackpayWriteBack(activePeople, active, ofActive),
    compareOtherSalaryTable(survivorPeople, other, ofOther),
  )
}

/**
 * Compares only the named fields of a single table, and reads its rows from the database on each
 * call.
 */
export function compareSalaryRowsWithTable(
  sourceName: string,
  people: readonly SalaryWorkbookPerson[],
  worksheetName: string,
  fieldNames: readonly string[],
  options: IdentityOptions = {},
) {
  const table = loadSalaryTable(worksheetName)
  const identity = withAliases(worksheetName, options)
  return compareSalaryRows(sourceName, people, table, fieldNames, identity)
}

/**
 * Aliases given by the caller replace the stored ones rather than adding to them. Even an empty
 * map counts as given, and then the database is not asked.
 */
function withAliases(worksheetName: string, options: IdentityOptions): IdentityOptions {
  return {
    ...options,
    confirmedIdentityAliases:
      options.confirmedIdentityAliases ?? loadIdentityAliases(worksheetName),
  }
}
