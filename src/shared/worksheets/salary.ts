/*
 * Computes the totals of salary rows and holds the field lists from which they are summed. The
 * worksheet's name decides which totals exist and which formula applies. Formulas ask for amounts
 * by field name, while rows are keyed by column name, so the functions between them translate
 * through the worksheet's columns. A recheck reads the totals held, overwrites them in the
 * caller's row, reads them again and reports the differences.
 */
import { formatMoneyZh, parseNumberLoose, roundMoney } from '../money.ts'
import { normalizeHeaderText, toTrimmedText } from '../text.ts'
import {
  getWorksheetLocalColumns,
  type WorksheetColumn,
  type WorksheetDefinition,
} from './worksheets.ts'

export const SALARY_WORKSHEET_NAMES = ['在职工资', '退休工资', '其他工资'] as const

export const SALARY_PERIOD_FIELDS = ['业务年度', '月份']

/** For one month only: its close clears them. */
export const BACKPAY_FIELDS = ['补发工资', '补扣工资']

/**
 * A name added here enters the gross pay and, through SUMMED_SALARY_FIELDS, the amount fields. It
 * must equal the field's name exactly: a name without a column counts as 0 and raises no error.
 */
export const ACTIVE_SALARY_EARNING_COLUMNS = [
  '岗位工资',
  '薪级工资',
  '岗位津贴',
  '生活补贴',
  '绩效工资',
  '工作性津贴',
  '教（工）龄补贴',
  '特岗性津补贴',
  '交通费',
  '公车补贴',
  '住房补贴',
  '基础绩效奖',
  '补发工资',
  '其他一',
  '其他二',
  '其他三',
] as const

export const ACTIVE_SALARY_INSURANCE_COLUMNS = [
  '公积金',
  '养老保险缴费',
  '职业年金缴费',
  '医疗保险',
  '失业保险',
] as const

export const ACTIVE_SALARY_EXPENSE_COLUMNS = ['支出一', '支出二', '支出三'] as const

export const RETIRED_SALARY_EARNING_COLUMNS = ['住房补贴', '补发工资', '其他一'] as const

/** What 备注一 says of an allowance that a retiree draws beside the housing subsidy. */
export const RETIREE_ALLOWANCE_REMARKS = [
  '车补',
  '取暖补助',
  '出勤补助',
  '山区补助',
  '地区差别补助',
  '乡镇补贴',
  '高龄护工费',
  '教龄津贴（事业）',
  '特级教师津贴（事业）',
  '回民补贴',
  '清真食品补贴',
]

/**
 * Normalised in the same way as the remark that is looked up, so that both sides compare alike.
 * The whole remark must match, not a part of it.
 */
const RETIREE_ALLOWANCES = new Set(RETIREE_ALLOWANCE_REMARKS.map(normalizeHeaderText))

export function namesRetireeAllowance(remark: unknown): boolean {
  return RETIREE_ALLOWANCES.has(normalizeHeaderText(toTrimmedText(remark)))
}

export function isRetiree({ 工资类别名称: category }: Readonly<Record<string, unknown>>): boolean {
  return /退休|离休/.test(toTrimmedText(category))
}

/** What the totals of a salary row are made of. */
export const SUMMED_SALARY_FIELDS: ReadonlySet<string> = new Set([
  ...ACTIVE_SALARY_EARNING_COLUMNS,
  ...ACTIVE_SALARY_INSURANCE_COLUMNS,
  ...ACTIVE_SALARY_EXPENSE_COLUMNS,
  ...RETIRED_SALARY_EARNING_COLUMNS,
  '补扣工资',
  '代扣工资',
])

const RETIRED_TOTAL_COLUMNS = ['应发工资小计', '实发合计']
/**
 * These columns are overwritten by a recomputation. 代扣工资 is a total only in 在职工资; in the other two
 * it is an input that the net pay subtracts, so it must not be listed for them.
 */
const TOTAL_COLUMNS = new Map([
  ['在职工资', ['应发工资', '代扣工资', '代扣合计', '实发合计']],
  ['退休工资', RETIRED_TOTAL_COLUMNS],
  ['其他工资', RETIRED_TOTAL_COLUMNS],
])

/**
 * The income tax is added by hand because it is money but part of no total.
 */
const AMOUNT_FIELDS = new Set([
  ...SUMMED_SALARY_FIELDS,
  ...[...TOTAL_COLUMNS.values()].flat(),
  '当月个人所得税',
])

/** Years, months and codes are numbers too, but no money. */
export function isSalaryAmountField(fieldName: string): boolean {
  return AMOUNT_FIELDS.has(fieldName)
}

/** The values of a salary row under their column names. */
type SalaryRow = Record<string, unknown>
type SalaryTotals = [columnName: string, amount: number][]
type AmountOf = (fieldName: string) => number

export interface SalaryTotalsCheck {
  recalculatedRows: number
  mismatchRows: number
  mismatchExamples: string[]
}

/** Writes the totals into the row; false when the worksheet has none. */
export function recomputeSalaryRowTotals(
  worksheetName: string,
  columns: readonly WorksheetColumn[],
  row: SalaryRow,
): boolean {
  const totalColumns = salaryTotalColumns(worksheetName, columns)
  if (!totalColumns.length) return false

  const amountOf = (fieldName: string) => {
    // The field's name finds the column, but the row is read by columnName, which can differ, as
    // with a repeated name.
    const column = columns.find((candidate) => candidate.name === fieldName)
    return column ? parseNumberLoose(row[column.columnName]) : 0
  }
  const totals = computeSalaryTotals(worksheetName, amountOf)
  // Only totals that have a column are written. Each name in TOTAL_COLUMNS must also be a key of
  // the computed totals, or undefined would be stored.
  for (const { name, columnName } of totalColumns) row[columnName] = totals[name]
  return true
}

/** The totals of one row of a salary worksheet, by field name. */
export function computeSalaryTotals(
  worksheetName: string,
  amountOf: AmountOf,
): Record<string, number> {
  // Every other name gets the retired formula, even one that is no salary worksheet.
  // recomputeSalaryRowTotals rules those out beforehand.
  return worksheetName === '在职工资' ? activeTotals(amountOf) : retiredTotals(amountOf)
}

/** Recomputes the totals of every row in place and reports the rows that held others. */
export function recheckSalaryRowTotals(
  worksheet: WorksheetDefinition,
  rows: readonly SalaryRow[],
): SalaryTotalsCheck {
  const columns = getWorksheetLocalColumns(worksheet)
  const check: SalaryTotalsCheck = { recalculatedRows: 0, mismatchRows: 0, mismatchExamples: [] }
  for (const [index, row] of rows.entries()) {
    // Must be read before the next step overwrites the totals in the same row.
    const held = readSalaryRowTotals(worksheet.name, columns, row)
    // Whether there are totals depends on the worksheet and not on the row, so the first false
    // ends the loop with all counts at 0.
    if (!recomputeSalaryRowTotals(worksheet.name, columns, row)) break
    check.recalculatedRows++
    const recomputed = readSalaryRowTotals(worksheet.name, columns, row)
    const differences = describeSalaryTotalDifferences(held, recomputed)
    if (!differences.length) continue
    check.mismatchRows++
    if (check.mismatchExamples.length < 5)
      check.mismatchExamples.push(`第 ${index + 1} 行：${differences.join('，')}`)
  }
  return check
}

function readSalaryRowTotals(
  worksheetName: string,
  columns: readonly WorksheetColumn[],
  row: SalaryRow,
): SalaryTotals {
  return salaryTotalColumns(worksheetName, columns).map(({ columnName }) => [
    columnName,
    parseNumberLoose(row[columnName]),
  ])
}

function describeSalaryTotalDifferences(before: SalaryTotals, after: SalaryTotals): string[] {
  const amountsBefore = new Map(before)
  return after.flatMap(([columnName, amount]) => {
    const amountBefore = amountsBefore.get(columnName) ?? 0
    // The difference is rounded before it is compared: 300.01 - 300 is slightly less than 0.01 in
    // binary and would otherwise go unreported.
    return Math.abs(roundMoney(amount - amountBefore)) < 0.01
      ? []
      : `${columnName} 原 ${formatMoneyZh(amountBefore)} / 重算 ${formatMoneyZh(amount)}`
  })
}

export function salaryTotalColumns(worksheetName: string, columns: readonly WorksheetColumn[]) {
  const names = TOTAL_COLUMNS.get(worksheetName) ?? []
  // The order of TOTAL_COLUMNS is kept, and a total for which the worksheet has no column is left
  // out.
  return names.flatMap((name) => columns.find((column) => column.name === name) ?? [])
}

function activeTotals(amountOf: AmountOf): Record<string, number> {
  const gross = sumOf(ACTIVE_SALARY_EARNING_COLUMNS, amountOf)
  // Rounded again, since adding rounded parts can bring back binary noise and 补扣工资 comes in
  // unrounded.
  const deductions = roundMoney(
    sumOf(ACTIVE_SALARY_INSURANCE_COLUMNS, amountOf) +
      amountOf('补扣工资') +
      sumOf(ACTIVE_SALARY_EXPENSE_COLUMNS, amountOf),
  )
  // The net pay is taken from the two rounded figures, so the stored amounts agree: 1000.8 -
  // 110.01 = 890.79. 代扣合计 becomes 0 whatever the row held.
  return {
    应发工资: gross,
    代扣工资: deductions,
    代扣合计: 0,
    实发合计: roundMoney(gross - deductions),
  }
}

function retiredTotals(amountOf: AmountOf): Record<string, number> {
  const gross = sumOf(RETIRED_SALARY_EARNING_COLUMNS, amountOf)
  return { 应发工资小计: gross, 实发合计: roundMoney(gross - amountOf('代扣工资')) }
}

function sumOf(fieldNames: readonly string[], amountOf: AmountOf) {
  // Rounds the sum and not each amount: 0.004 + 0.004 gives 0.01, where rounding each first would
  // give 0.
  return roundMoney(fieldNames.reduce((sum, fieldName) => sum + amountOf(fieldName), 0))
}
