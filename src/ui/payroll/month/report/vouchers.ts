/** What is printed into the boxes of the unit's voucher form, and where. */

import { amountInChineseCapitals } from '../../../../shared/amount-in-words.ts'
import { formatMoneyZh } from '../../../../shared/money.ts'
import { readNumber } from '../../../../shared/numbers.ts'
import type { DataSourceMode } from '../../../../shared/payroll/month/input.ts'
import { INSURANCE_ATTACHMENT_PAGES } from '../../../../shared/payroll/outputs/attachment-pages.ts'
import type { ReportCell, ReportRow } from '../../../../shared/payroll/outputs/report.ts'
import type { PrintPageSummary } from '../../../../shared/print/jobs.ts'
import type { VoucherPrintProfile } from '../../../../shared/print/profiles.ts'

export const VOUCHER_PAPER_MM = { width: 230, height: 132 }
export const VOUCHER_FONTS = '"DengXian", "Microsoft YaHei", SimHei, sans-serif'
/** Of the sheet 凭证: 借方金额 and 贷方金额. */
export const ACCOUNTING_AMOUNT_COLUMNS = [5, 6]

/** Lengths are millimetres on the paper. */
export interface VoucherField {
  /** What the form calls the box. */
  label: string
  text: string
  left: number
  top: number
  width: number
  sizePt: number
  lineHeight: number
  wraps?: boolean
}

/** How wide a line is in the voucher's font, as a multiple of the type size. */
type LineWidth = (line: string) => number

const SCHOOL_HIRE_ATTACHMENT_PAGES = 2
const PT_PER_MM = 72 / 25.4
/** The purpose keeps this far from the paper's edge. */
const EDGE_MM = 1
const [WORDS_LEFT, FIGURES_LEFT] = [66.15, 144.65]
/** Long capitals run on to just before the figure. */
const WORDS_ROOM = FIGURES_LEFT - WORDS_LEFT - 1
/** Rather than be made smaller than this, a line of the purpose is broken before its amount. */
const SMALLEST_UNBROKEN_PT = 6

/** The boxes of one row of the sheet 报销凭证 that have something in them. */
export function voucherFields(
  row: ReportRow,
  layout: VoucherPrintProfile,
  measuredPages: number | undefined,
  lineWidth: LineWidth,
): VoucherField[] {
  const [item, unit, amount, unpaid, paid, , transfer, , purpose, amountWords] = row
  const [year, month, day, unpaidWords] = row.slice(10)
  const isSalary = String(item).includes('工资')
  const paidWords = amountInChineseCapitals(Number(paid))
  const transferWords = readNumber(transfer) ? amountInChineseCapitals(Number(transfer)) : ''

  const box = (
    label: string,
    text: ReportCell | undefined,
    left: number,
    top: number,
    width: number,
  ): VoucherField => ({
    label,
    text: String(text ?? ''),
    left: left + layout.offsetXmm,
    top: top + layout.offsetYmm,
    width: Math.max(0, Math.min(width, VOUCHER_PAPER_MM.width - left - layout.offsetXmm)),
    sizePt: 12 * layout.fontScale,
    lineHeight: 1.1,
  })
  const amountLine = (label: string, top: number, words: ReportCell, figure: ReportCell) => [
    fitLine(box(label, words, WORDS_LEFT, top, isSalary ? 62 : 60.85), lineWidth, WORDS_ROOM),
    box('', amountInFigures(figure), FIGURES_LEFT, top, 26.46),
  ]
  const smallPt = 10.5 * layout.fontScale
  const pagesBox = box('附件页数', declaredPages(row, measuredPages), 215.34, 51.35, 45)
  const purposeBox = {
    ...box('用途', purposeLines(purpose, isSalary).join('\n'), 180.34, 70.35, 88),
    ...(isSalary ? { sizePt: 10.5, lineHeight: 1.18 } : { sizePt: smallPt, lineHeight: 1.08 }),
  }

  return [
    box('报账单位', unit, 40.33, 35.22, 37.04),
    box('年', year, 122.8, 35.22, 9.26),
    box('月', month, 141.53, 35.22, 9.26),
    box('日', day, 155.23, 35.22, 9.26),
    ...amountLine('报销金额', 55.83, amountWords, amount),
    ...amountLine('未报销金额', 83.96, unpaidWords, unpaid),
    ...amountLine('实际付款金额', 93.9, paidWords, paid),
    ...amountLine('同城转账', 105.57, transferWords, transfer),
    ...amountLine('支付令', 107.9, paidWords, paid),
    fitLine({ ...pagesBox, sizePt: smallPt, lineHeight: 1 }, lineWidth),
    fitPurpose(purposeBox, lineWidth),
  ].filter(({ text }) => text)
}

/** The pages that are attached to the salary voucher. */
export function salaryAttachmentPages(
  mode: DataSourceMode | undefined,
  { items }: PrintPageSummary,
): number {
  const labels = ['工资表', '遗补', '退休房补', '退休工资']
  return items
    .filter(({ label }) => mode === 'integrated' || labels.includes(label))
    .reduce((total, { pages }) => total + pages, 0)
}

export function formatAccountingVoucherCell(
  row: ReportRow,
  column: number,
  measuredPages?: number,
): string {
  const value = row[column] ?? ''
  if (value === '') return ''
  if (column === 8 && measuredPages !== undefined) {
    const voucherNumber = String(row[2])
    if (voucherNumber === '1') return String(measuredPages)
    if (voucherNumber === '3') return String(INSURANCE_ATTACHMENT_PAGES)
  }
  return ACCOUNTING_AMOUNT_COLUMNS.includes(column) ? amountInFigures(value) : String(value)
}

function amountInFigures(value: ReportCell) {
  const amount = readNumber(value)
  return amount ? formatMoneyZh(amount) : ''
}

function declaredPages(row: ReportRow, measuredPages: number | undefined) {
  const item = String(row[0])
  const stored = readNumber(row[14]) ?? 0
  if (item.includes('校聘')) return stored || SCHOOL_HIRE_ATTACHMENT_PAGES
  if (item.includes('工资')) return measuredPages
  return stored > 0 ? stored : INSURANCE_ATTACHMENT_PAGES
}

function purposeLines(purpose: ReportCell | undefined, isSalary: boolean) {
  const lines = String(purpose ?? '')
    .split(/\r?\n/)
    .filter((line) => line.trim())
  if (!isSalary) return lines
  return lines.map((line) =>
    line
      .replace(/^五险一金(?=-?[\d,])/, '五险一金、个税')
      .replace(/\s*(-?\d[\d,]*(\.\d+)?)$/, ' $1'),
  )
}

/** Cut at the paper's edge, 124 pages would read as 12. */
function fitLine(box: VoucherField, lineWidth: LineWidth, roomMm = box.width): VoucherField {
  return {
    ...box,
    sizePt: Math.min(box.sizePt, (roomMm * PT_PER_MM) / (lineWidth(box.text) || 1)),
  }
}

/** The form's box reaches past the paper: the type shrinks until every line lies whole on it. */
function fitPurpose(box: VoucherField, lineWidth: LineWidth): VoucherField {
  const width = Math.max(1, Math.min(box.width, VOUCHER_PAPER_MM.width - EDGE_MM - box.left))
  const height = Math.min(59.53, VOUCHER_PAPER_MM.height - EDGE_MM - box.top)
  const lines = box.text.split('\n').map((line) => ({
    hasAmount: /\d$/.test(line),
    // Small type runs a little wider than its measure.
    ems: lineWidth(line) * 1.03,
  }))

  function fits(sizePt: number) {
    const emsInRow = (width * PT_PER_MM) / sizePt
    const breaksAmountLine = lines.some(({ hasAmount, ems }) => hasAmount && ems > emsInRow)
    if (breaksAmountLine && sizePt > SMALLEST_UNBROKEN_PT) return false
    // A broken line may leave the end of a row empty.
    const rows = lines.reduce(
      (sum, { ems }) => sum + (ems > emsInRow ? Math.ceil(ems / emsInRow) + 1 : 1),
      0,
    )
    return rows * sizePt * box.lineHeight <= height * PT_PER_MM
  }

  let { sizePt } = box
  while (sizePt > 2 && !fits(sizePt)) sizePt -= 0.1
  return { ...box, width, sizePt, wraps: true }
}
