/** What has changed in the import folder since a run was made, so that its amounts are old ones. */

import { basename } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { formatMoneyZh } from '../../shared/money.ts'
import type { MonthlyPayrollRun } from '../../shared/payroll/runs/runs.ts'
import { rangeIsExactlyMonth } from '../../shared/payroll/sources/source-periods.ts'
import {
  receivedFileName,
  type SourceFileVersion,
  type SourceVersionKind,
  sourceVersionKindLabel,
} from '../../shared/payroll/sources/sources.ts'
import { isListOfFees } from '../../shared/payroll/sources/tax-lines.ts'
import { monthBefore, payrollPeriodKey } from '../../shared/periods.ts'
import { getDatabaseSync } from '../app/database/index.ts'
import { getMonthlyPayrollRunById } from '../payroll/runs/index.ts'
import {
  hashSourceFile,
  isAlsoTitledForMonth,
  isFileOfVersion,
  isIntactCopy,
  isStillTitledForMonth,
  listMonthlyPayrollSourceVersions,
  parseTaxWorkbook,
} from '../payroll/sources/index.ts'
import { readSocialDeclarationWorkbook } from '../payroll/split/index.ts'
import { type Amounts, paidIn, READ_AMOUNTS, taxesOfStaff } from './amounts.ts'
import { describeFile, type FolderFile } from './files.ts'
import { listMonthFiles, type MonthFiles } from './sources.ts'

/** Where a run names the file of each kind that it was made from. */
export const OWN_FILES = {
  salary: 'sourceSalaryPath',
  social: 'sourceSocialPath',
  tax: 'sourceTaxPath',
} as const

/** By versions and file as it was: to read two workbooks takes seconds on a slow PC. */
const knownComparisons = new Map<string, Promise<boolean>>()

interface ChangedFile {
  kind: SourceVersionKind
  file: FolderFile
}

/** Why the run must be made again before it is pushed; nothing for one that is up to date. */
export async function explainNewerSources(runId: number): Promise<string | null> {
  const run = getMonthlyPayrollRunById(runId)
  if (!run || run.isOutdated) return null
  const files = await listMonthFiles(payrollPeriodKey(run))
  const wayOn = run.archivedAt ? '先反月结，再重新点“工资报账”' : '先重新点“工资报账”'

  const missingTax = await findMissingTax(run, files.tax)
  if (missingTax)
    return `这份报表生成时还没有个税文件，工资没有扣个税；现在已有${missingTax.text}。${warnOfNewer([missingTax], files)}请${wayOn}，然后推送新的报表，否则工资会不扣个税就送审发放。`
  const corrected = await listCorrectedFiles(run, files)
  if (!corrected.length) return null
  return `${corrected.map(nameOf).join('、')}在这份报表生成以后改过或新放入，报表里还是原来的金额。${warnOfNewer(corrected, files)}请${wayOn}，然后推送新的报表，否则会按原来的金额送审、付款和记账。`
}

/** The generation takes the newest of a kind: the next month's workbook, say, or a tax file on fees. */
function warnOfNewer(changed: readonly ChangedFile[], files: MonthFiles) {
  const newer = changed.flatMap(({ kind, file }) =>
    files[kind].slice(0, files[kind].indexOf(file)).map(({ path }) => `“${basename(path)}”`),
  )
  return newer.length
    ? `“数据导入”文件夹里的${newer.join('、')}会代替它，因为保存得更晚；不该用的请先移出。`
    : ''
}

async function findMissingTax(run: MonthlyPayrollRun, files: readonly FolderFile[]) {
  // Its paths tell nothing of a run that has come from the other PC.
  const wasMissing = run.reportSnapshot?.reconciliation?.checks.some(
    ({ key, status }) => key === 'backpay-tax-total' && status === 'not_run',
  )
  const taxedMonth = monthBefore(payrollPeriodKey(run))
  for (const file of wasMissing ? files : []) {
    // One that was saved before the taxed month can't hold its tax, nor can the older ones after it.
    if (file.modifiedMs < +new Date(run.year, run.month - 2, 1)) return undefined
    const found = { kind: 'tax', file } as const
    // What is wrong with an unreadable one, the next generation will say.
    const tax = await parseTaxWorkbook(file.path).catch(() => undefined)
    if (!tax) return { ...found, text: nameOf(found) }
    const isOfMonth = tax.periods.some((range) => rangeIsExactlyMonth(range, taxedMonth))
    if (isOfMonth && !isListOfFees(tax) && paidIn(taxesOfStaff(tax, taxedMonth)).size)
      return { ...found, text: `${nameOf(found)}，税额合计 ${formatMoneyZh(tax.totalTax)} 元` }
  }
  return undefined
}

/** The run is up to date, so it was made from the current versions. */
async function listCorrectedFiles(run: MonthlyPayrollRun, files: MonthFiles) {
  const versions = listMonthlyPayrollSourceVersions(getDatabaseSync(), run)
  const corrected: ChangedFile[] = []
  for (const used of versions.filter(({ status }) => status === 'current')) {
    const file = await findCorrection(run, used, versions, files[used.kind])
    if (file) corrected.push({ kind: used.kind, file })
  }
  return corrected
}

/** The newest file of the month that holds other amounts than the one in use. */
async function findCorrection(
  run: MonthlyPayrollRun,
  used: SourceFileVersion,
  versions: readonly SourceFileVersion[],
  files: readonly FolderFile[],
) {
  // A run from the salary tables has no workbook. After the close, next month's may lie in its place,
  // under the same title.
  if (used.kind === 'salary' && (run.archivedAt || run.dataSourceMode === 'integrated'))
    return undefined
  const copy = await describeFile(used.archivePath ?? '')
  if (!copy) return undefined
  const ownPath = run[OWN_FILES[used.kind]]
  for (const file of files) {
    // After a switch back the run names our own copy, and the version the place in the folder.
    const isInPlace = [ownPath, used.filePath].includes(file.path)
    if (!isInPlace && file.modifiedMs <= copy.modifiedMs) continue
    // Saved again, a file that was given up for the one in use still holds what it held then.
    const givenUp = versions.filter(
      ({ filePath }) => filePath === file.path && filePath !== ownPath,
    )
    if (await compareOnce([used, ...givenUp], file, isInPlace)) return file
  }
  return undefined
}

function nameOf({ kind, file }: ChangedFile) {
  return `${sourceVersionKindLabel(kind)}文件“${receivedFileName(basename(file.path))}”`
}

function compareOnce(known: SourceFileVersion[], file: FolderFile, isInPlace: boolean) {
  const key = JSON.stringify([known, file, isInPlace])
  const comparison = knownComparisons.get(key) ?? isCorrection(known, file.path, isInPlace)
  knownComparisons.set(key, comparison)
  return comparison.catch((error) => {
    // Gone or held by another program for the moment. The page does not count such a file either.
    console.warn(`“${file.path}”没有与生成报表时的版本比较`, error)
    knownComparisons.delete(key)
    return false
  })
}

async function isCorrection(known: SourceFileVersion[], path: string, isInPlace: boolean) {
  const [{ kind, archivePath, sha256, ...period }, ...givenUp] = known
  if ((await hashSourceFile(path)).sha256 === sha256) return false
  if (!archivePath || !(await isIntactCopy(archivePath, sha256))) return false
  const isTitled = isInPlace ? isStillTitledForMonth : isAlsoTitledForMonth
  if (kind === 'salary' && !(await isTitled(path, archivePath, period))) return false

  const read = (file: string) => READ_AMOUNTS[kind](file, payrollPeriodKey(period))
  // An unreadable one in its place has been changed too, and the next generation will say what is wrong.
  const amounts = await read(path).catch(() => null)
  if (!amounts) return amounts === null && isInPlace
  // The next month's declaration may hold arrears of this one, which correct nothing.
  const declaration = kind === 'social' && (await readSocialDeclarationWorkbook(path))
  if (declaration && declaration.periods.at(-1) !== payrollPeriodKey(period)) return false
  const used = await read(archivePath)
  if (!used || !canReplace(kind, used, amounts)) return false
  if (isDeepStrictEqual(paidIn(used), paidIn(amounts))) return false
  return !(await Promise.all(givenUp.map((one) => isFileOfVersion(one, path)))).includes(true)
}

/** Not another unit's, nor a tax list that lacks somebody who owes tax in the one in use. */
function canReplace(kind: SourceVersionKind, used: Amounts, amounts: Amounts) {
  const paid = [...paidIn(used).keys()]
  const isListed = (key: string) => amounts.has(key)
  return kind === 'tax' ? paid.every(isListed) : paid.some(isListed)
}
