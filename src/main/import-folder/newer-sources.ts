/** What has changed in the import folder since a run was made, so that its amounts are old ones. */

import { basename } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { formatMoneyZh, roundMoney } from '../../shared/money.ts'
import { applyTaxToParsedSalary } from '../../shared/payroll/month/salary-summary.ts'
import type { MonthlyPayrollRun } from '../../shared/payroll/runs/runs.ts'
import type { ResolvedSources } from '../../shared/payroll/sources/resolved-sources.ts'
import { rangeIsExactlyMonth } from '../../shared/payroll/sources/source-periods.ts'
import {
  type ParsedTaxFile,
  receivedFileName,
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
  parseTaxWorkbook,
} from '../payroll/sources/index.ts'
import { loadSchoolHireLedger, readSocialDeclarationWorkbook } from '../payroll/split/index.ts'
import { buildActiveIdCardResolver, loadSalaryTablePeople } from '../payroll/tables/index.ts'
import { describeFile, type FolderFile } from './files.ts'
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
  /** As it is split and booked, by 应补（退）费额. */
  async social(filePath, month) {
    const { rows } = await readSocialDeclarationWorkbook(filePath)
    const ofMonth = rows.filter((row) => row.periodStart === month && row.periodEnd === month)
    const items = ofMonth.map((row) => `${row.unitCode} ${row.itemName} ${row.amount}`)
    return items.length ? items.sort() : undefined
  },
  async tax(filePath, month) {
    const tax = await parseTaxWorkbook(filePath)
    const taxedMonth = monthBefore(month)
    const [period, another] = tax.periods
    const isOfMonth = period && !another && rangeIsExactlyMonth(period, taxedMonth)
    return isOfMonth && !isListOfFees(tax) ? taxesOfStaff(tax, taxedMonth) : undefined
  },
}

/** By version and file as it was: to read two workbooks takes seconds on a slow PC. */
const knownComparisons = new Map<string, Promise<boolean | undefined>>()

interface ChangedFile {
  kind: SourceVersionKind
  path: string
}

/** Why the run must be made again before it is pushed; nothing for one that is up to date. */
export async function explainNewerSources(runId: number): Promise<string | null> {
  const run = getMonthlyPayrollRunById(runId)
  if (!run || run.isOutdated) return null
  const sources = await findMonthSources(payrollPeriodKey(run))
  const wayOn = run.archivedAt ? '先反月结，再重新点“工资报账”' : '先重新点“工资报账”'

  const missingTax = await findMissingTax(run, sources)
  if (missingTax)
    return `这份报表生成时还没有个税文件，工资没有扣个税；现在已有${missingTax.text}。${warnOfNewer([missingTax], sources)}请${wayOn}，然后推送新的报表，否则工资会不扣个税就送审发放。`
  const corrected = await listCorrectedFiles(run, sources)
  if (!corrected.length) return null
  return `${corrected.map(nameOf).join('、')}在这份报表生成以后改过或换过，报表里还是原来的金额。${warnOfNewer(corrected, sources)}请${wayOn}，然后推送新的报表，否则会按原来的金额送审、付款和记账。`
}

/** The generation takes the newest of a kind: the next month's workbook, say, or a tax file on fees. */
function warnOfNewer(changed: readonly ChangedFile[], sources: ResolvedSources) {
  const newer = changed.flatMap(({ kind, path }) =>
    path === sources[kind].path ? [] : `“${sources[kind].name}”`,
  )
  return newer.length
    ? `“数据导入”文件夹里的${newer.join('、')}会代替它；如果不是本月工资用的，请先移出。`
    : ''
}

async function findMissingTax(run: MonthlyPayrollRun, sources: ResolvedSources) {
  // Its paths tell nothing of a run that has come from the other PC.
  const wasMissing = run.reportSnapshot?.reconciliation?.checks.some(
    ({ key, status }) => key === 'backpay-tax-total' && status === 'not_run',
  )
  for (const path of wasMissing ? taxFilesOf(sources) : []) {
    const stored = await describeFile(path)
    // One that was saved before the taxed month can't hold its tax, nor can the older ones after it.
    if (!stored || stored.modifiedMs < +new Date(run.year, run.month - 2, 1)) return undefined
    const file: ChangedFile = { kind: 'tax', path }
    // What is wrong with an unreadable one, the next generation will say.
    const tax = await parseTaxWorkbook(path).catch(() => undefined)
    if (!tax) return { ...file, text: nameOf(file) }
    if (isOwedIn(payrollPeriodKey(run), tax))
      return { ...file, text: `${nameOf(file)}，税额合计 ${formatMoneyZh(tax.totalTax)} 元` }
  }
  return undefined
}

function isOwedIn(month: string, tax: ParsedTaxFile) {
  return (
    !isListOfFees(tax) &&
    tax.periods.some((range) => rangeIsExactlyMonth(range, monthBefore(month))) &&
    tax.rows.some(({ taxAmount }) => taxAmount)
  )
}

/** The run is up to date, so it was made from the current versions. */
async function listCorrectedFiles(run: MonthlyPayrollRun, sources: ResolvedSources) {
  const versions = listMonthlyPayrollSourceVersions(getDatabaseSync(), run)
  const corrected: ChangedFile[] = []
  for (const version of versions.filter(({ status }) => status === 'current')) {
    const path = await findCorrection(run, version, sources)
    if (path) corrected.push({ kind: version.kind, path })
  }
  return corrected
}

/**
 * Only a tax file says its month itself, and it is mostly corrected by a new download. Any other file
 * beside the run's own may be another month's, as may one that takes its place after the close.
 */
async function findCorrection(
  run: MonthlyPayrollRun,
  version: SourceFileVersion,
  sources: ResolvedSources,
): Promise<string | undefined> {
  const { kind } = version
  const copy = await describeFile(version.archivePath ?? '')
  // After a switch back the month goes on with our copy, whatever lies in the folder.
  if (!copy || sources[kind].path === copy.path) return undefined
  const ownPath = run.archivedAt ? null : run[OWN_FILES[kind]]
  for (const path of kind === 'tax' ? taxFilesOf(sources) : [ownPath ?? '']) {
    const file = await describeFile(path)
    if (!file || (path !== ownPath && file.modifiedMs <= copy.modifiedMs)) return undefined
    const isCorrection = await compareWithVersion(version, file, copy)
    if (isCorrection !== undefined) return isCorrection ? path : undefined
  }
  return undefined
}

/** The newest first. */
function taxFilesOf({ tax, furtherTaxPaths }: ResolvedSources): string[] {
  return tax.path ? [tax.path, ...furtherTaxPaths] : []
}

function nameOf({ kind, path }: ChangedFile) {
  return `${sourceVersionKindLabel(kind)}文件“${receivedFileName(basename(path))}”`
}

/** Whether the file has other amounts; nothing where it holds none of the month. */
function compareWithVersion(version: SourceFileVersion, file: FolderFile, copy: FolderFile) {
  const key = [payrollPeriodKey(version), version.sha256, file.signature, file.path].join(' ')
  const comparison = knownComparisons.get(key) ?? hasOtherAmounts(version, file.path, copy.path)
  knownComparisons.set(key, comparison)
  return comparison.catch((error) => {
    // Gone or held by another program for the moment. The page does not count such a file either.
    console.warn(`“${file.path}”没有与生成报表时的版本比较`, error)
    knownComparisons.delete(key)
    return undefined
  })
}

async function hasOtherAmounts(version: SourceFileVersion, path: string, copy: string) {
  const { kind, sha256 } = version
  if ((await hashSourceFile(path)).sha256 === sha256 || !(await isIntactCopy(copy, sha256)))
    return false
  const read = (file: string) => READ_AMOUNTS[kind](file, payrollPeriodKey(version))
  // An unreadable one has been changed too, and the next generation will say what is wrong with it.
  const amounts = await read(path).catch(() => null)
  if (amounts === undefined) return undefined
  if (isDeepStrictEqual(amounts, await read(copy))) return false
  return kind !== 'salary' || isStillTitledForMonth(path, copy, version)
}

/** School-hired staff included. Nothing where the list names none of them: it may be that of others. */
function taxesOfStaff(tax: ParsedTaxFile, taxedMonth: string) {
  const resolveIdCard = buildActiveIdCardResolver()
  const schoolHired = loadSchoolHireLedger(taxedMonth)?.rows ?? []
  const staff = new Set(
    [...loadSalaryTablePeople('在职工资'), ...schoolHired].map(({ idCard }) =>
      resolveIdCard(idCard),
    ),
  )
  const taxes = Object.entries(taxAmountsByIdCard(tax))
    .map(([idCard, amount]) => [resolveIdCard(idCard), amount] as const)
    .filter(([idCard]) => staff.has(idCard))
  return taxes.length ? new Map(taxes.filter(([, amount]) => amount)) : undefined
}
