/** What is overprinted where on the form of a batch's payment voucher. */

import { formatLocalDate } from '../dates.ts'
import {
  accountingAmountText,
  compactAmountText,
  reimbursementAmountInCapitals,
} from './amount-texts.ts'
import type { BatchVoucherRow, ReimbursementBatchReport } from './batches.ts'

/**
 * In millimetres, while the fields are in pixels: 230 / 25.4 × 96 is about 869 pixels across, and
 * 132 gives about 499 down.
 */
export const VOUCHER_PAPER_MM = { width: 230, height: 132 }

/**
 * Taken from the function's result, so a field of the layout can only name a value that is really
 * worked out.
 */
type VoucherValues = ReturnType<typeof voucherValuesOf>
type SubjectAmount = Pick<BatchVoucherRow, 'reimbursementSubject' | 'amount'>

/** Measures are pixels of 1/96 inch from the form's top left corner. */
export interface VoucherField {
  id: string
  field: keyof VoucherValues
  format: string
  left: number
  top: number
  width: number
  height: number
  isMultiline?: boolean
}

/**
 * The date fields share this line and so name 报账单位 too, but their format makes voucherFieldValue
 * print a part of the date instead.
 */
const HEAD_LINE = { field: '报账单位', top: 133.22047, height: 16 } as const

/**
 * Built while the module loads. It can call amountLine, which stands further down, because
 * function declarations are hoisted; a const arrow function would not be ready yet.
 */
export const VOUCHER_FIELD_LAYOUT: readonly VoucherField[] = [
  { id: 'unit', ...HEAD_LINE, format: '无', left: 160, width: 140 },
  { id: 'year', ...HEAD_LINE, format: '当前年', left: 415, width: 35 },
  { id: 'month', ...HEAD_LINE, format: '当前月', left: 482, width: 35 },
  { id: 'day', ...HEAD_LINE, format: '当前日', left: 530, width: 35 },
  ...amountLine('reimburse', '报销金额', 192.22047),
  ...amountLine('unpaid', '未付款金额', 287.22046),
  ...amountLine('actual', '实际付款金额', 317.22046),
  ...amountLine('payment-order', '支付令', 351.22046),
  {
    id: 'subjects',
    field: '科目',
    format: '无',
    left: 603,
    top: 246.22047,
    width: 200,
    height: 225,
    isMultiline: true,
  },
]

export type VoucherSource = Pick<ReimbursementBatchReport, 'unitName' | 'date' | 'totalAmount'> & {
  voucherRows: readonly SubjectAmount[]
}

export function voucherValuesOf({ unitName, totalAmount, voucherRows }: VoucherSource) {
  // A negative total pays nothing: for -3 both paid fields are worked out from 0, while 报销金额 keeps
  // -3.
  const paid = compactAmountText(Math.max(0, totalAmount))
  return {
    报账单位: unitName,
    报销金额: compactAmountText(totalAmount),
    未付款金额: '',
    实际付款金额: paid,
    支付令: paid,
    科目: voucherSubjectLines(voucherRows, totalAmount),
  }
}

/**
 * The format is looked at first: for 当前年, 当前月 and 当前日 the field's own value is not used. Any other
 * format goes on to formatVoucherValue.
 */
export function voucherFieldValue(
  { field, format }: VoucherField,
  date: string,
  values: VoucherValues,
  today: Date,
): string {
  const { year, month, day } = batchDateParts(date, today)
  const dateParts: Record<string, string> = { 当前年: year, 当前月: month, 当前日: day }
  return dateParts[format] ?? formatVoucherValue(values[field] ?? '', format)
}

function formatVoucherValue(value: string, format?: string): string {
  // An empty value stays empty instead of being put into words or figures, so its place on the
  // form is left blank.
  if (!value || !format) return value
  if (['大写金额', '支票大写金额', '24', '1'].includes(format))
    return reimbursementAmountInCapitals(value)
  // A format that is not listed, such as 无, leaves the text as it is.
  return ['会计专用', '货币数字', '4'].includes(format) ? accountingAmountText(value) : value
}

/** Month and day without leading zeros; those of today for a batch without a proper date. */
export function batchDateParts(date: string, today: Date) {
  // Only this exact shape counts as proper: 2025-03-05 gives 2025, 3 and 5, but 2025-3-5 falls
  // back to today.
  const [year, month, day] = (
    /^\d{4}-\d{2}-\d{2}$/.test(date) ? date : formatLocalDate(today)
  ).split('-')
  return { year, month: String(Number(month)), day: String(Number(day)) }
}

/**
 * The closing 汇总 line shows the total passed in, not a sum of the lines. With rows of 200 and -5
 * and a total of 195, only the row of 200 is listed, followed by 195. Without any line the total
 * is left out too.
 */
function voucherSubjectLines(rows: readonly SubjectAmount[], total: number): string {
  const lines = rows
    .filter(({ reimbursementSubject, amount }) => reimbursementSubject && amount > 0)
    .map((row) => `${row.reimbursementSubject} ${compactAmountText(row.amount)}`)
  return lines.length ? [...lines, `汇总 ${compactAmountText(total)}`].join('\n') : ''
}

/**
 * One amount is printed twice at the same height, in capitals and then in figures. The first box
 * ends at 250 + 230 = 480, before the second begins at 490.
 */
function amountLine(name: string, field: VoucherField['field'], top: number): VoucherField[] {
  const line = { field, top, height: 16 }
  return [
    { id: `${name}-upper`, ...line, format: '大写金额', left: 250, width: 230 },
    { id: `${name}-accounting`, ...line, format: '会计专用', left: 490, width: 100 },
  ]
}
