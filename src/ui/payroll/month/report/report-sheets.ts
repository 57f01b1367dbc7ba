/** The tabs of a report, and its sheets as the print engine takes them. */

import { distinct } from '../../../../shared/lists.ts'
import type { DataSourceMode } from '../../../../shared/payroll/month/input.ts'
import { findReportSheet, type ReportSheet } from '../../../../shared/payroll/outputs/report.ts'
import type { PrintableSheet } from '../../../../shared/print/jobs.ts'
import {
  isSummarySheetName,
  normalizeSummarySheetName,
  SUMMARY_SHEET_NAME,
} from '../../../../shared/print/kinds.ts'

export const VOUCHER_TAB = '报销凭证'
export const ACCOUNTING_TAB = '凭证'
export const SCHOOL_HIRE_TAB = '校聘工资表'
export const RETIRED_HOUSING_TAB = '退休房补'

/** In the order in which 全部打印 prints them. */
export const FIXED_REPORT_TABS = [
  '自动生成',
  '五险一金',
  SUMMARY_SHEET_NAME,
  VOUCHER_TAB,
  RETIRED_HOUSING_TAB,
]
/** The report sheets that the print engine lays out. */
export const PAGINATED_REPORT_TABS = FIXED_REPORT_TABS.filter((tab) => tab !== VOUCHER_TAB)

const SALARY_TABS: Record<DataSourceMode, string[]> = {
  integrated: ['在职工资', '退休工资', '其他工资'],
  'salary-workbook': ['公办在职', '遗属补助'],
}

export function isSalaryTab(tab: string): boolean {
  return Object.values(SALARY_TABS).some((tabs) => tabs.includes(tab))
}

/** The names under which the tab's sheet is looked for. */
export function salarySheetCandidates(tab: string): string[] {
  return tab === '遗属补助' ? [tab, '遗补'] : [tab]
}

/** Older reports call two of the sheets by other names. */
export function normalizeReportSheet(sheet: ReportSheet): ReportSheet {
  if (sheet.name === '退休工资') return { ...sheet, name: RETIRED_HOUSING_TAB }
  if (!isSummarySheetName(sheet.name)) return sheet
  const rows = sheet.rows.map((row, index) =>
    index === 0 && row.length ? row.with(0, normalizeSummarySheetName(row[0])) : row,
  )
  return { ...sheet, name: SUMMARY_SHEET_NAME, rows }
}

/** `salaryMode` is absent when the month has no salary sheets. */
export function reportTabs(sheets: readonly ReportSheet[], salaryMode?: DataSourceMode): string[] {
  const names = distinct(sheets.map(({ name }) => name))
  if (!salaryMode) return names
  const tabs = names.filter((name) => !isSalaryTab(name))
  const place = tabs.indexOf(RETIRED_HOUSING_TAB)
  return tabs.toSpliced(place < 0 ? tabs.length : place, 0, ...SALARY_TABS[salaryMode])
}

/** Of normalised sheets; those that are absent or empty are left out. */
export function buildExtraPrintSheets(
  sheets: ReportSheet[],
  names: readonly string[],
): PrintableSheet[] {
  return names
    .flatMap((name) => findReportSheet({ sheets }, name) ?? [])
    .filter(({ rows }) => rows.length)
    .flatMap((sheet) => (sheet.name === '自动生成' ? splitAutomaticSheet(sheet) : sheet))
    .map(({ name, rows, merges, columnWidths }) => ({ name, rows, merges, columnWidths }))
}

/** The sheet holds two tables side by side, in the columns A to D and F to L. */
function splitAutomaticSheet(sheet: ReportSheet): PrintableSheet[] {
  const half = (rows: ReportSheet['rows'], from: number, to: number, merges: string[]) => ({
    name: sheet.name,
    rows: rows.map((row) => row.slice(from, to)),
    columnWidths: sheet.columnWidths?.slice(from, to),
    merges,
  })
  return [
    half(sheet.rows.slice(0, 13), 0, 4, ['A1:D1', 'C2:D2', 'A13:C13']),
    half(sheet.rows, 5, 12, ['A1:G1', 'A2:G2', 'A3:C3', 'E3:G3', 'D3:D19']),
  ]
}
