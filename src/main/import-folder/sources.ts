/*
 * Works out what each workbook in the import folder is, from its file name and the facts read out
 * of its content, and picks the files that payroll and the annual adjustment work from. The source
 * lists are ordered newest first and grouped by kind, so the first file of a group is the one that
 * counts. Import routing asks about one file at a time, while a month's sources combine these
 * groups with the versions and set-aside months kept in the database. No result is kept here
 * between calls, so a changed folder shows at the next one.
 */
import path from 'node:path'
import type {
  AnnualAdjustmentSourceDetection,
  MonthlySourceDetection,
} from '../../shared/import-folder/import-watcher.ts'
import {
  type ResolvedSources,
  resolveSources,
} from '../../shared/payroll/sources/resolved-sources.ts'
import type { SourceFileVersion, SourceVersionKind } from '../../shared/payroll/sources/sources.ts'
import { periodOfKey } from '../../shared/periods.ts'
import { isSalaryWorksheetName } from '../../shared/worksheets/personnel.ts'
import { getDatabaseSync } from '../app/database/index.ts'
import { importFolderPath } from '../app/instance/index.ts'
import {
  listMonthlyPayrollSourceVersions,
  monthsWithoutSourceFile,
  setMonthlyPayrollSourceVersionCurrent,
} from '../payroll/sources/index.ts'
import { detectImportWorksheet, type HeaderMatchResult } from '../worksheets/import/index.ts'
import { readWorkbookDetectionFacts, type WorkbookDetectionFacts } from './facts.ts'
import { type FolderFile, listWatchFolderWorkbooks, newestFirst } from './files.ts'
import { detectPersonnelFundingTableLayout } from './funding-table.ts'

type MonthlySourceKind = 'temporary-payroll' | 'salary' | 'social' | 'tax'

/** The feature that takes the file as it is; such a file must not be imported into a worksheet. */
export async function routeFeatureInputFile(
  filePath: string,
  detection?: HeaderMatchResult,
): Promise<string | undefined> {
  // A caller that has matched the headers already hands its result in, which saves detecting the
  // same file again.
  const { worksheet } = detection ?? (await detectImportWorksheet(filePath))
  const facts = await readWorkbookDetectionFacts(filePath)
  const isSalaryExport = worksheet && isSalaryWorksheetName(worksheet.name)
  // Must come before the monthly kinds: a salary export that also looks like the month's pay would
  // otherwise be answered with 工资报账 and never reach its worksheet.
  if (isSalaryExport && !facts.hasSheetBeforeSalary) return undefined
  // A workbook whose facts fit both salary and the annual adjustment ends here, unless its name
  // marks it for the adjustment.
  if (monthlyKindOf(filePath, facts)) return '工资报账'
  if (await detectPersonnelFundingTableLayout(filePath)) return '人员经费核对'
  if (isAnnualAdjustmentInputFile(filePath, facts)) return '社保个税'
  return facts.looksLikePersonnelDetail ? '退休房补' : undefined
}

export async function detectMonthlyPayrollSourceKind(
  filePath: string,
): Promise<MonthlySourceKind | undefined> {
  return monthlyKindOf(filePath, await readWorkbookDetectionFacts(filePath))
}

/**
 * The first test that holds decides, so their order settles overlaps: a name of the annual
 * adjustment rules out every monthly kind, even salary, and a workbook that looks like both social
 * and tax counts as 'social'.
 */
function monthlyKindOf(
  filePath: string,
  facts: WorkbookDetectionFacts,
): MonthlySourceKind | undefined {
  if (isNamedForAnnualAdjustment(filePath)) return undefined
  // Whatever else has been pasted into it, a workbook with this sheet is the month's pay.
  if (facts.looksLikeSalary) return 'salary'
  // Names were ruled out above, so only the two facts about content can still hold here.
  if (isAnnualAdjustmentInputFile(filePath, facts)) return undefined
  if (facts.looksLikeTemporaryPayroll) return 'temporary-payroll'
  if (facts.looksLikeSocial) return 'social'
  return facts.looksLikeTax ? 'tax' : undefined
}

function isAnnualAdjustmentInputFile(filePath: string, facts: WorkbookDetectionFacts): boolean {
  return (
    isNamedForAnnualAdjustment(filePath) ||
    facts.isHousingBaseAdjustment ||
    facts.looksLikeSalaryBrief
  )
}

/**
 * Looks at the base name alone, so a folder name along the path can't make a file match.
 */
function isNamedForAnnualAdjustment(filePath: string): boolean {
  const name = path.basename(filePath)
  return (
    isHousingAccountListFile(name) ||
    isInsuranceDetailFile(name) ||
    isPersonalTaxTemplateFile(name) ||
    isSocialBaseTemplateFile(name)
  )
}

/** The newest source file of each kind that the folder holds for the month's payroll. */
export async function detectMonthlyPayrollSources(folder: string): Promise<MonthlySourceDetection> {
  const files = await sortByKind(await listWatchFolderWorkbooks(folder))
  // A kind without files has no group, so each of the three is either the newest file of its kind
  // or undefined.
  const [salary, social, tax] = (['salary', 'social', 'tax'] as const).map(
    (kind) => files.get(kind)?.[0],
  )
  // With tax files A, B and C from new to old, A is the month's tax file, and B and C are listed
  // as further ones, each with its own set-aside months.
  const furtherTax = files.get('tax')?.slice(1) ?? []
  return {
    mode: monthlyMode(!!salary, !!social, !!tax),
    ...named('salary', salary),
    ...named('socialSecurity', social),
    ...named('tax', tax),
    furtherTaxWorkbooks: furtherTax.map((file) => ({
      path: file.path,
      setAside: monthsWithout('tax', file),
    })),
    ...named('temporaryPayroll', files.get('temporary-payroll')?.[0]),
    setAside: {
      salary: monthsWithout('salary', salary),
      social: monthsWithout('social', social),
      tax: monthsWithout('tax', tax),
    },
  }
}

/** The files that the month would be made from now. */
export async function findMonthSources(monthKey: string): Promise<ResolvedSources> {
  // The folder gives the candidates and the database the stored versions; resolveSources chooses
  // between them for this month.
  const detected = await detectMonthlyPayrollSources(importFolderPath())
  const versions = listMonthlyPayrollSourceVersions(getDatabaseSync(), periodOfKey(monthKey))
  return resolveSources(monthKey, versions, detected)
}

export type MonthFiles = Record<SourceVersionKind, FolderFile[]>

/** The files in the folder that the month could be made from, of which it takes the first of a kind. */
export async function listMonthFiles(monthKey: string): Promise<MonthFiles> {
  const files = await sortByKind(await listWatchFolderWorkbooks(importFolderPath()))
  const listKind = (kind: SourceVersionKind) => {
    const found = files.get(kind) ?? []
    // The version that was preferred to a file was preferred to all older ones too.
    const setAside = found.findIndex((file) => monthsWithout(kind, file).includes(monthKey))
    // With files A, B and C from new to old and B set aside for this month, the index is 1 and
    // only A is left. If A itself is set aside, the list is empty. The index is -1 when no file
    // is, and then all of them stay.
    return setAside < 0 ? found : found.slice(0, setAside)
  }
  return { salary: listKind('salary'), social: listKind('social'), tax: listKind('tax') }
}

/** 切回: the version takes the place of the file that counts in the folder now. */
export async function switchToSourceVersion(
  id: number,
  folder: string,
): Promise<SourceFileVersion> {
  const files = await sortByKind(await listWatchFolderWorkbooks(folder))
  // A group is created together with its first file, so no kind is paired with undefined here.
  const newest = Array.from(files, ([kind, [file]]) => [kind, file])
  return setMonthlyPayrollSourceVersionCurrent(id, Object.fromEntries(newest))
}

/**
 * An absent file has no set-aside months, and the database isn't asked about it.
 */
function monthsWithout(kind: SourceVersionKind, file: FolderFile | undefined) {
  return file ? monthsWithoutSourceFile(getDatabaseSync(), kind, file) : []
}

function monthlyMode(
  hasSalary: boolean,
  hasSocial: boolean,
  hasTax: boolean,
): MonthlySourceDetection['mode'] {
  // A tax file alone doesn't make a month: without salary and social the mode is 'missing-source',
  // whatever hasTax says.
  if (!hasSalary && !hasSocial) return 'missing-source'
  if (!hasSalary) return hasTax ? 'social-tax' : 'social-only'
  if (!hasSocial) return hasTax ? 'salary-tax' : 'salary-only'
  return hasTax ? 'salary-social-tax' : 'salary-social'
}

export async function detectAnnualAdjustmentSources(
  folder: string,
): Promise<AnnualAdjustmentSourceDetection> {
  const files = newestFirst(await listWatchFolderWorkbooks(folder))
  const salary = (await sortByKind(files)).get('salary')?.[0]
  // The list is newest first, so the first name that matches belongs to the newest such file.
  const firstNamed = (isWanted: (name: string) => boolean) =>
    files.find((file) => isWanted(path.basename(file.path)))
  // Unlike the other sources, every matching detail file is kept. The paths and names returned
  // below come from this one list, so equal indexes mean the same file.
  const details = files
    .map((file) => file.path)
    .filter((filePath) => isInsuranceDetailFile(path.basename(filePath)))
  return {
    ...named('salary', salary),
    ...named('housingAccount', firstNamed(isHousingAccountListFile)),
    insuranceDetailWorkbookPaths: details,
    insuranceDetailWorkbookNames: details.map((filePath) => path.basename(filePath)),
    ...named('taxTemplate', firstNamed(isPersonalTaxTemplateFile)),
    ...named('socialBaseTemplate', firstNamed(isSocialBaseTemplateFile)),
  }
}

/** The newest of each kind first. */
async function sortByKind(files: readonly FolderFile[]) {
  const byKind = new Map<MonthlySourceKind, FolderFile[]>()
  // One at a time: all at once, they would keep every import waiting for a workbook reader.
  for (const file of newestFirst(files)) {
    const kind = await detectMonthlyPayrollSourceKind(file.path)
    // Files of no known kind are dropped. Appending keeps the newest-first order of the loop
    // within each group, on which all callers that take the first file rely.
    if (kind) byKind.set(kind, [...(byKind.get(kind) ?? []), file])
  }
  return byKind
}

/**
 * Builds the pair of path and name members for one source. For 'salary' and a file 工资.xlsx it
 * gives salaryWorkbookPath and salaryWorkbookName; without a file it gives an empty object, so
 * spreading it adds no keys at all.
 */
function named<Prefix extends string>(prefix: Prefix, file: FolderFile | undefined) {
  const members = file
    ? [
        [`${prefix}WorkbookPath`, file.path],
        [`${prefix}WorkbookName`, path.basename(file.path)],
      ]
    : []
  // Object.fromEntries loses the key names, so the cast restores them from the prefix; both are
  // optional because the file may be absent.
  return Object.fromEntries(members) as {
    [Name in `${Prefix}WorkbookPath` | `${Prefix}WorkbookName`]?: string
  }
}

/**
 * Upper and lower case count the same, so GRXXList1.xlsx matches.
 */
function isHousingAccountListFile(name: string): boolean {
  return name.toLowerCase().startsWith('grxxlist')
}

/**
 * All three conditions must hold: the detail marker, no summary prefix, and at least one of the
 * contribution types in the name.
 */
function isInsuranceDetailFile(name: string): boolean {
  return (
    name.includes('未申报信息明细') &&
    !name.startsWith('社保费未申报汇总信息') &&
    /个人缴纳|个人缴费|养老保险费|职业年金|医疗保险|失业保险/.test(name)
  )
}

function isPersonalTaxTemplateFile(name: string): boolean {
  return name.includes('正常工资薪金所得')
}

function isSocialBaseTemplateFile(name: string): boolean {
  return name.includes('参保职工列表模板')
}
