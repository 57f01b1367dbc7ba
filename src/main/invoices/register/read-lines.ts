import { isWithoutData } from '../../../shared/columns.ts'
import {
  type InvoiceDateCheck,
  validateInvoiceDate,
} from '../../../shared/invoices/invoice-date.ts'
import { withoutEmptyMembers } from '../../../shared/invoices/parse.ts'
import { roundMoney } from '../../../shared/money.ts'
import { readNumber } from '../../../shared/numbers.ts'
import { isTotalLabel, toTrimmedText, withoutBlanks } from '../../../shared/text.ts'
import { now } from '../../app/clock.ts'
import { cellValue, excelCellToValue, hasLostDigits } from '../../workbooks/index.ts'
import type { TextColumn } from './header.ts'
import {
  type AmountCell,
  type AmountColumn,
  type AmountKind,
  isSumOfLines,
  type Payment,
  paymentsOf,
} from './payments.ts'
import { placeInLine, type RegisterSheet } from './sheet.ts'

export interface RegisterLine {
  /** As Excel counts. */
  rowNumber: number
  /** Of the filled columns that hold texts. */
  texts: Record<string, string>
  /** NaN where only several lines have one together. */
  amount?: number
  /** What stands in its cell, also where that is no amount. */
  shownAmount: string
  /** Before a tax or a cut. */
  bill?: number
  date: InvoiceDateCheck
  isAccountLost: boolean
}

const NO_RESULT = '公式没有保存计算结果'
/** Also 本页小计, which may lie within the merged cells of the lines that it sums up. */
const ANY_TOTAL = /[合总小共累]计([（(:：].*)?$/
/** A summary that counts what was bought, as 共计20本书 or 合计3人培训. 合计2张发票 counts bills. */
const COUNTS_GOODS =
  /^[合总共]计[\p{N}一二两三四五六七八九十百]+(?![一二两三四五六七八九十百元年月笔])\p{L}(?!次?$|[发小]票|票$|票据|[单收]据|凭证|记录|费用|支出|报销)\p{L}/u

/** Without header and blank rows, totals and rows that belong to the bill above. */
export function readRegisterLines(found: RegisterSheet): RegisterLine[] {
  const register = withMissingAmountsShown(found)
  const spread = withMergedCellsSpread(register)
  const rows = [...register.sheet.rows.keys()].filter((row) => mayBeBill(register, spread, row))
  const payments = paymentsOf(readAmountColumns(register, spread, rows))
  return rows.flatMap((row, line) => {
    const payment = payments[line]
    const ownTexts = textsOfLine(register, row)
    const label = register.sheet.rows[row].find(isTotalLabel)
    const isTotal = label && isSumOfLines(payments, line)
    // 合计2人住宿 may be a bill that by chance comes to the sum of others.
    const isOpen = isTotal && COUNTS_GOODS.test(label) && ownTexts.reimbursement_subject
    if (payment.amount === null || (isTotal && !isOpen)) return []
    if (!payment.amount && !Object.keys(ownTexts).length) return []
    const source = ANY_TOTAL.test(firstTextOf(register, row)) ? register : spread
    return readLine(source, row, isOpen ? { ...payment, amount: Number.NaN } : payment)
  })
}

function mayBeBill(register: RegisterSheet, spread: RegisterSheet, row: number): boolean {
  const { sheet, headerRow } = register
  const head = sheet.rows.slice(0, headerRow + 1)
  if (row <= headerRow || isWithoutData(sheet.rows[row], head)) return false
  const firstText = firstTextOf(register, row)
  if (!isTotalLabel(firstText)) return true
  const own = textsOfLine(register, row)
  const isBill = COUNTS_GOODS.test(firstText) && firstText === withoutBlanks(own.summary)
  const texts = isBill ? textsOfLine(spread, row) : own
  const subject = withoutBlanks(texts.reimbursement_subject)
  return subject !== '' && subject !== firstText
}

function firstTextOf({ sheet }: RegisterSheet, row: number): string {
  return withoutBlanks(sheet.rows[row].find((cell) => /\p{L}/u.test(cell ?? '')))
}

function readLine(register: RegisterSheet, row: number, { amount, bill }: Payment): RegisterLine {
  const { sheet, header } = register
  const unreadable =
    Number.isNaN(amount) &&
    header.amounts
      .map(({ index }) => toTrimmedText(sheet.rows[row][index]))
      .find((text) => Number.isNaN(readAmount(text)))
  return {
    rowNumber: sheet.firstRow + row + 1,
    texts: textsOfLine(register, row),
    amount: unreadable ? undefined : (amount ?? undefined),
    shownAmount: unreadable || String(amount ?? ''),
    bill: bill || undefined,
    date: validateInvoiceDate(valueAt(register, row, 'invoice_date'), now()),
    isAccountLost: hasLostDigits(valueAt(register, row, 'payee_account'), null),
  }
}

function readAmountColumns(
  register: RegisterSheet,
  spread: RegisterSheet,
  rows: number[],
): AmountColumn[] {
  const { sheet, header } = register
  const lineOf = new Map(rows.map((row, line) => [row, line]))
  return header.amounts.map(({ index, kind }) => {
    const cells = readAmountCells(register, rows, index, kind)
    const shared = new Set<number>()
    for (const { firstRow, lastRow, firstColumn } of sheet.merges) {
      const first = lineOf.get(firstRow)
      if (firstColumn !== index || first === undefined) continue
      const payees = new Set<string>()
      // How much of a merged tax or cut each bill bears, nobody can tell.
      const below = isChange(kind) && cells[first] ? Number.NaN : null
      for (let line = first; rows[line] <= lastRow; line++) {
        if (line > first) cells[line] = below
        payees.add(textsOfLine(spread, rows[line]).payee_name ?? '')
      }
      if (below !== null && rows[first + 1] <= lastRow) cells[first] = below
      if (payees.size > 1) shared.add(first)
    }
    return { kind, cells, shared }
  })
}

function readAmountCells(
  { sheet }: RegisterSheet,
  rows: number[],
  index: number,
  kind: AmountKind,
): AmountCell[] {
  // A dash is a 0 where every line has something.
  const empty = rows.every((row) => sheet.rows[row][index]) ? 0 : undefined
  return rows.map((row) => {
    const value = cellValue(sheet, row, index)
    // 免税 or 超标准 in place of a number, and 是 below 含税
    const isNote = (isChange(kind) ? /^\p{L}+$/u : /^[是否]$/).test(String(value))
    const amount = isNote && value !== NO_RESULT ? undefined : (readAmount(value) ?? empty)
    return kind === 'cut' && amount ? Math.abs(amount) : amount
  })
}

function isChange(kind: AmountKind): boolean {
  return kind === 'tax' || kind === 'cut'
}

/** An amount that Excel has not worked out must not give way to a smaller one. */
function withMissingAmountsShown(register: RegisterSheet): RegisterSheet {
  const { sheet, header } = register
  const rows = sheet.rows.map((cells) => [...cells])
  for (const { row, column, error } of sheet.failedCells)
    if (!error && header.amounts.some(({ index }) => index === column))
      rows[row][column] = NO_RESULT
  return { ...register, sheet: { ...sheet, rows } }
}

/** What is merged over several lines holds for each of them. */
function withMergedCellsSpread(register: RegisterSheet): RegisterSheet {
  const { sheet, headerRow } = register
  const rows = sheet.rows.map((cells) => [...cells])
  const values = sheet.values.map((cells) => [...cells])
  for (const { firstRow, lastRow, firstColumn } of sheet.merges) {
    if (firstRow <= headerRow) continue
    for (let row = firstRow + 1; row <= lastRow && row < rows.length; row++) {
      rows[row][firstColumn] = rows[firstRow][firstColumn]
      values[row][firstColumn] = values[firstRow][firstColumn]
    }
  }
  return { ...register, sheet: { ...sheet, rows, values } }
}

function textsOfLine(register: RegisterSheet, row: number): Record<string, string> {
  const { rows, values } = register.sheet
  const columns = [...register.header.texts.keys()].filter((column) => column !== 'invoice_date')
  const texts = columns.map((column) => {
    const index = placeInLine(register, row, column)
    const text = String(rows[row]?.[index] ?? values[row]?.[index] ?? '')
    return [column, text.replaceAll('\u00a0', ' ').trim()]
  })
  return withoutEmptyMembers(Object.fromEntries(texts))
}

/**
 * What the cell holds, whatever it shows: a format may hide the cents or add 元. The reader gives a
 * date cell's day in UTC, so that goes on as text and no time zone can shift it.
 */
function valueAt(register: RegisterSheet, row: number, column: TextColumn) {
  return excelCellToValue(cellValue(register.sheet, row, placeInLine(register, row, column)))
}

/** Accountants write a negative amount in brackets, with the ¥ inside or before them. */
function readAmount(value: unknown): AmountCell {
  const text = toTrimmedText(value)
  const number = readNumber(text.replace(/[￥¥,，\s（()）]/g, ''))
  if (number === undefined) return /[\p{L}\p{N}]/u.test(text) ? Number.NaN : undefined
  return /^[￥¥\s]*[（(].*[)）]$/s.test(text) ? -roundMoney(number) : roundMoney(number)
}
