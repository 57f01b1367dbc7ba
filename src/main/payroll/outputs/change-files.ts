/** The portal imports only what has changed since the month before, as the archive holds it. */

import {
  compareRetiredHousingAllowances,
  mapRetiredHousingRows,
} from '../../../shared/adjustments/retired-housing.ts'
import {
  buildActiveSalaryChangeFiles,
  diffActiveSalaryAgainstHistory,
  listWrittenBackChanges,
  withUsualCodes,
} from '../../../shared/payroll/outputs/active-changes.ts'
import {
  type ChangeFileContext,
  type ChangeImportFiles,
  withoutChangeFiles,
} from '../../../shared/payroll/outputs/change-files.ts'
import {
  buildRetiredHousingChangeFiles,
  withUploadedHousing,
} from '../../../shared/payroll/outputs/retired-changes.ts'
import type { UploadedSalaryRow } from '../../../shared/payroll/runs/uploads.ts'
import { historyRowsOfTable } from '../../../shared/payroll/tables/history-rows.ts'
import {
  groupCurrentRowsByPerson,
  type SalaryRow,
} from '../../../shared/payroll/tables/salary-people.ts'
import type { SalaryImportScope } from '../../../shared/payroll/write-back/write-back.ts'
import { previousPayrollPeriod } from '../../../shared/periods.ts'
import { salaryImportHeaders } from '../runs/index.ts'
import {
  loadHistoryActiveSalary,
  loadHistoryRetiredHousing,
  loadSealedRecords,
} from '../tables/index.ts'

/**
 * Uploads are optional, since a month may have had none yet.
 */
interface UploadContext extends ChangeFileContext {
  /** What this month's uploads have brought to the portal so far. */
  uploads?: readonly UploadedSalaryRow[]
}

type ActiveContext = UploadContext & { activeRawRows: readonly SalaryRow[] }

/**
 * Compares the current rows with last month's and turns the differences into import sheets. An
 * amount that went up this month and has since been corrected counts as a difference too.
 */
export function prepareActiveSalaryChangeFiles({
  activeRawRows,
  uploads,
  ...context
}: ActiveContext): ChangeImportFiles {
  // An empty table must answer before the history is read, or a month without staff would warn of
  // a missing seal.
  if (!groupCurrentRowsByPerson(activeRawRows).length) return withoutChangeFiles()
  const previous = loadHistoryActiveSalary(previousPayrollPeriod(context.period))
  const diff = diffActiveSalaryAgainstHistory(activeRawRows, previous, uploads)
  return buildActiveSalaryChangeFiles(diff, salaryImportHeaders(), context)
}

/** For a month made from the salary workbook. Without last month's seal its write-backs tell. */
export function prepareWorkbookSalaryChangeFiles({
  activeRawRows,
  uploads = [],
  scope,
  ...context
}: ActiveContext & { scope: SalaryImportScope }): ChangeImportFiles {
  // Rows made from a workbook may lack category and batch codes. They are filled in first, because
  // both the comparison and the naming of the files depend on them.
  const current = withUsualCodes(activeRawRows)
  const sealed = loadSealedRecords(previousPayrollPeriod(context.period))
  // With a seal the comparison finds the changes and the scope plays no part. Without one there is
  // no old amount to compare, so only fields and people in the scope can go up.
  const diff = sealed
    ? diffActiveSalaryAgainstHistory(current, historyRowsOfTable('在职工资', sealed), uploads)
    : listWrittenBackChanges(current, scope, uploads)
  const files = buildActiveSalaryChangeFiles(diff, salaryImportHeaders(), context)
  // These changes get no sheet of their own in the report of a workbook month; only the files and
  // warnings are passed on.
  return { ...files, reportSheet: null }
}

export function prepareRetiredHousingChangeFiles({
  retiredRawRows,
  uploads = [],
  ...context
}: UploadContext & { retiredRawRows: readonly SalaryRow[] }): ChangeImportFiles {
  const current = mapRetiredHousingRows(retiredRawRows)
  // With no retiree to compare, a missing month before is no lack, so the answer says so outright.
  if (!current.length) return { ...withoutChangeFiles(), baselineMissing: false }
  const previous = loadHistoryRetiredHousing(previousPayrollPeriod(context.period))
  const diff = compareRetiredHousingAllowances({ current, previous })
  // The uploads are laid over the finished comparison. If February and March both say 300 but 30
  // was uploaded, the comparison finds nothing and only this step brings the 300 up again.
  return buildRetiredHousingChangeFiles(
    withUploadedHousing(diff, current, uploads),
    current,
    context,
  )
}
