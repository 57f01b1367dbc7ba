import type { DataSourceMode } from '../../../../shared/payroll/month/input.ts'
import { runPrintSources } from '../../../../shared/payroll/runs/archive-names.ts'
import type { MonthlyPayrollRun } from '../../../../shared/payroll/runs/runs.ts'
import type { SourceFileVersion } from '../../../../shared/payroll/sources/sources.ts'
import { type Period, payrollPeriodKey } from '../../../../shared/periods.ts'
import type { PrintJobRequest } from '../../../../shared/print/jobs.ts'
import { type ResolvedSources, resolveSources } from '../sources.ts'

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
  versions: readonly SourceFileVersion[]
}

/** For a past or closed month the run's own files count: the import folder holds a later month's. */
export function resolveSalaryPrintSource(
  mode: DataSourceMode,
  { period, isCurrentMonth, displayedRun: run, sources, versions }: ViewedMonth,
): SalaryPrintSource | undefined {
  if (mode === 'integrated') {
    const { year, month } = run ?? period
    return {
      integratedPeriod: { year, month },
      salaryWorkbookPath: '',
      salaryWorkbookFallbackPaths: [],
      taxWorkbookFallbackPaths: [],
    }
  }
  // Without files in the folder these are the copies of what the closed month was made from.
  const { salary, tax } = run?.archivedAt
    ? resolveSources(payrollPeriodKey(period), versions)
    : sources
  const choose = (effective?: string, recorded?: string | null) =>
    (isCurrentMonth || run?.archivedAt ? effective || recorded : recorded || effective) || undefined
  const salaryWorkbookPath = choose(salary.path, run?.sourceSalaryPath)
  if (!salaryWorkbookPath) return undefined
  const taxPath = choose(tax.path, run?.sourceTaxPath)
  return { workbookMonth: period, ...runPrintSources(run, salaryWorkbookPath, taxPath) }
}
