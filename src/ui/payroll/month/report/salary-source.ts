/*
 * Decides which salary data a print job reads: a period in integrated mode, otherwise the paths of
 * a salary and a tax workbook. The result is spread into the job, so it holds only fields of a
 * print job.
 */
import type { DataSourceMode } from '../../../../shared/payroll/month/input.ts'
import { runPrintSources } from '../../../../shared/payroll/runs/archive-names.ts'
import type { MonthlyPayrollRun } from '../../../../shared/payroll/runs/runs.ts'
import type { ResolvedSources } from '../../../../shared/payroll/sources/resolved-sources.ts'
import type { Period } from '../../../../shared/periods.ts'
import type { PrintJobRequest } from '../../../../shared/print/jobs.ts'

/** What of a print job names the salary data. */
export type SalaryPrintSource = Pick<
  PrintJobRequest,
  'integratedPeriod' | 'workbookMonth' | `${'salary' | 'tax'}Workbook${'Path' | 'FallbackPaths'}`
>

interface ViewedMonth {
  period: Period
  isCurrentMonth: boolean
  displayedRun?: MonthlyPayrollRun
  sources: ResolvedSources
}

/** For a past or closed month the run's own files count: the import folder holds a later month's. */
export function resolveSalaryPrintSource(
  mode: DataSourceMode,
  { period, isCurrentMonth, displayedRun: run, sources }: ViewedMonth,
): SalaryPrintSource | undefined {
  if (mode === 'integrated') {
    // The displayed run's own month goes before the period that is viewed.
    const { year, month } = run ?? period
    return {
      integratedPeriod: { year, month },
      salaryWorkbookPath: '',
      salaryWorkbookFallbackPaths: [],
      taxWorkbookFallbackPaths: [],
    }
  }
  // An archived run closes even the current month, so its recorded files then come first.
  const isOpen = isCurrentMonth && !run?.archivedAt
  // The other path steps in when the preferred one is missing or empty: an open month without a
  // detected file still prints from the recorded one.
  const choose = (effective?: string, recorded?: string | null) =>
    (isOpen ? effective || recorded : recorded || effective) || undefined
  const salaryWorkbookPath = choose(sources.salary.path, run?.sourceSalaryPath)
  // Without a salary workbook there is nothing to print; a missing tax workbook does not stop the
  // job.
  if (!salaryWorkbookPath) return undefined
  const taxPath = choose(sources.tax.path, run?.sourceTaxPath)
  return { workbookMonth: period, ...runPrintSources(run, salaryWorkbookPath, taxPath) }
}
