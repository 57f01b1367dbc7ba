/** What has come into the import folder since a run was made, so that its amounts are old ones. */

import { existsSync } from 'node:fs'
import { formatMoneyZh } from '../../shared/money.ts'
import { lacksDeclaration, type MonthlyPayrollRun } from '../../shared/payroll/runs/runs.ts'
import type { ResolvedSources } from '../../shared/payroll/sources/resolved-sources.ts'
import { rangeIsExactlyMonth } from '../../shared/payroll/sources/source-periods.ts'
import {
  type ParsedTaxFile,
  type SourceFileVersion,
  type SourceVersionKind,
  sourceVersionKindLabel,
} from '../../shared/payroll/sources/sources.ts'
import {
  type Period,
  payrollPeriodKey,
  periodOfDate,
  previousPayrollPeriod,
  samePeriod,
} from '../../shared/periods.ts'
import { now } from '../app/clock.ts'
import { getDatabaseSync } from '../app/database/index.ts'
import { getMonthlyPayrollRunById } from '../payroll/runs/index.ts'
import {
  isCorrectionOfVersion,
  listMonthlyPayrollSourceVersions,
  parseTaxWorkbook,
} from '../payroll/sources/index.ts'
import { describeFile } from './files.ts'
import { findMonthSources } from './sources.ts'

/** The paths of its files tell nothing of a run that has come from the other PC. */
const IS_MADE_FROM: Record<SourceVersionKind, (run: MonthlyPayrollRun) => boolean> = {
  salary: ({ dataSourceMode }) => dataSourceMode !== 'integrated',
  social: (run) => !lacksDeclaration(run),
  tax: ({ reportSnapshot }) =>
    !reportSnapshot?.reconciliation?.checks.some(
      ({ key, status }) => key === 'backpay-tax-total' && status === 'not_run',
    ),
}

/** By version and file as it was: to read two workbooks takes seconds on a slow PC. */
const knownCorrections = new Map<string, Promise<boolean>>()

/** Why the run must be made again before it is pushed; nothing for one that is up to date. */
export async function explainNewerSources(runId: number): Promise<string | null> {
  const run = getMonthlyPayrollRunById(runId)
  if (!run) return null
  const sources = await findMonthSources(payrollPeriodKey(run))
  const wayOn = run.archivedAt ? '先反月结，再重新点“工资报账”' : '先重新点“工资报账”'

  const missingTax = await describeMissingTax(run, sources)
  if (missingTax)
    return `这份报表生成时还没有个税文件，工资没有扣个税；现在已有${missingTax}。请${wayOn}，然后推送新的报表，否则工资会不扣个税就送审发放。`
  const corrected = await listCorrectedFiles(run, sources)
  if (!corrected.length) return null
  return `${corrected.join('、')}在这份报表生成以后改动过，报表里还是改动前的金额。请${wayOn}，然后推送新的报表，否则会按改动前的金额送审、付款和记账。`
}

async function describeMissingTax(
  run: MonthlyPayrollRun,
  { tax: { path, name } }: ResolvedSources,
) {
  if (IS_MADE_FROM.tax(run) || !path || !existsSync(path)) return undefined
  // What is wrong with an unreadable one, the next generation will say.
  const tax = await parseTaxWorkbook(path).catch(() => undefined)
  if (tax && !isOwedIn(run, tax)) return undefined
  return `个税文件“${name}”${tax ? `，税额合计 ${formatMoneyZh(tax.totalTax)} 元` : ''}`
}

function isOwedIn(period: Period, { periods, rows }: ParsedTaxFile) {
  const taxedMonth = payrollPeriodKey(previousPayrollPeriod(period))
  return (
    periods.some((range) => rangeIsExactlyMonth(range, taxedMonth)) &&
    rows.some(({ taxAmount }) => taxAmount)
  )
}

/** The run is up to date, so its files were the current versions. */
async function listCorrectedFiles(run: MonthlyPayrollRun, sources: ResolvedSources) {
  const versions = listMonthlyPayrollSourceVersions(getDatabaseSync(), run)
  const isOver = Boolean(run.archivedAt) && !samePeriod(run, periodOfDate(now()))
  const corrected: string[] = []
  for (const version of versions.filter(({ status }) => status === 'current')) {
    const { path, name } = sources[version.kind]
    if (path && IS_MADE_FROM[version.kind](run) && (await isCorrected(version, path, isOver)))
      corrected.push(`${sourceVersionKindLabel(version.kind)}文件“${name}”`)
  }
  return corrected
}

async function isCorrected(version: SourceFileVersion, path: string, isOver: boolean) {
  const file = await describeFile(path)
  if (!file) return false
  const key = [payrollPeriodKey(version), isOver, version.sha256, file.signature, path].join(' ')
  const comparison = knownCorrections.get(key) ?? isCorrectionOfVersion(version, path, isOver)
  knownCorrections.set(key, comparison)
  return comparison.catch((error) => {
    // Gone or held by another program for the moment. The page does not count such a file either.
    console.warn(`“${path}”没有与生成报表时的版本比较`, error)
    knownCorrections.delete(key)
    return false
  })
}
