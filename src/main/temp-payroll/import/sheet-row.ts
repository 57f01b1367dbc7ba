/** One line of a school-hired workbook. */

import { isRowOfColumnNumbers } from '../../../shared/columns.ts'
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
import { addsUpWhatWasRead } from './column-names.ts'
import type { SheetLayout } from './layout.ts'

export interface NamedAmount {
  name: string
  amount: number
}

/** An empty cell is 0; an amount without a column is null, and stays in the ledger as it is. */
export type TemporarySheetRow = TemporaryRowContent &
  DeclaredTotals & {
    /** Under another header than the declared one; a difference is told, not refused. */
    statedNetPay: number | null
    /** The sheet gives the amount after insurance itself, in a column of its own. */
    isPaidAsStated: boolean
    /** Pay and deductions that no field of the ledger takes. */
    unread: NamedAmount[]
    /** Excel has cut the account, which is left out. */
    isAccountCut: boolean
  }

type LineKind = 'person' | 'total' | 'nameless' | 'nobody'

/** 本页小计, 合计（2人）, 总金额, 共两人 */
const TOTAL = /[合小总共累]计|汇总|^总([额数金]|$)|^(总?人数|共?[\d一二两三四五六七八九十]+人)/
/** Below the table, without pay: 制表人：李四, 2025年1月5日 */
const FOOTER =
  /[:：，。；\d]|签[字章名]|盖章|大写|^(制表|制单|填表|编制|审核|复核|审批|经办|负责人|单位|校长|主管|领导|会计|出纳|财务|以[上下]|说明|备注|注$)/
/** Shorter, it is the count of people that some totals have in that column. */
const IDENTITY_NUMBER = /^(?=.*\d)[\dA-Z()-]{5,}$/
/** A number of this size belongs to a phone or an account. */
const NO_MONTHS_PAY = 1_000_000
const YES = ['是', 'y', 'yes', 'true', '1', '√', '✓', '参加']
const NO = ['否', 'n', 'no', 'false', '0', '×', '不参加', '未参加']
const EXTRA_DEDUCTIONS = TEMPORARY_AMOUNT_FIELDS.filter(
  ({ group, key }) => group === 'otherDeductions' && key !== 'personalTax',
)

export class SheetLine {
  readonly issues: TemporaryRowIssue[] = []
  readonly warnings: string[] = []
  readonly kind: LineKind
  /** Counts from 0. */
  readonly row: number
  readonly #sheet: WorkbookSheet
  readonly #cells: Grid[number]
  readonly #layout: SheetLayout
  readonly #head: Grid

  constructor(sheet: WorkbookSheet, grid: Grid, layout: SheetLayout, row: number) {
    this.#sheet = sheet
    this.#cells = grid[row]
    this.#head = grid.slice(0, layout.lastRow + 1)
    this.#layout = layout
    this.row = row
    this.kind = this.#findKind()
  }

  get name(): string {
    return this.#text(this.#layout.columns.name)
  }

  /** The word for a total, which may also stand in front of an empty name. */
  get totalLabel(): string {
    const { columns, amounts } = this.#layout
    const pay = [columns.preTaxNetPay, ...amounts.map(({ column }) => column)]
    const firstAmount = Math.min(...pay.filter((column) => column >= 0))
    const [sequence, idCard] = [columns.sequence, columns.idCard].map((at) => this.#text(at))
    // 合 and 计 may stand in two cells.
    const texts = [this.name, sequence, this.name + idCard, sequence + this.name]
    if (!this.name) texts.push(...this.#cells.slice(0, firstAmount).map(toTrimmedText))
    return texts.map(withoutBlanks).find((text) => TOTAL.test(text)) ?? ''
  }

  /** The empty text where the line gives none. */
  get statedMonth(): string {
    const text = this.#text(this.#layout.columns.month)
    return /^\d{6}$/.test(text) ? parseYearMonth(text) : ''
  }

  /** The empty text in a sheet without that column. */
  month(): string {
    if (this.#layout.columns.month >= 0 && !this.statedMonth)
      throw new Error(`第 ${this.row + 1} 行所属月份应填写六位年月，如 202609`)
    return this.statedMonth
  }

  /** Leaves the stated totals unchecked: they may count amounts that only the ledger has. */
  readPerson(): TemporarySheetRow {
    const { amounts, bases, coverage, columns, hasAccountHeader } = this.#layout
    const person = blankLedgerRow(this.row + 1)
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
    return {
      ...person,
      ...this.#declaredTotals(),
      statedNetPay: this.figure(this.#layout.statedNetPay?.column ?? -1),
      isPaidAsStated: !this.#layout.compactNetBasis && person.preTaxNetPay !== null,
      unread: this.#unread().filter((unread) => !addsUpWhatWasRead(unread, person)),
      isAccountCut: !hasAccountHeader && this.#hasLostDigits(columns.bankAccount),
    }
  }

  /** Some pay, or a formula that was to give some. */
  hasPay(): boolean {
    const { columns, amounts } = this.#layout
    const earnings = amounts.filter(({ field }) => field.group === 'earnings')
    return [columns.preTaxNetPay, ...earnings.map(({ column }) => column)].some(
      (column) => this.#number(column) || findFailedCell(this.#sheet, this.row, column),
    )
  }

  /** For columns that are only compared: a date or a text is no amount there, and no fault. */
  figure(column: number): number | null {
    const text = this.#text(column)
    if (!text || /[年月日:/]|\d-\d/.test(text)) return null
    const number = this.#number(column)
    const amount = Number.isNaN(number) ? readNumber(text.replace(/[,，¥￥元]/g, '')) : number
    return amount === null || amount === undefined ? null : roundCents(amount)
  }

  report(code: string, message: string) {
    this.issues.push({ rowIndex: this.row + 1, code, message })
  }

  #findKind(): LineKind {
    const { name } = this
    // Somebody with a number is a person, whatever the name.
    if (!IDENTITY_NUMBER.test(this.#idCard())) {
      if (this.totalLabel) return 'total'
      if (isRowOfColumnNumbers(this.#cells)) return 'nobody'
      const isNoName = FOOTER.test(name) || this.#isInHead(name)
      if (isNoName && !this.#hasAmounts() && !this.#hasFurtherPay()) return 'nobody'
    }
    if (name) return 'person'
    return this.#hasAmounts() ? 'nameless' : 'nobody'
  }

  /** Title and header stand again on every printed page. */
  #isInHead(name: string): boolean {
    const { columns } = this.#layout
    return this.#head.some((cells) => name && toTrimmedText(cells[columns.name]) === name)
  }

  #readTexts(person: TemporaryRowContent) {
    const { columns } = this.#layout
    for (const key of TEMPORARY_TEXT_KEYS) person[key] = this.#text(columns[key])
    if (this.#hasLostDigits(columns.idCard)) this.#reportLostDigits('证件号码')
    if (this.#hasLostDigits(columns.bankAccount)) {
      if (this.#layout.hasAccountHeader) this.#reportLostDigits('银行账号')
      else person.bankAccount = ''
    }
    person.idCard = normalizeIdCardKey(person.idCard)
  }

  #hasLostDigits(column: number) {
    return hasLostDigits(cellNumber(this.#sheet, this.row, column), this.#text(column))
  }

  #reportLostDigits(label: string) {
    this.report(
      'lost-digits',
      `${label}被 Excel 存成了数字，末尾几位已丢失；请把该列设为文本后重新填写`,
    )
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
    const failed = findFailedCell(this.#sheet, this.row, column)
    if (!failed) return true
    const fault = failed.error ? `是公式错误 ${failed.error}` : '的公式没有保存计算结果'
    this.report('invalid-amount', `${name} ${fault}，读不出金额；请在 Excel 中改正并重新保存`)
    return false
  }

  /** Null for an empty cell, NaN for one that holds no number. */
  #number(column: number): number | null {
    const cell = amountCell(this.#sheet, this.row, column)
    if (typeof cell === 'number') return cell
    return cell ? (readNumber(cell.replaceAll(',', '')) ?? Number.NaN) : null
  }

  #unread(): NamedAmount[] {
    return this.#layout.unread.flatMap(({ name, column }) => {
      const amount = this.figure(column)
      return amount && Math.abs(amount) < NO_MONTHS_PAY ? [{ name, amount }] : []
    })
  }

  #idCard(): string {
    return normalizeIdCardKey(this.#text(this.#layout.columns.idCard))
  }

  #hasAmounts(): boolean {
    const { columns, amounts } = this.#layout
    return (
      this.figure(columns.preTaxNetPay) !== null ||
      Boolean(findFailedCell(this.#sheet, this.row, columns.preTaxNetPay)) ||
      amounts.some(({ column }) => roundCents(this.#number(column) ?? 0))
    )
  }

  #hasFurtherPay(): boolean {
    const { columns, statedNetPay } = this.#layout
    const net = [columns.declaredNetPay, statedNetPay?.column ?? -1]
    return net.some((column) => this.figure(column)) || this.#unread().length > 0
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
