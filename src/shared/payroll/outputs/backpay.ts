/*
 * Builds and reads the rows of the back pay import. A row starts with the person and empty cells,
 * collects amounts by kind at fixed positions, and is finally put into a sheet. Rows are changed
 * in place, so whoever holds one sees later additions. The row key identifies a person's month
 * across runs.
 */
import { parseNumberLoose, roundMoney } from '../../money.ts'
import { toTrimmedText, withoutBlanks } from '../../text.ts'
import type { BackpayRowKey } from '../runs/push.ts'
import { type ImportWorkbookSheet, type ReportRow, type ReportSheet, tableSheet } from './report.ts'

export const BACKPAY_SHEET_NAME = '补发工资'
export const RETIRED_BACKPAY_SHEET_NAME = '退休补发工资'

/**
 * The portal reads by position, whatever the header says. Increases are positive; deductions, tax
 * and arrears negative.
 */
export const BACKPAY_ROW_COLUMNS = {
  basicIncrease: 5,
  performanceIncrease: 6,
  basicDeduction: 7,
  performanceDeduction: 8,
  taxDeduction: 9,
  retiredBackpay: 17,
  retiredDeduction: 18,
  insuranceArrears: 23,
} as const

export type BackpayAmountKind = keyof typeof BACKPAY_ROW_COLUMNS

/** Each header with its width. */
const BACKPAY_COLUMNS = {
  证件号码: 20,
  月份: 6,
  姓名: 10,
  工资类别: 9,
  业务年度: 10,
  岗位工资: 10,
  薪级工资: 10,
  岗位津贴: 10,
  生活补贴: 10,
  绩效工资: 10,
  工作性津贴: 11,
  '教（工）龄补贴': 12,
  特岗性津补贴: 12,
  交通费: 9,
  公车补贴: 9,
  住房补贴: 10,
  基础绩效奖: 11,
  补发工资: 10,
  补扣工资: 10,
  其他一: 9,
  其他二: 9,
  其他三: 9,
  当月个人所得税: 13,
  支出一: 9,
}

/**
 * This layout has only eight columns, so the positions in `BACKPAY_ROW_COLUMNS` do not apply to
 * its rows.
 */
const RETIRED_BACKPAY_COLUMNS = {
  证件号码: 20,
  月份: 6,
  姓名: 10,
  工资类别: 10,
  业务年度: 10,
  住房补贴: 10,
  补发工资: 10,
  其他一: 9,
}

const SALARY_CATEGORIES = ['行政', '事业', '行政离休', '行政退休', '事业离休', '事业退休', '司法']

export function newBackpayRow(
  idCard: string,
  name: string,
  year: number,
  month: number,
  category = '事业',
): ReportRow {
  // The order matches the first five columns. All later cells start as empty text, not 0.
  const person = [idCard, month, name, category, year]
  return Object.keys(BACKPAY_COLUMNS).map((_, column) => person[column] ?? '')
}

export function backpayAmount(row: ReportRow, kind: BackpayAmountKind): number {
  return parseNumberLoose(row[BACKPAY_ROW_COLUMNS[kind]])
}

export function addBackpayAmount(row: ReportRow, kind: BackpayAmountKind, amount: number) {
  const rounded = roundMoney(amount)
  // An amount that rounds to zero leaves the cell empty. Others add to what is there: 100 and then
  // 20.5 give 120.5.
  if (rounded) row[BACKPAY_ROW_COLUMNS[kind]] = roundMoney(backpayAmount(row, kind) + rounded)
}

export function addSignedBackpayAmount(
  row: ReportRow,
  amount: number,
  increaseKind: BackpayAmountKind,
  deductionKind: BackpayAmountKind,
) {
  // The sign is kept, so -50 stands as -50 in the deduction column.
  addBackpayAmount(row, amount > 0 ? increaseKind : deductionKind, amount)
}

/**
 * Amounts that cancel out leave a 0 in the cell, which counts as no amount.
 */
export function backpayRowHasAmounts(row: ReportRow): boolean {
  return Object.values(BACKPAY_ROW_COLUMNS).some((column) => parseNumberLoose(row[column]) !== 0)
}

/** Whether the row carries more than tax, which is withheld anew each month. */
export function backpayRowHasMoreThanTax(row: ReportRow): boolean {
  const { taxDeduction: _, ...others } = BACKPAY_ROW_COLUMNS
  return Object.values(others).some((column) => parseNumberLoose(row[column]) !== 0)
}

/** Empty for a row without identity number. The ledger holds these keys: their form never changes. */
export function buildBackpayRowKey(row: readonly unknown[]): BackpayRowKey {
  const [idCard, month, , category, year] = row
  const identity = withoutBlanks(idCard).toUpperCase()
  if (!identity) return ''
  // Year and month become numbers, so "03" and 3 give the same key. The name is left out, so
  // correcting it does not change the key.
  return [identity, Number(year ?? ''), Number(month ?? ''), toTrimmedText(category)].join('|')
}

export function buildBackpaySheet(rows: ReportRow[]): ReportSheet {
  return tableSheet(BACKPAY_SHEET_NAME, BACKPAY_COLUMNS, rows)
}

export function buildRetiredBackpaySheet(rows: ReportRow[]): ReportSheet | undefined {
  // Without rows there is no sheet at all, unlike the ordinary back pay sheet, which is built even
  // when empty.
  if (!rows.length) return undefined
  return tableSheet(RETIRED_BACKPAY_SHEET_NAME, RETIRED_BACKPAY_COLUMNS, rows)
}

export function buildSalaryCategoryLookupSheet(): ImportWorkbookSheet {
  return { name: '工资类别', aoa: SALARY_CATEGORIES.map((category) => [category]) }
}
