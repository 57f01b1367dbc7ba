/*
 * Keeps one table of the import files that a run can make, and derives the path and message
 * helpers from it or its kinds. Each entry ties a file to the place where its path is kept and to
 * a function that picks its sheets out of a report snapshot. When that function returns no sheets,
 * the month has no such file, and the entry's reason is the text for that case. The helpers at the
 * end turn report sheets into workbook sheets.
 */
import {
  BACKPAY_SHEET_NAME,
  buildSalaryCategoryLookupSheet,
  RETIRED_BACKPAY_SHEET_NAME,
} from '../outputs/backpay.ts'
import {
  findReportSheet,
  type ImportWorkbookSheet,
  type PayrollReportSnapshot,
  type ReportSheet,
} from '../outputs/report.ts'
import type { MonthlyPayrollRun } from './runs.ts'

export const RUN_OUTPUT_FILE_KINDS = [
  'insurance',
  'voucher',
  'backpay',
  'salary',
  'retiredSalary',
  'retiredBackpay',
] as const

export type RunOutputFileKind = (typeof RUN_OUTPUT_FILE_KINDS)[number]

/** The members of a run and of its snapshot that name its import files. */
export type RunOutputPathMember = Extract<
  keyof MonthlyPayrollRun,
  `${string}${'Import' | 'Backpay'}Path`
>

export type RunOutputPaths = Partial<Record<RunOutputPathMember, string>>

export type RunOutputMaterial = Pick<
  PayrollReportSnapshot,
  'sheets' | 'salaryImportSheets' | 'retiredSalaryImportSheets'
>

interface RunOutputFile {
  label: string
  extension: '.xlsx' | '.xls'
  column: string
  member: RunOutputPathMember
  /** Empty when the month has nothing for this file. */
  sheetsOf(material: RunOutputMaterial): ImportWorkbookSheet[]
  reasonWhenEmpty: string
  /** Most months have no such file, so nobody is told that it is missing. */
  isOccasional?: true
}

/** The six files that a run makes for the portal. */
export const RUN_OUTPUT_FILES: Readonly<Record<RunOutputFileKind, RunOutputFile>> = {
  insurance: {
    label: '保险导入',
    extension: '.xlsx',
    column: 'insurance_import_path',
    member: 'insuranceImportPath',
    // A declaration sheet that is found but has no rows still gives a sheet with its header; only
    // a missing one leaves the list empty.
    sheetsOf: (material) => writtenAs('Sheet1', findReportSheet(material, '保险导入')),
    reasonWhenEmpty: '本次月结没有社保数据，未生成保险导入',
  },
  voucher: {
    label: '凭证',
    extension: '.xlsx',
    column: 'voucher_import_path',
    member: 'voucherImportPath',
    sheetsOf: (material) => writtenAs('凭证', findReportSheet(material, '凭证')),
    reasonWhenEmpty: '本次月结没有凭证表',
  },
  backpay: {
    label: '补发工资',
    extension: '.xls',
    column: 'payroll_backpay_path',
    member: 'payrollBackpayPath',
    sheetsOf: (material) => backpayFileSheets(findReportSheet(material, BACKPAY_SHEET_NAME)),
    reasonWhenEmpty: '本次月结没有补发补扣数据',
  },
  salary: {
    label: '工资导入',
    extension: '.xls',
    column: 'salary_import_path',
    member: 'salaryImportPath',
    // These sheets are stored in their final form and passed on unchanged. A snapshot without them
    // gives an empty list.
    sheetsOf: (material) => material.salaryImportSheets ?? [],
    reasonWhenEmpty: '该记录生成于旧版本，快照里没有工资导入素材；在本机重新生成月结即可补上',
  },
  retiredSalary: {
    label: '退休房补变动',
    extension: '.xls',
    column: 'retired_salary_import_path',
    member: 'retiredSalaryImportPath',
    sheetsOf: (material) => material.retiredSalaryImportSheets ?? [],
    reasonWhenEmpty: '快照里没有退休房补变动素材',
    isOccasional: true,
  },
  retiredBackpay: {
    label: '退休补发',
    extension: '.xls',
    column: 'retired_backpay_path',
    member: 'retiredBackpayPath',
    sheetsOf: (material) =>
      backpayFileSheets(findReportSheet(material, RETIRED_BACKPAY_SHEET_NAME)),
    reasonWhenEmpty: '快照里没有退休补发明细',
    isOccasional: true,
  },
}

export interface RunImportFileItem {
  kind: RunOutputFileKind
  label: string
  outcome: 'reused' | 'rebuilt' | 'unavailable'
  path?: string
  reason?: string
}

export type RunImportFiles = RunOutputPaths & {
  runId: number
  outputDir: string
  items: RunImportFileItem[]
  /** The back pay is no longer what it was when the run was made. */
  hasNewDeductions?: boolean
  message: string
}

/** The import files that a run or a snapshot names, and nothing else of it. */
export function outputPathsOf(
  holder: Partial<Record<RunOutputPathMember, string | null>>,
): RunOutputPaths {
  const paths = Object.values(RUN_OUTPUT_FILES).map(({ member }) => [member, holder[member]])
  // Null and empty paths are dropped, so a key that is present names a file.
  return Object.fromEntries(paths.filter(([, file]) => file))
}

export function describeRunImportFiles(items: readonly RunImportFileItem[]): string {
  // The names on the left must stay in the order of the outcomes on the right. An outcome without
  // items gives an empty text.
  const [rebuilt, reused, unavailable] = ['rebuilt', 'reused', 'unavailable'].map((outcome) =>
    items.flatMap((item) => (item.outcome === outcome ? item.label : [])).join('、'),
  )
  const parts = [
    rebuilt && `已重出 ${rebuilt}`,
    reused && `复用本机已有 ${reused}`,
    unavailable && `${unavailable}不可用`,
  ]
  // A rebuilt 凭证 and an unavailable 补发工资 give "已重出 凭证；补发工资不可用".
  return parts.filter(Boolean).join('；') || '没有可重出的导入文件'
}

function backpayFileSheets(sheet: ReportSheet | undefined) {
  // Without this check the lookup sheet alone would make the list non-empty, and a month without
  // back pay would seem to have a file.
  if (!sheet?.rows.length) return []
  // The retired file's sheet also gets the name BACKPAY_SHEET_NAME; its own name serves only to
  // find it in the report.
  return [...writtenAs(BACKPAY_SHEET_NAME, sheet), buildSalaryCategoryLookupSheet()]
}

function writtenAs(name: string, sheet: ReportSheet | undefined): ImportWorkbookSheet[] {
  if (!sheet) return []
  // The header is left out only on an explicit false. The row arrays are shared with the report,
  // so changing them in the result changes the report too.
  const { showColumnHeader = true, columns, rows } = sheet
  return [{ name, aoa: showColumnHeader ? [columns, ...rows] : rows }]
}
