/** One line of a school-hired workbook. */

import { normalizeIdCardKey } from '../../../shared/identity.ts'
import { roundCents } from '../../../shared/money.ts'
import { readNumber } from '../../../shared/numbers.ts'
import {
  DECLARED_TOTALS,
  type DeclaredTotals,
  type TemporaryRowIssue,
  validateTemporaryPayrollRow,
} from '../../../shared/temp-payroll/checks.ts'
import {
  amountOf,
  blankLedgerRow,
  fieldPath,
  isLedgerAmount,
  setAmount,
  TEMPORARY_AMOUNT_FIELDS,
  TEMPORARY_TEXT_KEYS,
} from '../../../shared/temp-payroll/fields.ts'
import type { TemporaryRowContent } from '../../../shared/temp-payroll/row.ts'
import { parseYearMonth } from '../../../shared/temp-payroll/year-month.ts'
import { toTrimmedText, withoutBlanks } from '../../../shared/text.ts'
import { amountCell, cellNumber, findFailedCell, type Grid } from '../../payroll/sources/index.ts'
import { hasLostDigits, type WorkbookSheet } from '../../workbooks/index.ts'
import type { SheetLayout } from './header.ts'

/** An empty cell is 0; an amount without a column is null, and stays in the ledger as it is. */
export type TemporarySheetRow = TemporaryRowContent & DeclaredTotals

const TOTAL = /^[合小总]\s*计$/
const YES = ['是', 'y', 'yes', 'true', '1', '√', '✓', '参加']
const NO = ['否', 'n', 'no', 'false', '0', '×', '不参加', '未参加']
const EXTRA_DEDUCTIONS = TEMPORARY_AMOUNT_FIELDS.filter(
  ({ group, key }) => group === 'otherDeductions' && key !== 'personalTax',
)
const LONG_NUMBERS = [
  ['idCard', '证件号码'],
  ['bankAccount', '银行账号'],
] as const

export class SheetLine {
  readonly issues: TemporaryRowIssue[] = []
  readonly warnings: string[] = []
  readonly #sheet: WorkbookSheet
  readonly #cells: Grid[number]
  readonly #layout: SheetLayout
  readonly #row: number

  /** `row` counts from 0. */
  constructor(sheet: WorkbookSheet, grid: Grid, layout: SheetLayout, row: number) {
    this.#sheet = sheet
    this.#cells = grid[row]
    this.#layout = layout
    this.#row = row
  }

  kind(): 'person' | 'blank' | 'total' | 'nameless' {
    const { columns, amounts } = this.#layout
    const name = this.#text(columns.name)
    if (name) return TOTAL.test(name) ? 'total' : 'person'
    const hasAmounts =
      this.#number(columns.preTaxNetPay) !== null ||
      amounts.some(({ column }) => roundCents(this.#number(column) ?? 0))
    return hasAmounts && !TOTAL.test(this.#text(columns.sequence)) ? 'nameless' : 'blank'
  }

  /** The empty text in a sheet without that column. */
  month(): string {
    const { month: column } = this.#layout.columns
    const text = this.#text(column)
    const month = /^\d{6}$/.test(text) ? parseYearMonth(text) : ''
    if (column >= 0 && !month)
      throw new Error(`第 ${this.#row + 1} 行所属月份应填写六位年月，如 202609`)
    return month
  }

  /** Leaves the stated totals unchecked: they may count amounts that only the ledger has. */
  readPerson(): TemporarySheetRow {
    const { amounts, bases, coverage } = this.#layout
    const person = blankLedgerRow(this.#row + 1)
    this.#readTexts(person)
    for (const { field, column } of amounts)
      setAmount(person, field, this.#amount(column, fieldPath(field)) ?? 0)
    for (const { field, column } of bases)
      setAmount(person, field, this.#amount(column, fieldPath(field)))
    for (const { key, column } of coverage)
      person.coverage[key] = parseCoverageFlag(this.#text(column))
    if (this.#layout.compactNetBasis) this.#takeEarningsAsNetPay(person)
    else this.#readNetPay(person)
    this.issues.push(...validateTemporaryPayrollRow(person))
    return { ...person, ...this.#declaredTotals() }
  }

  report(code: string, message: string) {
    this.issues.push({ rowIndex: this.#row + 1, code, message })
  }

  #readTexts(person: TemporaryRowContent) {
    const { columns } = this.#layout
    for (const key of TEMPORARY_TEXT_KEYS) person[key] = this.#text(columns[key])
    for (const [key, label] of LONG_NUMBERS)
      if (hasLostDigits(cellNumber(this.#sheet, this.#row, columns[key]), person[key]))
        this.report(
          'lost-digits',
          `${label}被 Excel 存成了数字，末尾几位已丢失；请把该列设为文本后重新填写`,
        )
    person.idCard = normalizeIdCardKey(person.idCard)
  }

  /** The compact layout's two earnings are what is left after insurance and housing fund. */
  #takeEarningsAsNetPay(person: TemporaryRowContent) {
    const { basicSalary, otherSalary } = person.earnings
    person.preTaxNetPay = this.#checkedNetPay((basicSalary ?? 0) + (otherSalary ?? 0))
    person.netHousingIncluded = true
    for (const field of EXTRA_DEDUCTIONS) {
      const amount = amountOf(person, field)
      if (amount)
        this.warnings.push(
          `${person.name}：表中的${field.label} ${amount.toFixed(2)} 不会导入，按 0 保存；带“月份”和“实发合计”列的表只扣个税，如需另扣请导入后在人员资料中填写`,
        )
      setAmount(person, field, 0)
    }
  }

  #readNetPay(person: TemporaryRowContent) {
    const { preTaxNetPay, netHousingIncluded } = this.#layout.columns
    const stated = this.#hasResult(preTaxNetPay, '本月实发数') ? this.#number(preTaxNetPay) : null
    person.preTaxNetPay = stated === null ? null : this.#checkedNetPay(stated)
    person.netHousingIncluded = parseCoverageFlag(this.#text(netHousingIncluded))
    if (this.#text(netHousingIncluded) && person.netHousingIncluded === null)
      this.report(
        'invalid-amount',
        '本月实发数已扣公积金须明确填写是或否；空白保留原值，不能填写不明确口径',
      )
  }

  #checkedNetPay(amount: number) {
    if (isLedgerAmount(amount)) return roundCents(amount)
    this.report('invalid-amount', '本月实发数必须是非负数字')
    return 0
  }

  #declaredTotals(): DeclaredTotals {
    const { columns, compactNetBasis } = this.#layout
    const totals: DeclaredTotals = {}
    for (const { declared, label } of DECLARED_TOTALS) {
      if (compactNetBasis && declared === 'declaredDeductionTotal') continue
      const stated = this.#hasResult(columns[declared], label)
        ? this.#number(columns[declared])
        : null
      if (stated !== null) totals[declared] = roundCents(stated)
    }
    return totals
  }

  #amount(column: number, name: string): number | null {
    const number = this.#hasResult(column, name) ? this.#number(column) : null
    if (Number.isNaN(number)) this.report('invalid-amount', `${name} 不是有效金额，请填数字或留空`)
    return number === null ? null : roundCents(number)
  }

  #hasResult(column: number, name: string): boolean {
    const failed = findFailedCell(this.#sheet, this.#row, column)
    if (!failed) return true
    const fault = failed.error ? `是公式错误 ${failed.error}` : '的公式没有保存计算结果'
    this.report('invalid-amount', `${name} ${fault}，读不出金额；请在 Excel 中改正并重新保存`)
    return false
  }

  /** Null for an empty cell, NaN for one that holds no number. */
  #number(column: number): number | null {
    const cell = amountCell(this.#sheet, this.#row, column)
    if (typeof cell === 'number') return cell
    return cell ? (readNumber(cell.replaceAll(',', '')) ?? Number.NaN) : null
  }

  #text(column: number): string {
    return toTrimmedText(this.#cells[column])
  }
}

function parseCoverageFlag(text: string): boolean | null {
  const word = withoutBlanks(text).toLowerCase()
  if (YES.includes(word)) return true
  return NO.includes(word) ? false : null
}
