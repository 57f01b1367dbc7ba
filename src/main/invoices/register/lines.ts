/*
 * Turns a workbook into invoice rows ready for import, together with a report on what was held
 * back. The register sheet is detected first, its lines are read and sorted into ready, undated
 * and incomplete, and only the ready ones become rows. The other two groups are counted in full
 * but named only in part. Where nothing can be imported, a reason for the user takes the place of
 * rows.
 */
import { BANK_CHECK_TAG } from '../../../shared/invoices/bank-defaults.ts'
import type { RegisterImportCounts, RegisterLineIssue } from '../../../shared/invoices/intake.ts'
import { withoutEmptyMembers } from '../../../shared/invoices/parse.ts'
import { IMPORTED_FROM_REGISTER } from '../../../shared/invoices/rows.ts'
import { INVOICE_OPEN } from '../../../shared/reimbursement/ledger.ts'
import type { TableRow } from '../../../shared/reimbursement/tables.ts'
import { withoutBlanks } from '../../../shared/text.ts'
import type { Workbook } from '../../workbooks/index.ts'
import { furtherTablesOf } from './further-tables.ts'
import { type RegisterLine, readRegisterLines } from './read-lines.ts'
import {
  detectInvoiceWorkbookSheet,
  type RegisterSheet,
  type RowRange,
  sheetsNamedAsRegister,
} from './sheet.ts'

export interface RegisterLines extends Omit<RegisterImportCounts, 'importedCount'> {
  /** The invoices of the lines that can be imported. */
  rows: TableRow[]
}

/**
 * Caps each list of named lines or tables, while the counts still cover all of them.
 */
const MAX_NAMED_LINES = 10
const FROM_REGISTER = {
  status: INVOICE_OPEN,
  archived: 0,
  verify_status: 'manual',
  verify_source: 'excel',
  amount_source: 'manual',
  amount_kind: 'pay_amount',
  import_status: IMPORTED_FROM_REGISTER,
}

/** The workbook must have been read with `cellDates`. */
export function extractInvoiceWorkbookRows(workbook: Workbook): RegisterLines {
  const register = detectInvoiceWorkbookSheet(workbook)
  if (!register?.header.texts.has('invoice_date'))
    return { ...summarize([]), reason: explainUnmatched(workbook, register) }

  const tables = furtherTablesOf(register)
  const lines = summarize(readRegisterLines(register, tables))
  // Stays empty when no line failed for its date alone, so the reason below doesn't blame dates.
  const why = lines.missingDateCount ? ` ${lines.missingDateCount} 行的开票日期为空或写错，` : ''
  const reason = lines.rows.length ? undefined : `识别到发票登记表，但${why}没有可导入的数据行`
  const furtherSheets = listFurtherSheets(workbook, register)
  const furtherTables = nameFurtherTables(register, tables)
  return { ...lines, sheetName: register.sheet.name, furtherSheets, furtherTables, reason }
}

function nameFurtherTables({ sheet }: RegisterSheet, tables: RowRange[]): RegisterLineIssue[] {
  // The first row of a further table serves as its title. One without a digit below that row is
  // not reported, as it can hold no amounts. The row number is one-based: a sheet starting at 0
  // with a table at 11 gives 12.
  const named = tables.flatMap(({ firstRow, endRow }) => {
    const [names, ...below] = sheet.rows.slice(firstRow, endRow)
    const message = withoutBlanks(names.filter(Boolean).join('、'))
    return /\d/.test(below.join()) ? { rowNumber: sheet.firstRow + firstRow + 1, message } : []
  })
  return named.slice(0, MAX_NAMED_LINES)
}

function listFurtherSheets(workbook: Workbook, { sheet }: RegisterSheet): string[] {
  // Other sheets are tried only where none bears the register's name. Each goes through the full
  // extraction as a workbook of its own, which ends the recursion after one level: the sole sheet
  // is then the register and is filtered out.
  if (sheetsNamedAsRegister(workbook).length) return []
  return workbook.sheets
    .filter((it) => it !== sheet && extractInvoiceWorkbookRows({ sheets: [it] }).rows.length)
    .map(({ name }) => name)
}

function summarize(lines: RegisterLine[]): RegisterLines {
  // A group without lines is missing from the result, hence the defaults.
  const { ready = [], undated = [], incomplete = [] } = Object.groupBy(lines, stateOf)
  return {
    rows: ready.map(invoiceOf),
    skippedCount: undated.length + incomplete.length,
    incompleteLines: namedLines(incomplete, describeLacks),
    missingDateCount: undated.length,
    dateIssues: namedLines(undated, ({ date }) => (date.ok ? undefined : date.message)),
  }
}

function stateOf({ texts, amount = 0, date, settled }: RegisterLine) {
  // The order decides the count: a line lacking both payee and date is incomplete, not undated. An
  // amount of NaN fails the comparison with zero and so is incomplete too.
  if (settled) return 'incomplete'
  if (!texts.payee_name || !texts.reimbursement_subject || !(amount > 0)) return 'incomplete'
  return date.ok ? 'ready' : 'undated'
}

function namedLines(lines: RegisterLine[], describe: (line: RegisterLine) => string | undefined) {
  return lines
    .flatMap((line) => {
      // Lines without a message drop out before the cut, so they don't use up the ten places.
      const message = describe(line)
      return message ? { rowNumber: line.rowNumber, message } : []
    })
    .slice(0, MAX_NAMED_LINES)
}

function describeLacks(line: RegisterLine): string | undefined {
  // A line with no sign of an amount is still counted as skipped, but not named.
  if (!hasAmount(line)) return undefined
  const { texts, date, settled } = line
  if (settled) return settled
  const lacks = [
    texts.payee_name ? [] : '收款人',
    texts.reimbursement_subject ? [] : '记账科目',
    date.ok ? [] : '有效的开票日期',
    lackOfAmount(line),
  ]
  return `缺少${lacks.flat().join('、')}`
}

function lackOfAmount({ amount, shownAmount }: RegisterLine): string[] {
  // Must come first: NaN is falsy and would otherwise be reported as an amount not above zero.
  if (Number.isNaN(amount)) return ['能确定的金额（请在“支付金额（元）”列写明）']
  return amount && amount > 0 ? [] : [`大于零的金额（现为“${shownAmount}”）`]
}

/** Perhaps one that cannot be read. Signature and day below the list may stand in its column. */
function hasAmount({ amount, shownAmount, bill, date }: RegisterLine): boolean {
  // Some programs save a total that is still to be worked out as 0.
  if (amount !== undefined) return amount !== 0 || Boolean(bill)
  // With a valid date, any letter or digit counts as an attempt at an amount. Without one, a digit
  // or # is needed and no colon or 年, so “12O0” passes but “2026年3月5日” does not.
  return (date.ok ? /[\p{L}\p{N}]/u : /^[^:：年]*[\d#][^:：年]*$/).test(shownAmount)
}

function invoiceOf({ texts, amount, bill, date, isAccountLost }: RegisterLine) {
  // A claim of 1000 with a cut of 40 is stored with amount 1000 and pay_amount 960. Without a tax
  // or cut there may be no bill, and amount is then left out.
  const line = withoutEmptyMembers({
    ...texts,
    amount: bill,
    pay_amount: amount,
    invoice_date: date.ok ? date.value : undefined,
    ...FROM_REGISTER,
  })
  return isAccountLost ? withoutAccount(line) : line
}

/** For an account that was typed as a number, of which Excel keeps 15 digits. */
function withoutAccount({ payee_account, ...line }: TableRow): TableRow {
  // The damaged number survives only in the note. With payee_account gone from the row, the import
  // can fill it from the stored accounts.
  const notes = `${BANK_CHECK_TAG} 登记表里的账号按数字保存，末几位已丢失（${payee_account}），没有采用`
  return { ...line, notes }
}

function explainUnmatched(workbook: Workbook, register?: RegisterSheet): string {
  if (register)
    return `“${register.sheet.name}”缺少「开票日期」列，不能导入。请在表里加一列「开票日期」（8 位数字即可，如 20260915）后重新导入——没有开票日期的发票不参与重复报账检查。`
  return sheetsNamedAsRegister(workbook).length
    ? '找到“发票登记”表，但前20行没有同时包含“收款人姓名/记账科目/支付金额”的表头'
    : '未找到“发票登记”表，且没有同时包含“收款人姓名/记账科目/支付金额”的表头'
}
