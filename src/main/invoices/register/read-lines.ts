import { isWithoutData } from '../../../shared/columns.ts'
import {
  type InvoiceDateCheck,
  validateInvoiceDate,
} from '../../../shared/invoices/invoice-date.ts'
import { withoutEmptyMembers } from '../../../shared/invoices/parse.ts'
import { distinct } from '../../../shared/lists.ts'
import { roundMoney } from '../../../shared/money.ts'
import { readNumber } from '../../../shared/numbers.ts'
import { isTotalLabel, toTrimmedText, withoutBlanks } from '../../../shared/text.ts'
import { now } from '../../app/clock.ts'
import { cellValue, excelCellToValue, hasLostDigits } from '../../workbooks/index.ts'
import { type HeaderCell, isAfterCut, isTotal, type RegisterColumn } from './header.ts'
import { placeInLine, type RegisterSheet } from './sheet.ts'

export interface RegisterLine {
  /** As Excel counts. */
  rowNumber: number
  /** Of the filled columns that hold texts. */
  texts: Record<string, string>
  amount?: number
  /** What stands in its cell, also where that is no amount. */
  shownAmount: string
  priceWithoutTax?: number
  date: InvoiceDateCheck
  isAccountLost: boolean
}

const NO_TEXTS: RegisterColumn[] = ['pay_amount', 'amount', 'invoice_date']
const NO_RESULT = '公式没有保存计算结果'
/** Also 本页小计, which may lie within the merged cells of the lines that it sums up. */
const ANY_TOTAL = /[合总小共累]计([（(:：].*)?$/
/** A summary that counts what was bought, as 共计20本书 or 合计3人培训. 合计2张发票 counts bills. */
const COUNTS_GOODS =
  /^[合总共]计[\p{N}一二两三四五六七八九十百]+(?![一二两三四五六七八九十百元年月笔])\p{L}(?!次?$|[发小]票|票$|票据|[单收]据|凭证|记录|费用|支出|报销)\p{L}/u

/** Without header and blank rows, totals and rows that belong to the bill above. */
export function readRegisterLines(found: RegisterSheet): RegisterLine[] {
  const register = withMissingAmountsShown(withoutSharedTotals(found))
  const spread = withMergedCellsSpread(register)
  const head = register.sheet.rows.slice(0, register.headerRow + 1)
  return register.sheet.rows.flatMap((cells, row) => {
    if (row < head.length || isWithoutData(cells, head)) return []
    const ownTexts = textsOfLine(register, row)
    const firstText = withoutBlanks(cells.find((cell) => /\p{L}/u.test(cell ?? '')))
    const isBill = COUNTS_GOODS.test(firstText) && firstText === withoutBlanks(ownTexts.summary)
    const texts = isBill ? textsOfLine(spread, row) : ownTexts
    const subject = withoutBlanks(texts.reimbursement_subject)
    if (isTotalLabel(firstText) && (!subject || subject === firstText)) return []

    const line = readLine(ANY_TOTAL.test(firstText) ? register : spread, row)
    return line && (line.amount || Object.keys(ownTexts).length) ? line : []
  })
}

function readLine(register: RegisterSheet, row: number): RegisterLine | undefined {
  // An amount stands once. What lies beside the rest of its cell belongs to the first line's bill.
  if (isMergedFromAbove(register, row, 'pay_amount')) return undefined
  const { rows, firstRow } = register.sheet
  return {
    rowNumber: firstRow + row + 1,
    texts: textsOfLine(register, row),
    amount: readAmount(valueAt(register, row, 'pay_amount')),
    shownAmount: toTrimmedText(rows[row][placeInLine(register, row, 'pay_amount')]),
    priceWithoutTax: isMergedFromAbove(register, row, 'amount')
      ? undefined
      : readAmount(valueAt(register, row, 'amount')),
    date: validateInvoiceDate(valueAt(register, row, 'invoice_date'), now()),
    isAccountLost: hasLostDigits(valueAt(register, row, 'payee_account'), null),
  }
}

/** A 合计 or 实付金额 that is merged over bills of several payees is what none of them gets. */
function withoutSharedTotals(register: RegisterSheet): RegisterSheet {
  const { sheet, headerRow, headerMap } = register
  const spread = withMergedCellsSpread(register)
  const isShared = (cell: HeaderCell) =>
    (isTotal(cell.header) || isAfterCut(cell)) &&
    sheet.merges.some(({ firstRow, lastRow, firstColumn }) => {
      if (firstColumn !== cell.index || firstRow <= headerRow) return false
      const lines = sheet.rows.slice(firstRow, lastRow + 1)
      const payees = lines.flatMap((_, at) => textsOfLine(spread, firstRow + at).payee_name ?? [])
      return distinct(payees).length > 1
    })
  const amounts = headerMap.get('pay_amount')?.filter((cell) => !isShared(cell)) ?? []
  return { ...register, headerMap: new Map(headerMap).set('pay_amount', amounts) }
}

/** An amount that Excel has not worked out must not give way to a smaller one. */
function withMissingAmountsShown(register: RegisterSheet): RegisterSheet {
  const { sheet, headerMap } = register
  const amounts = headerMap.get('pay_amount')?.map(({ index }) => index)
  const rows = sheet.rows.map((cells) => [...cells])
  for (const { row, column, error } of sheet.failedCells)
    if (!error && amounts?.includes(column)) rows[row][column] = NO_RESULT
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

function isMergedFromAbove(register: RegisterSheet, row: number, column: RegisterColumn): boolean {
  const place = placeInLine(register, row, column)
  return register.sheet.merges.some(
    ({ firstRow, lastRow, firstColumn }) =>
      firstColumn === place && firstRow < row && row <= lastRow,
  )
}

function textsOfLine(register: RegisterSheet, row: number): Record<string, string> {
  const { rows, values } = register.sheet
  const columns = [...register.headerMap.keys()].filter((column) => !NO_TEXTS.includes(column))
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
function valueAt(register: RegisterSheet, row: number, column: RegisterColumn) {
  return excelCellToValue(cellValue(register.sheet, row, placeInLine(register, row, column)))
}

/** Accountants write a negative amount in brackets, with the ¥ inside or before them. */
function readAmount(value: unknown): number | undefined {
  const text = toTrimmedText(value)
  const number = readNumber(text.replace(/[￥¥,，\s（()）]/g, ''))
  if (number === undefined) return undefined
  return /^[￥¥\s]*[（(].*[)）]$/s.test(text) ? -roundMoney(number) : roundMoney(number)
}
