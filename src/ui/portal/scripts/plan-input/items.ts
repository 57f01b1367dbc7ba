/** The personnel expenses of a payment plan, and the budget lines that may carry them. */

import type {
  FundingKey,
  FundingTableUnitRow,
  PersonnelExpensePlanPrefill,
} from '../../../../shared/import-folder/personnel-funding.ts'
import { formatMoneyZh, roundMoney } from '../../../../shared/money.ts'
import { rowsOfUnit } from '../../../../shared/portal/units.ts'
import { withoutBlanks } from '../../../../shared/text.ts'
import { fieldOf, type PortalAnswer } from '../common/answers.ts'
import { readAmount } from '../common/drawn-rows.ts'

export interface ExpenseItem {
  key: FundingKey
  label: string
  /** The line must name it, unless it is empty. */
  code: string
  /** The line must say one of them. */
  hints?: string[]
  /**
   * Looked for in the project fields only, whereas hints and exclude are compared with all the
   * text fields together.
   */
  projectHints?: string[]
  exclude?: string[]
}

export interface PlanUnit {
  name: string
  code: string
}

export type Expense = ExpenseItem & { amount: number }
export type PlacedExpense = Expense & { line: PortalAnswer; balance: number }

/**
 * The order matters twice: the dialog's inputs are paired with these entries by position, and
 * earlier entries get their budget line first. Two entries share the code 30102 and are told apart
 * by their project hints: 事业人员工资 for the allowance, 事业人员提租补贴 for the rent subsidy.
 */
export const EXPENSE_ITEMS: ExpenseItem[] = [
  { key: 'baseSalary', label: '基本工资', code: '30101', hints: ['基本工资'] },
  {
    key: 'allowance',
    label: '津贴补贴',
    code: '30102',
    projectHints: ['事业人员工资'],
    exclude: ['提租补贴', '退休提租'],
  },
  { key: 'performance', label: '绩效工资', code: '30107', hints: ['绩效工资'] },
  {
    key: 'rentSubsidy',
    label: '提租补贴',
    code: '30102',
    projectHints: ['事业人员提租补贴'],
    exclude: ['退休提租'],
  },
  { key: 'pension', label: '养老保险', code: '30108', hints: ['养老保险'] },
  { key: 'medical', label: '医疗保险', code: '30110', hints: ['医疗保险'] },
  {
    key: 'otherInsurance',
    label: '其他社会保险',
    code: '30112',
    hints: ['其他社会保障', '其他社会保险'],
  },
  { key: 'annuity', label: '职业年金', code: '30109', hints: ['职业年金'] },
  { key: 'housingFund', label: '住房公积金', code: '30113', hints: ['住房公积金'] },
  { key: 'contractTeacher', label: '合同教师', code: '', hints: ['合同教师'] },
  { key: 'survivorSubsidy', label: '遗属补助', code: '30305', hints: ['生活补助', '遗属'] },
  { key: 'retiredRentSubsidy', label: '退休提租补贴', code: '30302' },
]

const PROJECT_FIELDS = ['pro_name', 'pro_code_name']
const TEXT_FIELDS = [
  'dep_bgt_eco_code_name',
  'gov_bgt_eco_code_name',
  ...PROJECT_FIELDS,
  'bgt_dec',
  'exp_func_code_name',
  'agency_code_name',
]
/**
 * Fields that name the line and no amounts, as a balance could differ between the two pages and
 * break the comparison.
 */
const SIGNATURE_FIELDS = ['dep_bgt_eco_code_name', ...PROJECT_FIELDS, 'bgt_dec', 'agency_code_name']

export function defaultSummary(today: Date): string {
  // Months count from 0, so May is 4, 4 / 3 rounds down to 1, and the second character gives 第二季度.
  return `${today.getFullYear()}年第${'一二三四'[Math.floor(today.getMonth() / 3)]}季度人员经费`
}

/** Nothing for what is no amount; an empty field is 0. */
export function typedAmount(text: string): number | undefined {
  // A field with nothing but blanks is zero too, decided before readAmount sees it.
  return withoutBlanks(text) ? readAmount(text) : 0
}

/**
 * All four conditions must hold: the code, one hint, one project hint and none of the excluded
 * words.
 */
export function fitsLine(
  { code, hints, projectHints, exclude = [] }: ExpenseItem,
  line: PortalAnswer,
): boolean {
  const text = joinFields(line, TEXT_FIELDS)
  // Left-out hints fall back to one empty string, which every text includes, so the condition
  // passes. An empty list matches nothing, which is why exclude defaults to that instead.
  const saysOne = (said: string, words = ['']) => words.some((word) => said.includes(word))
  return (
    text.includes(code) &&
    saysOne(text, hints) &&
    saysOne(joinFields(line, PROJECT_FIELDS), projectHints) &&
    !saysOne(text, exclude)
  )
}

/** Tells a line again on the batch page. */
export function signatureOf(line: PortalAnswer): string {
  // Blanks are stripped from each field, so different spacing on the two pages still gives equal
  // signatures. The separator keeps neighbouring fields from running together.
  return joinFields(line, SIGNATURE_FIELDS, '|')
}

/** Gives each expense the first free line of the unit that fits it and has enough left. */
export function placeExpenses(
  expenses: readonly Expense[],
  lines: readonly PortalAnswer[],
  unit: PlanUnit,
) {
  // A line leaves this set once used, so it never carries two expenses. With fitting lines of 300
  // and 1000, an expense of 500 takes the second and a later one of 200 the first. Earlier choices
  // are not revised to make room.
  const free = new Set(linesOfUnit(lines, unit))
  const placed: PlacedExpense[] = []
  const errors: string[] = []
  for (const expense of expenses) {
    // A balance that can't be read counts as zero, so such a line can't carry a positive amount.
    const fitting = [...free]
      .filter((line) => fitsLine(expense, line))
      .map((line) => ({ line, balance: readAmount(line.cur_amt) ?? 0 }))
    // Both sides are rounded, so that a floating-point remainder can't make an exactly sufficient
    // balance look too small.
    const enough = fitting.find(({ balance }) => roundMoney(balance) >= roundMoney(expense.amount))
    if (enough) {
      free.delete(enough.line)
      placed.push({ ...expense, ...enough })
    } else
      errors.push(
        `${expense.label}：${whyNot(
          expense,
          fitting.map(({ balance }) => balance),
        )}`,
      )
  }
  return { placed, errors }
}

/** All of them where none is the unit's. */
export function linesOfUnit(lines: readonly PortalAnswer[], unit: PlanUnit) {
  // An empty code must not be compared, because every agency name includes the empty string and
  // all lines would pass as the unit's own.
  const code = withoutBlanks(unit.code)
  const agencyOf = (line: PortalAnswer) => withoutBlanks(line.agency_code_name)
  const own = rowsOfUnit(
    lines,
    (line) =>
      code !== '' && (withoutBlanks(line.agency_code) === code || agencyOf(line).includes(code)),
    agencyOf,
    unit.name,
  )
  return own.length ? own : lines
}

/** Of a table with several units, the row of the unit that the page shows. */
export function choosePrefillRow(
  { ok, rows }: PersonnelExpensePlanPrefill,
  lines: readonly PortalAnswer[],
): FundingTableUnitRow | undefined {
  // A table that wasn't read properly gives no row, and the dialog then starts from zeros.
  if (!ok) return undefined
  // A single row is taken without comparing units; only a table with several needs the lines of
  // the page.
  if (rows.length === 1) return rows[0]
  const agency = lines.map((line) => fieldOf(line, 'agency_code_name')).find(Boolean) ?? ''
  // The first run of three or more digits serves as the code: '101001-某单位' gives 101001. Without
  // one, no row can match by code.
  const code = agency.match(/\d{3,}/)?.[0]
  return rowsOfUnit(
    rows,
    ({ budgetCode }) => code !== undefined && withoutBlanks(budgetCode) === code,
    ({ unitName }) => unitName,
    agency,
  )[0]
}

/**
 * The balances come from lines still free when the expense had its turn, so a line taken by an
 * earlier expense is not counted in the maximum.
 */
function whyNot({ amount }: Expense, balances: number[]): string {
  if (!balances.length) return '没有找到匹配的指标行'
  return `可用余额不足，需要 ${formatMoneyZh(amount)}，当前匹配行最大余额 ${formatMoneyZh(Math.max(...balances))}`
}

function joinFields(line: PortalAnswer, fields: string[], between = ''): string {
  return fields.map((field) => withoutBlanks(line[field])).join(between)
}
