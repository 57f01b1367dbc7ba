/** The order counts: it is part of the keys of stored page counts. */
export const REPORT_PRINT_KINDS = [
  'automatic',
  'insurance',
  'summary',
  'retired-housing',
  'salary',
  'survivor',
  'temporary-payroll',
  'reimbursement-detail',
  'reimbursement-import',
] as const
export type ReportPrintKind = (typeof REPORT_PRINT_KINDS)[number]

export const VOUCHER_PRINT_KINDS = ['salary', 'reimbursement'] as const
export type VoucherPrintKind = (typeof VOUCHER_PRINT_KINDS)[number]

/** `small` is the half sheet of 210 × 130 mm. */
export const PAPERS = ['small', 'a4'] as const
export type Paper = (typeof PAPERS)[number]

export const SUMMARY_SHEET_NAME = '工资汇总'
const FORMER_SUMMARY_NAMES = ['工资发放汇总', '工退遗汇总']

const KINDS_BY_SHEET_NAME: ReadonlyMap<string, ReportPrintKind> = new Map([
  ['自动生成', 'automatic'],
  ['五险一金', 'insurance'],
  ['退休房补', 'retired-housing'],
  ['遗属补助', 'survivor'],
  ['遗补', 'survivor'],
])

export function reportKindOfSheet(name: string): ReportPrintKind {
  return isSummarySheetName(name) ? 'summary' : (KINDS_BY_SHEET_NAME.get(name) ?? 'salary')
}

export function isSummarySheetName(name: string): boolean {
  return name === SUMMARY_SHEET_NAME || FORMER_SUMMARY_NAMES.includes(name)
}

/** Puts today's name of the summary in the place of its former ones, wherever a text has them. */
export function normalizeSummarySheetName<Value>(value: Value): Value | string {
  if (typeof value !== 'string') return value
  return value.replace(new RegExp(FORMER_SUMMARY_NAMES.join('|'), 'g'), SUMMARY_SHEET_NAME)
}

export function isPaper(value: unknown): value is Paper {
  return PAPERS.some((paper) => paper === value)
}

export function normalizeSalaryPaper(value: unknown): Paper {
  return value === 'a4' ? 'a4' : 'small'
}
