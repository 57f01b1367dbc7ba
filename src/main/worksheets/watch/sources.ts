/*
 * Decides which feature a workbook in the watched folder belongs to, from its file name and from
 * facts read out of it. One path routes a single file away from the worksheet import; the other
 * surveys the whole folder and names the newest source for each purpose. Both rest on
 * monthlyKindOf and isAnnualAdjustmentInput, so a file is judged alike in either. The order of the
 * checks matters, since one workbook can fit several descriptions.
 */
import path from 'node:path'
import type {
  AnnualAdjustmentSourceDetection,
  MonthlySourceDetection,
} from '../../../shared/import-watcher.ts'
import { isSalaryWorksheetName } from '../../../shared/personnel.ts'
import { detectImportWorksheet, type HeaderMatchResult } from '../import/index.ts'
import { readWorkbookDetectionFacts, type WorkbookDetectionFacts } from './facts.ts'
import { type FolderFile, listWatchFolderWorkbooks, newestFirst } from './files.ts'
import { detectPersonnelFundingTableLayout } from './funding-table.ts'

type MonthlySourceKind = 'temporary-payroll' | 'salary' | 'social' | 'tax'

/** The feature that takes the file as it is; such a file must not be imported into a worksheet. */
export async function routeFeatureInputFile(
  filePath: string,
  detection?: HeaderMatchResult,
): Promise<string | undefined> {
  // A caller that has already matched the headers passes its result in; without one the file is
  // examined afresh.
  const { worksheet } = detection ?? (await detectImportWorksheet(filePath))
  // A match with a salary worksheet goes first: such a file would often look like a monthly source
  // too, but it is to be imported.
  if (worksheet && isSalaryWorksheetName(worksheet.name)) return undefined
  const facts = await readWorkbookDetectionFacts(filePath)
  // Annual inputs fall through this check, because monthlyKindOf gives undefined for them, and are
  // caught two steps below unless the funding table layout fits first.
  if (monthlyKindOf(filePath, facts)) return '工资报账'
  if (await detectPersonnelFundingTableLayout(filePath)) return '人员经费核对'
  if (isAnnualAdjustmentInput(filePath, facts)) return '社保个税'
  return facts.looksLikePersonnelDetail ? '退休房补' : undefined
}

export async function detectMonthlyPayrollSourceKind(
  filePath: string,
): Promise<MonthlySourceKind | undefined> {
  return monthlyKindOf(filePath, await readWorkbookDetectionFacts(filePath))
}

function monthlyKindOf(
  filePath: string,
  facts: WorkbookDetectionFacts,
): MonthlySourceKind | undefined {
  // Annual inputs are ruled out before anything else: a workbook that looks like both a salary
  // table and a salary brief is no monthly source.
  if (isAnnualAdjustmentInput(filePath, facts)) return undefined
  // The first fitting kind wins, so a temporary payroll that also looks like a salary table is not
  // taken for the salary source.
  if (facts.looksLikeTemporaryPayroll) return 'temporary-payroll'
  if (facts.looksLikeSalary) return 'salary'
  if (facts.looksLikeSocial) return 'social'
  return facts.looksLikeTax ? 'tax' : undefined
}

function isAnnualAdjustmentInput(filePath: string, facts: WorkbookDetectionFacts): boolean {
  const name = path.basename(filePath)
  // Any one sign is enough: four go by the file name, the last two hold whatever the file is
  // called.
  return (
    isHousingAccountListFile(name) ||
    isInsuranceDetailFile(name) ||
    isPersonalTaxTemplateFile(name) ||
    isSocialBaseTemplateFile(name) ||
    facts.isHousingBaseAdjustment ||
    facts.looksLikeSalaryBrief
  )
}

/** What the folder holds for the month's payroll and for the annual adjustment. */
export async function detectFolderSources(folder: string): Promise<{
  monthlyPayroll: MonthlySourceDetection
  annualAdjustment: AnnualAdjustmentSourceDetection
}> {
  // The order decides the result: the searches below take the first fitting file, which is
  // therefore the newest.
  const files = newestFirst(await listWatchFolderWorkbooks(folder))
  // Promise.all keeps the order, so kinds[index] belongs to files[index]. One file that fails to
  // be read fails the whole survey.
  const kinds = await Promise.all(files.map((file) => detectMonthlyPayrollSourceKind(file.path)))
  const ofKind = (kind: MonthlySourceKind) => files.find((_, index) => kinds[index] === kind)
  return {
    monthlyPayroll: describeMonthlySources(ofKind),
    annualAdjustment: describeAnnualSources(files, ofKind('salary')),
  }
}

function describeMonthlySources(
  ofKind: (kind: MonthlySourceKind) => FolderFile | undefined,
): MonthlySourceDetection {
  const salary = ofKind('salary')
  const social = ofKind('social')
  const tax = ofKind('tax')
  return {
    mode: monthlyMode(!!salary, !!social, !!tax),
    ...named('salary', salary),
    ...named('socialSecurity', social),
    ...named('tax', tax),
    ...named('temporaryPayroll', ofKind('temporary-payroll')),
  }
}

/**
 * Tax alone still counts as missing-source, because it needs salary or social data beside it.
 * Salary and tax without social give 'salary-tax'. Temporary payroll has no influence on the mode.
 */
function monthlyMode(
  hasSalary: boolean,
  hasSocial: boolean,
  hasTax: boolean,
): MonthlySourceDetection['mode'] {
  if (!hasSalary && !hasSocial) return 'missing-source'
  if (!hasSalary) return hasTax ? 'social-tax' : 'social-only'
  if (!hasSocial) return hasTax ? 'salary-tax' : 'salary-only'
  return hasTax ? 'salary-social-tax' : 'salary-social'
}

function describeAnnualSources(
  files: readonly FolderFile[],
  salary: FolderFile | undefined,
): AnnualAdjustmentSourceDetection {
  const firstNamed = (isWanted: (name: string) => boolean) =>
    files.find((file) => isWanted(path.basename(file.path)))
  // Insurance details may be spread over several workbooks, so all matches are kept, not just the
  // newest. Paths and names stay in the same order.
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

/**
 * Gives two members, for 'salary' salaryWorkbookPath and salaryWorkbookName, or an empty object
 * without a file, so that spreading it adds no keys.
 */
function named<Prefix extends string>(prefix: Prefix, file: FolderFile | undefined) {
  const members = file
    ? [
        [`${prefix}WorkbookPath`, file.path],
        [`${prefix}WorkbookName`, path.basename(file.path)],
      ]
    : []
  // Object.fromEntries forgets the key names; the cast restores them, optional because the file
  // may be absent.
  return Object.fromEntries(members) as {
    [Name in `${Prefix}WorkbookPath` | `${Prefix}WorkbookName`]?: string
  }
}

function isHousingAccountListFile(name: string): boolean {
  // The name is lowered first, so the prefix here has to stay in lower case.
  return name.toLowerCase().startsWith('grxxlist')
}

function isInsuranceDetailFile(name: string): boolean {
  // '职业年金未申报信息明细.xlsx' passes; '未申报信息明细.xlsx' does not, as it names no kind of insurance, and a
  // name that starts as a summary is refused whatever follows.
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
