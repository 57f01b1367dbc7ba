/** What the three files of a month hold, and the versions in which they are kept. */

import { roundMoney } from '../../money.ts'
import type { FurtherTaxList } from './tax-lines.ts'

/** The sheet of the salary workbook that holds those in service. */
export const ACTIVE_SHEET_NAME = '公办在职'

/** For whoever has another workbook. */
export const SALARY_WORKBOOK_FORM =
  '以 Excel 工资表为准的单位，工资表要有“公办在职”工作表，身份证号在 C 列、姓名在 E 列，从 F 列起各项工资的位置固定，最后有“合计”行。没有这种工资表的单位，请到「系统设置 → 工资设置」改用本地工资数据'

/** Our own copies have the time and a digest in front, and after a switch back one is a source too. */
export function receivedFileName(fileName: string): string {
  return fileName.replace(/^(\d{8}_\d{6}_\d\d_[\da-f]{12}_)+/, '')
}

export interface ParsedSalaryWorkbook {
  /** The total row of 公办在职. */
  active: Record<string, number>
  /** The total row of the survivors; empty without their sheet. */
  survivor: Record<string, number>
  activePeople: SalaryWorkbookPerson[]
  survivorPeople: SalaryWorkbookPerson[]
  /** Only where a total row is far from what the people read come to. */
  wrongTotals?: string[]
}

export interface SalaryWorkbookPerson {
  /** As `normalizeIdCardKey` gives it. */
  idCard: string
  name: string
  account: string
  /** As Excel numbers it. */
  rowNumber: number
  values: Record<string, number>
}

export interface ParsedSocialSecurityFile {
  /** The sum of each item, in the order of the file. */
  byItem: Record<string, number>
  /** The rows that went into the sums. */
  rowCount: number
  periods: SourcePeriodRange[]
  /** Set by the split, for the generation. */
  warnings?: string[]
  /** Set by the split, in a month with school-hired insurance or tax. */
  schoolHire?: SchoolHireSplit
}

export interface SchoolHireSplit {
  /** The regular staff's part of each item, under keys such as "失业保险（个人）". */
  regularByItem: Record<string, number>
  /** The school-hired staff's part, and their totals. */
  byItem: Record<string, number>
  personal: number
  employer: number
  tax: number
}

export interface ParsedTaxFile {
  totalTax: number
  /** One for each person, unless a line stands twice. */
  rows: TaxFileRow[]
  /** The kinds of income that the list names. */
  incomeItems: string[]
  /** On the file's other sheets. */
  furtherLists: FurtherTaxList[]
  missingIdCards: TaxFileRow[]
  invalidPeriodRows: TaxFileRow[]
  periods: SourcePeriodRange[]
  /** Both set by the split. */
  schoolHireTax?: number
  personnelScope?: TaxPersonnelScope
}

export interface TaxPersonnelScope {
  /** The salary month whose tax the file declares. */
  period: string
  regular: TaxFileRow[]
  school: TaxFileRow[]
  unmatched: TaxFileRow[]
}

export interface TaxFileRow {
  /** As `normalizeIdCardKey` gives it; may be empty. */
  idCard: string
  name: string
  taxAmount: number
  rowNumber: number
}

/** The rows of a file that name the same first and last month, both as month keys. */
export interface SourcePeriodRange {
  startMonth: string
  endMonth: string
  rowCount: number
}

export interface ParsedMonthlySources {
  salary?: ParsedSalaryWorkbook
  socialSecurity?: ParsedSocialSecurityFile
  tax?: ParsedTaxFile
}

/** Has a member for each of these files that was given. */
export interface SourcePeriodInspection {
  socialSecurity?: { periods: string[]; message: string }
  tax?: { periods: string[]; message: string }
  /** Of the month and its salary workbook, the gravest first. */
  warnings?: string[]
  /** Which files are others than last time and pay other amounts. Mostly they are the corrected ones. */
  otherSources?: string[]
}

export type SourceVersionKind = 'salary' | 'social' | 'tax'

/** One content that a kind of file has had in a month. */
export interface SourceFileVersion {
  id: number
  year: number
  month: number
  kind: SourceVersionKind
  /** Where it was last registered from. */
  filePath: string
  /** Our own copy. */
  archivePath: string | null
  fileName: string
  fileSize: number
  sha256: string
  rowCount: number
  totalAmount: number
  summary: Record<string, unknown>
  status: 'current' | 'replaced'
  replacedAt: string | null
  createdAt: string
}

export function normalizeSourceVersionKind(kind: unknown): SourceVersionKind {
  return kind === 'social' || kind === 'tax' ? kind : 'salary'
}

export function sourceVersionKindLabel(kind: SourceVersionKind): string {
  return { salary: '工资表', social: '社保', tax: '个税' }[kind]
}

/** The tax by identity number. */
export type TaxAmounts = Record<string, number>

/** What the regular pay bears: somebody who has joined it may still owe tax as school-hired. */
export function regularTaxRows({
  rows,
  personnelScope,
}: Pick<ParsedTaxFile, 'rows' | 'personnelScope'>): TaxFileRow[] {
  const school = new Set(personnelScope?.school)
  return rows.filter((row) => !school.has(row))
}

/** A person's later row replaces an earlier one. What the school-hired pay has borne is 0 here. */
export function taxAmountsByIdCard(
  tax?: Pick<ParsedTaxFile, 'rows' | 'personnelScope'>,
): TaxAmounts {
  const school = new Set(tax?.personnelScope?.school)
  const rows = tax?.rows.filter(({ idCard }) => idCard) ?? []
  return Object.fromEntries(rows.map((row) => [row.idCard, school.has(row) ? 0 : row.taxAmount]))
}

export function salaryTaxDiffersFromTaxFile(
  { activePeople }: Pick<ParsedSalaryWorkbook, 'activePeople'>,
  taxes: TaxAmounts,
): boolean {
  return peopleWithOtherTax(activePeople, taxes).length > 0
}

export function peopleWithOtherTax(
  people: readonly SalaryWorkbookPerson[],
  taxes: TaxAmounts,
): SalaryWorkbookPerson[] {
  return people.filter(
    ({ idCard, values }) =>
      idCard in taxes && roundMoney(taxes[idCard]) !== roundMoney(values.当月个人所得税),
  )
}
