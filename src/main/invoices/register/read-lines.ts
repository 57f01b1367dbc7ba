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
  type AmountKind,
  type AmountLine,
  isAmount,
  type Payment,
} from './payments.ts'
import { placeInLine, type RegisterSheet, type RowRange } from './sheet.ts'
import { isSumOfLines, paymentsOf } from './totals.ts'

export interface RegisterLine {
  /** As Excel counts. */
  rowNumber: number
  /** Of the filled columns that hold texts. */
  texts: Record<string, string>
  /** NaN where the sheet leaves it open. */
  amount?: number
  /** What stands in its cell, also where that is no amount. */
  shownAmount: string
  /** Before a tax or a cut. */
  bill?: number
  date: InvoiceDateCheck
  isAccountLost: boolean
  /** Why there is nothing to pay, as the sheet says it. */
  settled?: string
}

const NO_RESULT = '公式没有保存计算结果'
const TOTAL = /^(本\p{L}{1,2})?[合总小共累]计([（(:：].*)?$/u
/** 云帆文具店小计, which may lie within the merged cells of the lines that it sums up. */
const ENDS_AS_TOTAL = /[合总小共累]计([（(:：].*)?$/
/** A summary that counts what was bought, as 共计20本书 or 合计3人培训. 合计2张发票 counts bills. */
const COUNTS_GOODS =
  /^[合总共]计[\p{N}一二两三四五六七八九十百]+(?![一二两三四五六七八九十百元年月笔])\p{L}(?!次?$|[发小]票|票$|票据|[单收]据|凭证|记录|费用|支出|报销)\p{L}/u

/** The text above it holds here too. */
const DITTO = /^[-—]*(同[上前]|ditto|[〃″“”"＂'‘’↓…]+)[-—]*$/i

/** Where it stands in place of an amount, the one beside it need not be due. */
const OPEN_AMOUNT = /#|[待未][审核定]|不[予同]|退回/
/** A remark, a column of its own or a table's title says that there is nothing to pay. */
export const SETTLED = /作废|冲红|红冲|暂[不缓]|付讫|已经?(支付|预?付|打款|汇款|转账|报销)/

/** Without header and blank rows, totals, rows that belong to the bill above, and further tables. */
export function readRegisterLines(found: RegisterSheet, tables: RowRange[]): RegisterLine[] {
  const register = withMissingAmountsShown(found)
  const head = register.sheet.rows.slice(0, register.headerRow + 1)
  const isElsewhere = (row: number) =>
    row < head.length || tables.some(({ firstRow, endRow }) => firstRow <= row && row < endRow)
  const rows = [...register.sheet.rows.entries()].flatMap(([row, cells]) =>
    isElsewhere(row) || isWithoutData(cells, head) || isLabelledTotal(register, row) ? [] : row,
  )
  const spread = withSharedCellsSpread(register, rows)
  const payees = rows.map((row) => textsOfLine(spread, row).payee_name ?? '')
  const payments = paymentsOf(readAmounts(register, rows), payees)
  const lines = rows.flatMap((row, line) => {
    const { amount, bill } = payments[line]
    const sumOf = isSumOfLines(payments, line) && sumIn(register, spread, row)
    const hasTexts = Object.keys(textsOfLine(register, row)).length > 0
    if (amount === null || sumOf === 'total' || !(amount || hasTexts || Number.isNaN(amount)))
      return []
    const source = isNamedTotal(register, row) ? register : spread
    return readLine(source, row, { amount: sumOf ? Number.NaN : amount, bill })
  })
  return withoutCancelled(lines)
}

/** Each red invoice takes back a whole bill of the same payee. */
function withoutCancelled(lines: RegisterLine[]): RegisterLine[] {
  const cancelled = new Set<RegisterLine | undefined>()
  for (const red of lines.filter(({ amount = 0 }) => amount < 0)) {
    const isItsBill = ({ amount = 0, texts }: RegisterLine) =>
      amount === -(red.amount ?? 0) && texts.payee_name === red.texts.payee_name
    cancelled.add(lines.find((line) => isItsBill(line) && !cancelled.has(line)))
  }
  return lines.map((line) =>
    cancelled.has(line) ? { ...line, settled: line.settled ?? '已由表中的红字发票冲销' } : line,
  )
}

/** Whoever writes 小计 needs no sum to be believed; but a bill stays one, whatever its remark says. */
function isLabelledTotal(register: RegisterSheet, row: number): boolean {
  if (isBill(register, row)) return false
  const label = firstTextOf(register, row)
  const isTotal = isTotalLabel(label) && !COUNTS_GOODS.test(label)
  return isTotal || register.sheet.rows[row].some((cell) => TOTAL.test(withoutBlanks(cell)))
}

function isNamedTotal(register: RegisterSheet, row: number): boolean {
  return ENDS_AS_TOTAL.test(firstTextOf(register, row)) && !isBill(register, row)
}

/** Of a line that comes to the sum of others: a total of them, or perhaps a bill that does so by chance. */
function sumIn(
  register: RegisterSheet,
  spread: RegisterSheet,
  row: number,
): 'total' | 'perhaps' | undefined {
  const label = register.sheet.rows[row].find(
    (cell) => isTotalLabel(cell) || ENDS_AS_TOTAL.test(cell ?? ''),
  )
  if (!label) return Object.keys(textsOfLine(spread, row)).length ? undefined : 'total'
  // Below each payee's bills, and with his name
  if (TOTAL.test(withoutBlanks(label)) && !dateOf(register, row).ok) return 'total'
  if (isBill(register, row)) return ENDS_AS_TOTAL.test(label) ? 'perhaps' : undefined
  return COUNTS_GOODS.test(label) ? 'perhaps' : 'total'
}

/** With its own day, or its own payee and subject. */
function isBill(register: RegisterSheet, row: number): boolean {
  const { payee_name, reimbursement_subject } = textsOfLine(register, row)
  return Boolean(payee_name && reimbursement_subject) || dateOf(register, row).ok
}

function firstTextOf({ sheet }: RegisterSheet, row: number): string {
  return withoutBlanks(sheet.rows[row].find((cell) => /\p{L}/u.test(cell ?? '')))
}

function readLine(register: RegisterSheet, row: number, { amount, bill }: Payment): RegisterLine {
  const { sheet, header } = register
  const unreadable =
    Number.isNaN(amount) &&
    header.amounts
      .filter(isAmount)
      .map(({ index, kind }) => ({ kind, text: toTrimmedText(sheet.rows[row][index]) }))
      .find(({ kind, text }) => !isNote(text, kind) && Number.isNaN(readAmount(text)))?.text
  return {
    rowNumber: sheet.firstRow + row + 1,
    texts: textsOfLine(register, row),
    amount: unreadable ? undefined : (amount ?? undefined),
    shownAmount: unreadable || String(amount ?? ''),
    bill: bill || undefined,
    date: dateOf(register, row),
    isAccountLost: hasLostDigits(valueAt(register, row, 'payee_account'), null),
    settled: settledBy(register, row),
  }
}

/** 作废 in a remark, 是 below 是否已付 */
function settledBy({ sheet, header }: RegisterSheet, row: number): string | undefined {
  const texts = [...header.texts].flatMap(([column, cells]) =>
    column === 'remark' ? [] : cells.map(({ index }) => index),
  )
  const marks = sheet.rows[row].map((cell, at) =>
    /^[是√]$/.test(cell ?? '') ? `${header.names[at]}：${cell}` : (cell ?? ''),
  )
  const mark = marks.find((text, at) => !texts.includes(at) && SETTLED.test(text))
  return mark && `标有“${mark}”`
}

function readAmounts(register: RegisterSheet, rows: number[]): AmountLine[] {
  const { sheet, header, headerRow } = register
  const isInTenThousands = sheet.rows.slice(0, headerRow).some((cells) => /万元/.test(cells.join()))
  const columns = header.amounts.map(({ index, kind }) => {
    const isUnclear = isInTenThousands && isAmount({ kind }) && !/元/.test(header.names[index])
    const values = valuesInColumn(register, rows, index, kind)
    return values.map((value): AmountCell => ({ kind: isUnclear ? 'unclear' : kind, value }))
  })
  return rows.map((_, line) => columns.map((cells) => cells[line]))
}

function valuesInColumn(
  register: RegisterSheet,
  rows: number[],
  index: number,
  kind: AmountKind,
): AmountCell['value'][] {
  const { sheet } = register
  // A dash is a 0 where every bill has something.
  const empty = rows.every((row) => sheet.rows[row][index] || !isBill(register, row))
    ? 0
    : undefined
  const values: AmountCell['value'][] = rows.map((row) => {
    const value = cellValue(sheet, row, index)
    if (DITTO.test(withoutBlanks(value))) return Number.NaN
    return isNote(value, kind) ? undefined : (readAmount(value) ?? empty)
  })
  for (const { firstRow, lastRow, firstColumn } of sheet.merges) {
    const first = firstColumn === index ? rows.indexOf(firstRow) : -1
    if (first < 0 || !(rows[first + 1] <= lastRow)) continue
    // How much of a merged tax or cut each bill bears, nobody can tell.
    const isChange = kind === 'tax' || kind === 'cut'
    const isUnknown = Number.isNaN(values[first]) || (isChange && values[first])
    const below = isUnknown ? Number.NaN : null
    for (let line = first + 1; rows[line] <= lastRow; line++) values[line] = below
    if (below !== null) values[first] = below
  }
  return values
}

/** 免税, √ or who has looked at it, in place of a number. */
function isNote(value: unknown, kind: AmountKind): boolean {
  const isOpen = value === NO_RESULT || (isAmount({ kind }) && OPEN_AMOUNT.test(String(value)))
  return !isOpen && /^\D*[\p{L}√]\D*$/u.test(String(value))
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

/** What is merged over several lines holds for each of them, and so does what 同上 goes on from. */
function withSharedCellsSpread(register: RegisterSheet, lines: number[]): RegisterSheet {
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
  let above = -1
  for (const row of lines) {
    for (const [column, text] of rows[row].entries()) {
      if (!DITTO.test(withoutBlanks(text))) continue
      rows[row][column] = rows[above]?.[column] ?? ''
      values[row][column] = values[above]?.[column] ?? null
    }
    // Below a title such as 二、项目支出 nobody can tell what is meant.
    if (!isNamedTotal(register, row)) above = rows[row].filter(Boolean).length > 1 ? row : -1
  }
  return { ...register, sheet: { ...sheet, rows, values } }
}

function dateOf(register: RegisterSheet, row: number): InvoiceDateCheck {
  return validateInvoiceDate(valueAt(register, row, 'invoice_date'), now())
}

function textsOfLine(register: RegisterSheet, row: number): Record<string, string> {
  const { rows, values } = register.sheet
  const columns = [...register.header.texts.keys()].filter((column) => column !== 'invoice_date')
  const texts = columns.map((column) => {
    const index = placeInLine(register, row, column)
    const text = String(rows[row]?.[index] ?? values[row]?.[index] ?? '')
    // A dash only fills the cell.
    return [column, /^[\s/\p{Pd}]*$/u.test(text) ? '' : text.replaceAll('\u00a0', ' ').trim()]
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
function readAmount(value: unknown): number | undefined {
  const text = toTrimmedText(value)
  const number = readNumber(text.replace(/[￥¥,，\s（()）]/g, ''))
  if (number === undefined) return /[\p{L}\p{N}]/u.test(text) ? Number.NaN : undefined
  return /^[￥¥\s]*[（(].*[)）]$/s.test(text) ? -roundMoney(number) : roundMoney(number)
}
