/** The portal imports only what has changed since the month before, as the archive holds it. */

import {
  compareRetiredHousingAllowances,
  mapRetiredHousingRows,
} from '../../../shared/adjustments/retired-housing.ts'
import {
  buildActiveSalaryChangeFiles,
  diffActiveSalaryAgainstHistory,
} from '../../../shared/payroll/outputs/active-changes.ts'
import {
  type ChangeFileContext,
  type ChangeImportFiles,
  withoutChangeFiles,
} from '../../../shared/payroll/outputs/change-files.ts'
import { buildRetiredHousingChangeFiles } from '../../../shared/payroll/outputs/retired-changes.ts'
import {
  groupCurrentRowsByPerson,
  type SalaryRow,
} from '../../../shared/payroll/tables/salary-people.ts'
import { previousPayrollPeriod } from '../../../shared/periods.ts'
import { salaryImportHeaders } from '../runs/index.ts'
import { loadHistoryActiveSalary, loadHistoryRetiredHousing } from '../tables/index.ts'

export function prepareActiveSalaryChangeFiles({
  activeRawRows,
  ...context
}: ChangeFileContext & { activeRawRows: readonly SalaryRow[] }): ChangeImportFiles {
  if (!groupCurrentRowsByPerson(activeRawRows).length) return withoutChangeFiles()
  const previous = loadHistoryActiveSalary(previousPayrollPeriod(context.period))
  const diff = diffActiveSalaryAgainstHistory(activeRawRows, previous)
  return buildActiveSalaryChangeFiles(diff, salaryImportHeaders(), context)
}

export function prepareRetiredHousingChangeFiles({
  retiredRawRows,
  ...context
}: ChangeFileContext & { retiredRawRows: readonly SalaryRow[] }): ChangeImportFiles {
  const current = mapRetiredHousingRows(retiredRawRows)
  if (!current.length) return { ...withoutChangeFiles(), baselineMissing: false }
  const previous = loadHistoryRetiredHousing(previousPayrollPeriod(context.period))
  const diff = compareRetiredHousingAllowances({ current, previous })
  return buildRetiredHousingChangeFiles(diff, current, context)
}
