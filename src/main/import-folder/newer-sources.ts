/** What has changed in the import folder since a run was made, so that its amounts are old ones. */

import { existsSync } from 'node:fs'
import { isDeepStrictEqual } from 'node:util'
import { formatMoneyZh, roundMoney } from '../../shared/money.ts'
import { applyTaxToParsedSalary } from '../../shared/payroll/month/salary-summary.ts'
import type { MonthlyPayrollRun } from '../../shared/payroll/runs/runs.ts'
import type { ResolvedSources } from '../../shared/payroll/sources/resolved-sources.ts'
import { rangeIsExactlyMonth } from '../../shared/payroll/sources/source-periods.ts'
import {
  type ParsedTaxFile,
  type SourceFileVersion,
  type SourceVersionKind,
  sourceVersionKindLabel,
  taxAmountsByIdCard,
} from '../../shared/payroll/sources/sources.ts'
import { isListOfFees } from '../../shared/payroll/sources/tax-lines.ts'
import { monthBefore, payrollPeriodKey } from '../../shared/periods.ts'
import { getDatabaseSync } from '../app/database/index.ts'
import { getMonthlyPayrollRunById } from '../payroll/runs/index.ts'
import {
  hashSourceFile,
  isIntactCopy,
  isStillTitledForMonth,
  listMonthlyPayrollSourceVersions,
  parseSalaryWorkbook,
  parseSocialSecurityWorkbook,
  parseTaxWorkbook,
} from '../payroll/sources/index.ts'
import { buildActiveIdCardResolver, loadSalaryTablePeople } from '../payroll/tables/index.ts'
import { describeFile } from './files.ts'
import { findMonthSources } from './sources.ts'

/** Where a run names the file of each kind that it was made from. */
const OWN_FILES = {
  salary: 'sourceSalaryPath',
  social: 'sourceSocialPath',
  tax: 'sourceTaxPath',
} as const

/** What the month is paid by; nothing in a file that holds nothing of it. */
const READ_AMOUNTS: Record<
  SourceVersionKind,
  (filePath: string, month: string) => Promise<unknown>
> = {
  /** Before tax: that follows the tax file, and the program itself writes it into the workbook. */
  async salary(filePath) {
    const workbook = await parseSalaryWorkbook(filePath)
    const beforeTax = applyTaxToParsedSalary(workbook, {}, { clearTaxWhenMissing: true })
    const people = [...beforeTax.activePeople, ...beforeTax.survivorPeople]
    return new Set(
      people.map(({ idCard, values }) =>
        JSON.stringify([idCard, Object.values({ ...values, 序号: 0 }).map(roundMoney)]),
      ),
    )
  },
  async social(filePath, month) {
    const { byItem, rowCount } = await parseSocialSecurityWorkbook(filePath, month)
    return rowCount ? byItem : undefined
  },
  async tax(filePath, month) {
    const tax = await parseTaxWorkbook(filePath)
    const [period, another] = tax.periods
    const isOfMonth = period && !another && rangeIsExactlyMonth(period, monthBefore(month))
    return isOfMonth && !isListOfFees(tax) ? taxesOfStaff(tax) : undefined
  },
}

/** By version and file as it was: to read two workbooks takes seconds on a slow PC. */
const knownCorrections = new Map<string, Promise<boolean>>()

/** Why the run must be made again before it is pushed; nothing for one that is up to date. */
export async function explainNewerSources(runId: number): Promise<string | null> {
  const run = getMonthlyPayrollRunById(runId)
  if (!run || run.isOutdated) return null
  const sources = await findMonthSources(payrollPeriodKey(run))
  const wayOn = run.archivedAt ? '先反月结，再重新点“工资报账”' : '先重新点“工资报账”'

  const missingTax = await describeMissingTax(run, sources)
  if (missingTax)
    return `这份报表生成时还没有个税文件，工资没有扣个税；现在已有${missingTax}。请${wayOn}，然后推送新的报表，否则工资会不扣个税就送审发放。`
  const corrected = await listCorrectedFiles(run, sources)
  if (!corrected.length) return null
  return `${corrected.join('、')}在这份报表生成以后改过或换过，报表里还是原来的金额。请${wayOn}，然后推送新的报表，否则会按原来的金额送审、付款和记账。`
}

async function describeMissingTax(
  run: MonthlyPayrollRun,
  { tax: { path, name } }: ResolvedSources,
) {
  // Its paths tell nothing of a run that has come from the other PC.
  const wasMissing = run.reportSnapshot?.reconciliation?.checks.some(
    ({ key, status }) => key === 'backpay-tax-total' && status === 'not_run',
  )
  if (!wasMissing || !path || !existsSync(path)) return undefined
  // What is wrong with an unreadable one, the next generation will say.
  const tax = await parseTaxWorkbook(path).catch(() => undefined)
  if (tax && !isOwedIn(payrollPeriodKey(run), tax)) return undefined
  return `个税文件“${name}”${tax ? `，税额合计 ${formatMoneyZh(tax.totalTax)} 元` : ''}`
}

function isOwedIn(month: string, tax: ParsedTaxFile) {
  return (
    !isListOfFees(tax) &&
    tax.periods.some((range) => rangeIsExactlyMonth(range, monthBefore(month))) &&
    tax.rows.some(({ taxAmount }) => taxAmount)
  )
}

/**
 * Of those that the next generation would take, or to obey would do no good. The run is up to date, so it
 * was made from the current versions.
 */
async function listCorrectedFiles(run: MonthlyPayrollRun, sources: ResolvedSources) {
  const versions = listMonthlyPayrollSourceVersions(getDatabaseSync(), run)
  const corrected: string[] = []
  for (const version of versions.filter(({ status }) => status === 'current')) {
    const { path, name } = sources[version.kind]
    if (path && (await isCorrected(run, version, path)))
      corrected.push(`${sourceVersionKindLabel(version.kind)}文件“${name}”`)
  }
  return corrected
}

/**
 * Only a tax file says its month itself, and it is mostly corrected by a new download. Any other file
 * beside the run's own may be another month's, as may one that takes its place after the close.
 */
async function isCorrected(run: MonthlyPayrollRun, version: SourceFileVersion, path: string) {
  const { kind, sha256, archivePath } = version
  const isItself = !run.archivedAt && path === run[OWN_FILES[kind]]
  const [file, copy] = await Promise.all([path, archivePath ?? ''].map(describeFile))
  if (!file || !copy) return false
  if (!isItself && (kind !== 'tax' || file.modifiedMs <= copy.modifiedMs)) return false

  const key = [payrollPeriodKey(run), sha256, file.signature, path].join(' ')
  const comparison = knownCorrections.get(key) ?? hasOtherAmounts(version, path, copy.path)
  knownCorrections.set(key, comparison)
  return comparison.catch((error) => {
    // Gone or held by another program for the moment. The page does not count such a file either.
    console.warn(`“${path}”没有与生成报表时的版本比较`, error)
    knownCorrections.delete(key)
    return false
  })
}

async function hasOtherAmounts(version: SourceFileVersion, path: string, copy: string) {
  const { kind, sha256 } = version
  if ((await hashSourceFile(path)).sha256 === sha256 || !(await isIntactCopy(copy, sha256)))
    return false
  const read = (file: string) => READ_AMOUNTS[kind](file, payrollPeriodKey(version))
  // An unreadable one has been changed too, and the next generation will say what is wrong with it.
  const amounts = await read(path).catch(() => null)
  if (amounts === undefined || isDeepStrictEqual(amounts, await read(copy))) return false
  return kind !== 'salary' || isStillTitledForMonth(path, copy, version)
}

/** Nothing where the list names nobody in service: it may be that of others. */
function taxesOfStaff(tax: ParsedTaxFile) {
  const staff = new Set(loadSalaryTablePeople('在职工资').map(({ idCard }) => idCard))
  const resolveIdCard = buildActiveIdCardResolver()
  const taxes = Object.entries(taxAmountsByIdCard(tax)).filter(([idCard]) =>
    staff.has(resolveIdCard(idCard)),
  )
  return taxes.length ? new Map(taxes.filter(([, amount]) => amount)) : undefined
}
