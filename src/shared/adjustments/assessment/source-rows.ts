/** The rows of an assessment file, and the steps that both ways of reading them share. */

import { messageOf, toTrimmedText } from '../../text.ts'
import { isAssessmentIdCard, parseBelongingMonth, parsePersonalAmountText } from './texts.ts'
import type {
  AssessedValues,
  AssessmentContext,
  AssessmentFileChoice,
  InsuranceKind,
  MedicalInclusionMode,
  PersonMonth,
} from './types.ts'

export const ASSESSMENT_HEADER_ALIASES = {
  name: ['姓名', '人员姓名'],
  identity: ['证件号码', '身份证号', '身份证号码'],
  personalAmount: ['个人应缴费额'],
  unspecifiedAmount: ['应缴费额'],
  rate: ['费率'],
  unitName: ['单位名称', '缴费单位名称'],
  unitCode: ['单位编码', '单位代码'],
  periodStart: ['费款所属期起'],
  periodEnd: ['费款所属期止'],
  item: ['征收项目', '险种'],
  category: ['征收品目'],
  medicalInclusion: ['医疗包含方式', '基本医疗是否包含大额医疗', '医疗是否包含大病'],
}

/**
 * Derived from the table above, so a new column is added there alone and the key lists follow.
 */
export type AssessmentHeaderKey = keyof typeof ASSESSMENT_HEADER_ALIASES
export const ASSESSMENT_HEADER_KEYS = Object.keys(
  ASSESSMENT_HEADER_ALIASES,
) as AssessmentHeaderKey[]

export const NO_COMPLETE_PERSON = '没有可核定的完整人员月份记录'

/** Rows and columns count from 1. */
export interface AssessmentSheetInspection {
  sheetName: string
  /**
   * Absent when no header was found. visitAssessmentRows then passes over the sheet with its rows
   * and issues.
   */
  headerRow?: number
  columns: Partial<Record<AssessmentHeaderKey, number[]>>
  rows: AssessmentSourceRow[]
  issues: string[]
}

export interface AssessmentSourceRow {
  rowNumber: number
  /** The trimmed text of each of a key's columns. */
  cells: Partial<Record<AssessmentHeaderKey, string[]>>
  issues: string[]
}

export interface InspectedAssessmentFile extends AssessmentFileChoice {
  sheets: AssessmentSheetInspection[]
}

/** What the files state for one person and month. */
export interface AssessedEntry extends PersonMonth {
  amounts: Partial<Record<InsuranceKind, number>>
  medicalMode?: MedicalInclusionMode
}

/** Answers the file's issues; a row that fails is one of them, and the next is read. */
export function visitAssessmentRows(
  file: InspectedAssessmentFile,
  withoutHeader: string,
  visit: (row: AssessmentSourceRow) => void,
): string[] {
  // A sheet without a header is dropped silently, issues included. Only when no sheet has one does
  // the caller's `withoutHeader` text stand in for them. Rows count from 1, so the truth test
  // cannot lose a header in the first row.
  const sheets = file.sheets.filter(({ headerRow }) => headerRow)
  const found = sheets.length ? [] : [withoutHeader]
  for (const { sheetName, rows, issues } of sheets) {
    found.push(...issues.map((issue) => `${sheetName}: ${issue}`))
    for (const row of rows)
      try {
        // Issues noted on the row itself keep `visit` from seeing it. Throwing here sends them
        // through the catch below, which puts sheet name and row number before them.
        if (row.issues.length) throw new Error(row.issues.join('；'))
        visit(row)
      } catch (error) {
        // What `visit` changed before it threw is not undone, so a visitor should finish its
        // checks before it stores anything.
        found.push(`${sheetName} 第${row.rowNumber}行：${messageOf(error)}`)
      }
  }
  return found
}

/**
 * Throws when the key has no column or more than one. An empty cell in a single column passes as
 * an empty text, so callers must judge that themselves.
 */
export function cellText({ cells }: AssessmentSourceRow, key: AssessmentHeaderKey): string {
  const texts = cells[key]
  if (texts?.length !== 1) throw new Error(`缺失或重复列：${key}`)
  return texts[0]
}

/**
 * Only an absent column gives an empty text; a repeated one still throws in cellText.
 */
export function optionalCellText(row: AssessmentSourceRow, key: AssessmentHeaderKey): string {
  return row.cells[key] ? cellText(row, key) : ''
}

export function idCardOfRow(row: AssessmentSourceRow): string {
  // The check accepts only a capital X as the last sign, so a small one is raised first.
  const idCard = cellText(row, 'identity').toUpperCase()
  if (!isAssessmentIdCard(idCard)) throw new Error('证件号码格式不明确')
  return idCard
}

/**
 * Both ends must lie in the same month: 2025-03-01 to 2025-03-31 gives 2025-03, while 2025-01 to
 * 2025-03 throws, because the amount would cover three months.
 */
export function monthOfRow(row: AssessmentSourceRow): string {
  const month = parseBelongingMonth(cellText(row, 'periodStart'))
  if (month !== parseBelongingMonth(cellText(row, 'periodEnd')))
    throw new Error('来源跨月金额不能自动当作每月标准，请提供逐月明细')
  return month
}

export function assertRowOfUnit(row: AssessmentSourceRow, unit: AssessmentContext) {
  const [name, code] = [optionalCellText(row, 'unitName'), optionalCellText(row, 'unitCode')]
  // Name and code are each compared only when filled in, but one of them must be. A matching name
  // without a code passes; a matching name with another code fails.
  const isForeign =
    (name && name !== toTrimmedText(unit.unitFullName)) ||
    (code && code !== toTrimmedText(unit.unitImportCode))
  if (isForeign || !(name || code)) throw new Error('来源单位不一致')
}

export function amountOfRow(row: AssessmentSourceRow): number {
  return parsePersonalAmountText(cellText(row, 'personalAmount'))
}

export function storeAmount({ amounts }: AssessedEntry, kind: InsuranceKind, amount: number) {
  // Amounts are never added up. A repeat of the same amount is harmless, and a stored 0 counts as
  // an amount, so 0 followed by 50 is a conflict.
  if ((amounts[kind] ?? amount) !== amount) throw new Error('同人同月同险种金额冲突')
  amounts[kind] = amount
}

/**
 * Everything but 'established' falls to the employee pension, an unknown employment included.
 */
export function pensionKindOf(employment: string | undefined): InsuranceKind {
  return employment === 'established' ? 'pension-established' : 'pension-employee'
}

/** The salary fields for which there is an amount. */
export function assessedValues(
  { amounts }: AssessedEntry,
  employment: string | undefined,
  medical: number | undefined,
): AssessedValues {
  // The medical amount is handed in by the caller, not read from `amounts`, and the other pension
  // kind is left out of the result.
  const values = {
    养老保险缴费: amounts[pensionKindOf(employment)],
    职业年金缴费: amounts.annuity,
    医疗保险: medical,
    失业保险: amounts.unemployment,
  }
  // Tests for undefined and not for truth, so a stated 0 stays while an unknown amount leaves no
  // field.
  return Object.fromEntries(Object.entries(values).filter(([, amount]) => amount !== undefined))
}

export function findingOf({ name, month }: PersonMonth, issue: string): string {
  return `${name} ${month}: ${issue}`
}
