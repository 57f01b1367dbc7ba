/*
 * Picks the salary and tax workbooks that a print job names for the month on view, together with
 * archived copies to fall back on. In integrated mode the answer carries a period instead and no
 * workbook is looked for. Otherwise the path detected now is weighed against the one the run has
 * recorded, and the run's archive manifest is searched by file name for copies of the recorded
 * files. The matching compares names only and does not look at the disk.
 */
import type { DataSourceMode } from '../../../shared/payroll/input.ts'
import type { MonthlyPayrollRun } from '../../../shared/payroll/runs.ts'
import type { Period } from '../../../shared/periods.ts'
import type { PrintJobRequest } from '../../../shared/print/jobs.ts'
import { fileNameOf } from '../../../shared/text.ts'
import type { ResolvedSources } from './sources.ts'

/** What of a print job names the salary data. */
export type SalaryPrintSource = Pick<
  PrintJobRequest,
  'integratedPeriod' | `${'salary' | 'tax'}Workbook${'Path' | 'FallbackPaths'}`
>

interface ViewedMonth {
  period: Period
  isCurrentMonth: boolean
  displayedRun?: MonthlyPayrollRun
  sources: ResolvedSources
}

/** For a past month the run's own files count first: the import folder holds a later month's. */
export function resolveSalaryPrintSource(
  mode: DataSourceMode,
  { period, isCurrentMonth, displayedRun: run, sources }: ViewedMonth,
): SalaryPrintSource | undefined {
  if (mode === 'integrated') {
    // The displayed run's own month goes before the one on view.
    const { year, month } = run ?? period
    return {
      integratedPeriod: { year, month },
      salaryWorkbookPath: '',
      salaryWorkbookFallbackPaths: [],
      taxWorkbookFallbackPaths: [],
    }
  }
  // The less preferred path still serves when the other is null or empty. For a past month,
  // recorded a.xlsx beats detected b.xlsx; in the current month it is the reverse.
  const choose = (effective?: string, recorded?: string | null) =>
    (isCurrentMonth ? effective || recorded : recorded || effective) || undefined
  const salaryWorkbookPath = choose(sources.salary.path, run?.sourceSalaryPath)
  if (!salaryWorkbookPath) return undefined
  const manifest = run?.archiveManifest ?? []
  return {
    salaryWorkbookPath,
    salaryWorkbookFallbackPaths: archivedCopies(manifest, run?.sourceSalaryPath, [
      '写入个税工资表',
      '工资表',
    ]),
    taxWorkbookPath: choose(sources.tax.path, run?.sourceTaxPath),
    taxWorkbookFallbackPaths: archivedCopies(manifest, run?.sourceTaxPath, ['个税']),
  }
}

/** The files that a close has made of a source file, in the order of the labels. */
function archivedCopies(
  manifest: readonly string[],
  source: string | null | undefined,
  labels: string[],
) {
  if (!source) return []
  const name = fileNameOf(source)
  // An archived name is label, underscore, then the source name, either plain or cleaned: for
  // “工资报账_三月.xlsx”, “个税_三月.xlsx” matches through the cleaned form. The longer prefix is tried with
  // the plain name only.
  const isCopy = (archived: string, label: string) =>
    [name, cleanFileName(name)].some(
      (form) => archived.startsWith(`${label}_`) && archived.endsWith(`_${form}`),
    ) ||
    (archived.startsWith(`工资报账月结_${label}_`) && archived.endsWith(`_${name}`))
  return labels.flatMap((label) => manifest.filter((path) => isCopy(fileNameOf(path), label)))
}

function cleanFileName(name: string) {
  const rest = name
    .replace(/工资报账(月结)?[_-]?/g, '')
    .replace(/_+/g, '_')
    .replace(/^[_-]+/, '')
  // A name of nothing but the marker, such as “工资报账.xlsx”, is down to “.xlsx” here and becomes
  // “文件.xlsx”.
  return /^(\.[^.]*)?$/.test(rest) ? `文件${rest}` : rest
}
