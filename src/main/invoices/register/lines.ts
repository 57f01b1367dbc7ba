import { isRowOfColumnNumbers } from '../../../shared/columns.ts'
import { BANK_CHECK_TAG } from '../../../shared/invoices/bank-defaults.ts'
import type { RegisterImportCounts } from '../../../shared/invoices/intake.ts'
import { validateInvoiceDate } from '../../../shared/invoices/invoice-date.ts'
import { withoutEmptyMembers } from '../../../shared/invoices/parse.ts'
import { roundMoney } from '../../../shared/money.ts'
import { readNumber } from '../../../shared/numbers.ts'
import { INVOICE_OPEN } from '../../../shared/reimbursement/ledger.ts'
import type { TableRow } from '../../../shared/reimbursement/tables.ts'
import { toTrimmedText } from '../../../shared/text.ts'
import { now } from '../../app/clock.ts'
import { cellValue, excelCellToValue, hasLostDigits, type Workbook } from '../../workbooks/index.ts'
import {
  detectInvoiceWorkbookSheet,
  placeInLine,
  type RegisterColumn,
  type RegisterSheet,
  sheetsNamedAsRegister,
} from './sheet.ts'

export interface RegisterLines extends Omit<RegisterImportCounts, 'importedCount'> {
  /** The invoices of the lines that can be imported. */
  rows: TableRow[]
}

const MAX_DATE_ISSUES = 10
const NO_TEXTS: RegisterColumn[] = ['pay_amount', 'amount', 'invoice_date']
const FROM_REGISTER = {
  status: INVOICE_OPEN,
  archived: 0,
  verify_status: 'manual',
  verify_source: 'excel',
  amount_source: 'manual',
  amount_kind: 'pay_amount',
  import_status: 'EXCEL_IMPORTED',
}

/** The workbook must have been read with `cellDates`. */
export function extractInvoiceWorkbookRows(workbook: Workbook): RegisterLines {
  const lines: RegisterLines = { rows: [], skippedCount: 0, missingDateCount: 0, dateIssues: [] }
  const register = detectInvoiceWorkbookSheet(workbook)
  if (!register?.headerMap.has('invoice_date'))
    return { ...lines, reason: explainUnmatched(workbook, register) }

  const { sheet, headerRow } = register
  for (let row = headerRow + 1; row < sheet.rows.length; row++) takeLine(lines, register, row)
  const why = lines.missingDateCount ? ` ${lines.missingDateCount} 行的开票日期为空或写错，` : ''
  const reason = lines.rows.length ? undefined : `识别到发票登记表，但${why}没有可导入的数据行`
  return { ...lines, sheetName: sheet.name, reason }
}

function takeLine(lines: RegisterLines, register: RegisterSheet, row: number) {
  if (isRowOfColumnNumbers(register.sheet.rows[row])) return
  const texts = textsOfLine(register, row)
  const amount = readAmount(valueAt(register, row, 'pay_amount'))
  if (!amount && !Object.keys(texts).length) return
  if (!texts.payee_name || !texts.reimbursement_subject || !(amount && amount > 0)) {
    lines.skippedCount += 1
    return
  }
  const date = validateInvoiceDate(valueAt(register, row, 'invoice_date'), now())
  if (date.ok) {
    const priceWithoutTax = readAmount(valueAt(register, row, 'amount'))
    const line = {
      ...texts,
      ...(priceWithoutTax && { amount: priceWithoutTax }),
      pay_amount: amount,
      invoice_date: date.value,
      ...FROM_REGISTER,
    }
    const isAccountLost = hasLostDigits(valueAt(register, row, 'payee_account'), null)
    lines.rows.push(isAccountLost ? withoutAccount(line) : line)
    return
  }
  lines.skippedCount += 1
  lines.missingDateCount += 1
  if (lines.dateIssues.length < MAX_DATE_ISSUES)
    lines.dateIssues.push({ rowNumber: register.sheet.firstRow + row + 1, message: date.message })
}

/** Of all columns but those that hold no text. */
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

/** For an account that was typed as a number, of which Excel keeps 15 digits. */
function withoutAccount({ payee_account, ...line }: TableRow): TableRow {
  const notes = `${BANK_CHECK_TAG} 登记表里的账号按数字保存，末几位已丢失（${payee_account}），没有采用`
  return { ...line, notes }
}

/** Accountants write a negative amount in brackets, with the ¥ inside or before them. */
function readAmount(value: unknown): number | undefined {
  const text = toTrimmedText(value)
  const number = readNumber(text.replace(/[￥¥,，\s（()）]/g, ''))
  if (number === undefined) return undefined
  return /^[￥¥\s]*[（(].*[)）]$/s.test(text) ? -roundMoney(number) : roundMoney(number)
}

function explainUnmatched(workbook: Workbook, register?: RegisterSheet): string {
  if (register)
    return `“${register.sheet.name}”缺少「开票日期」列，不能导入。请在表里加一列「开票日期」（8 位数字即可，如 20260915）后重新导入——没有开票日期的发票不参与重复报账检查。`
  return sheetsNamedAsRegister(workbook).length
    ? '找到“发票登记”表，但前20行没有同时包含“收款人姓名/记账科目/支付金额”的表头'
    : '未找到“发票登记”表，且没有同时包含“收款人姓名/记账科目/支付金额”的表头'
}
