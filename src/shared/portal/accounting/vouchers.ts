/** The portal's vouchers, brought to one form. */

import { isRecord } from '../../json.ts'
import { readNumber } from '../../numbers.ts'
import { withoutBlanks } from '../../text.ts'
import { firstAmount, firstCode, firstText, firstValue, type PortalRow } from '../fields.ts'
import { membersOf, monthOf } from './answers.ts'
import { joinPresent } from './issues.ts'

export interface CheckedVoucher {
  id: string
  type: string
  no: string
  period: string
  date: string
  accessoryNum: number
  summary: string
  details: CheckedVoucherDetail[]
}

export type CheckedVoucherDetail = ReturnType<typeof normalizeDetail>

const ID_KEYS = ['id', 'voucher_id']
const NO_KEYS = ['no', 'voucher_no', 'vou_no']
const PERIOD_KEYS = ['period', 'acct_period']
const TYPE_KEYS = ['voucherTypeName', 'acct_voucher_type', 'voucher_type_name']
const DATE_KEYS = ['voucher_date', 'make_date', 'date']
const ACCESSORY_KEYS = ['accessory_num', 'accessoryNum', 'attach_num']
const MONTH_KEYS = [...PERIOD_KEYS, 'month', 'monthId', 'voucher_month', ...DATE_KEYS]
const SUBJECT_KEYS = [
  'as',
  'debit_as',
  'credit_as',
  'bgt_as',
  'debit_bgt_as',
  'credit_bgt_as',
  'cr',
]

/** Each voucher once, by its number. A row that names no month may be of any. */
export function voucherRowsOfMonth(rows: readonly PortalRow[], month: number): PortalRow[] {
  const byId = new Map<string, PortalRow>()
  for (const row of rows) {
    const id = voucherIdOf(row)
    const isOfMonth = [0, month].includes(monthOf(firstValue(row, ...MONTH_KEYS)))
    if (id && isOfMonth && !byId.has(id)) byId.set(id, row)
  }
  const numberOf = (row: PortalRow) => readNumber(firstValue(row, ...NO_KEYS)) ?? 0
  return [...byId.values()].sort((a, b) => numberOf(a) - numberOf(b))
}

export function voucherIdOf(row: PortalRow): string {
  return firstText(row, ...ID_KEYS)
}

/** What the answer leaves open is taken from the voucher's row in the list. */
export function normalizeVoucher(answer: unknown, listRow: PortalRow): CheckedVoucher {
  const { data } = membersOf(answer)
  const source = isRecord(data) ? data : membersOf(answer)
  const holderOf = (keys: string[]) =>
    firstValue(source, ...keys) === undefined ? listRow : source
  const text = (keys: string[]) => firstText(holderOf(keys), ...keys)
  const no = text(NO_KEYS)
  const lines = [source.details, source.detail, source.children].find(Array.isArray) ?? []
  return {
    id: text(ID_KEYS),
    type: text(TYPE_KEYS) || (no.indexOf('-') > 0 ? no.split('-')[0] : ''),
    no,
    period: text(PERIOD_KEYS),
    date: text(DATE_KEYS),
    accessoryNum: firstAmount(holderOf(ACCESSORY_KEYS), ...ACCESSORY_KEYS),
    summary: text(['summary']),
    details: lines.map(membersOf).map(normalizeDetail).filter(saysAnything),
  }
}

/** All that is known of a voucher that could not be read. */
export function fallbackVoucher(listRow: PortalRow, month: number): CheckedVoucher {
  const type = firstText(listRow, ...TYPE_KEYS) || '凭证'
  return { ...normalizeVoucher({}, listRow), type, period: String(month) }
}

export function voucherTitle({ period, type, no }: CheckedVoucher): string {
  const name = withoutBlanks(type).includes(withoutBlanks(no)) ? type : joinPresent([type, no], '-')
  return joinPresent([period && `${period}月`, name]) || '当前凭证'
}

export function lineLabel({ index, subjectCode, subjectName }: CheckedVoucherDetail): string {
  const subject = joinPresent([subjectCode, subjectName])
  return `分录${index}${subject && `（${subject}）`}`
}

function normalizeDetail(line: PortalRow, position: number) {
  return {
    index: readNumber(firstValue(line, 'vou_seq', 'detail_id', 'rowIndex')) || position + 1,
    subjectCode: firstCode(line, ...SUBJECT_KEYS.map((key) => `${key}_code`)),
    subjectName: firstText(line, ...SUBJECT_KEYS.map((key) => `${key}_name`)),
    /** A line may name its subjects in the budget books beside its own. */
    budgetDebitCode: firstCode(line, 'debit_bgt_as_code', 'bgt_as_code'),
    budgetCreditCode: firstCode(line, 'credit_bgt_as_code', 'bgt_as_code'),
    summary: firstText(line, 'summary', 'smr'),
    assistantSummary: firstText(line, 'assistant_summary', 'assistantSummary'),
    ...amountsOf(line),
    expFuncCode: firstCode(line, 'exp_func_code', 'function_code', 'expFuncCode'),
    expFuncName: firstText(line, 'exp_func_name', 'function_name', 'expFuncName'),
    expEcoCode: firstCode(line, 'exp_eco_code', 'dep_exp_eco_code', 'expEcoCode'),
    expEcoName: firstText(line, 'exp_eco_name', 'dep_exp_eco_name', 'expEcoName'),
    budgetProjectName: firstText(line, 'dep_pro_name', 'budget_project_name', 'budgetProjectName'),
  }
}

function amountsOf(line: PortalRow) {
  const debit = firstAmount(line, 'deb_money', 'dr_amt', 'money_debit', 'dr_money')
  const credit = firstAmount(line, 'cre_money', 'cr_amt', 'money_credit', 'cr_money')
  if (debit || credit) return { debit, credit }
  const amount = firstAmount(line, 'realAmt', 'amt', 'money')
  const side = firstAmount(line, 'dr_cr', 'realDrCr')
  return { debit: side === 1 ? amount : 0, credit: side === 2 ? amount : 0 }
}

function saysAnything(line: CheckedVoucherDetail): boolean {
  const { subjectCode, summary, debit, credit, expFuncCode, expEcoCode } = line
  return [subjectCode, summary, debit, credit, expFuncCode, expEcoCode].some(Boolean)
}
