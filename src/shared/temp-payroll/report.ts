/** Which sheets a document has, and what its reader must be told. */

import { sixDigitMonth } from '../periods.ts'
import { amountsDiffer } from './checks.ts'
import { buildTemporaryLedgerSheets, shownAmountFields, sourceOf } from './ledger-sheets.ts'
import type { TemporaryDocument } from './outputs.ts'
import { type TemporaryReportSheet, withTitleEnding } from './report-sheet.ts'
import {
  computeTemporaryPayrollRowTotals,
  type TemporaryAmountSource,
  type TemporaryPayrollTotals,
} from './row.ts'
import { buildSchoolHireSalarySheets } from './salary-sheets.ts'
import { type TemporaryPayrollOutputSnapshot as Snapshot, TEMPORARY_SUM_KEYS } from './snapshot.ts'
import { summarizeTemporaryPayrollLedger, TEMPORARY_TOTAL_KEYS } from './totals.ts'

export interface ReportContentOptions {
  document: TemporaryDocument
  includeEmployer: boolean
  reportPeriod?: string
}

/**
 * The check runs before any sheet is built, so an inconsistent snapshot gives an error and no
 * partial output.
 */
export function buildTemporaryReportContent(snapshot: Snapshot, options: ReportContentOptions) {
  assertNetBasisHolds(snapshot, options.document)
  return { sheets: sheetsOf(snapshot, options), warnings: warningsOf(snapshot, options) }
}

/**
 * Applies only if some row states an amount after insurance; other snapshots pass without
 * comparison. The stored totals must then equal a fresh computation, both for the stated rows and
 * for the whole ledger.
 */
function assertNetBasisHolds(snapshot: Snapshot, document: TemporaryDocument) {
  const stated = snapshot.rows.filter(({ preTaxNetPay }) => preTaxNetPay !== null)
  if (!stated.length) return
  const unsettled = stated.filter((row) => !computeTemporaryPayrollRowTotals(row).complete.netPay)
  // Unsettled net pay stops only the ledger here; the salary documents go on to the comparisons
  // below.
  if (document === 'ledger' && unsettled.length)
    throw new Error(
      `临时工资到账金额待核查，不能输出：${unsettled.map(({ name }) => name).join('、')}；请补齐个税、额外扣款及公积金扣除口径`,
    )
  if (stated.some((row) => totalsDiffer(row.totals, computeTemporaryPayrollRowTotals(row))))
    throw new Error('临时工资输出快照合计与明细不一致，不能重出')
  if (totalsDiffer(snapshot.totals, summarizeTemporaryPayrollLedger(snapshot.rows)))
    throw new Error('临时工资输出快照汇总与明细不一致，不能重出')
}

/**
 * Compares the completeness flags as well as the amounts, because an unknown amount and an entered
 * 0 give equal sums.
 */
function totalsDiffer(a: TemporaryPayrollTotals, b: TemporaryPayrollTotals) {
  return (
    TEMPORARY_SUM_KEYS.some((key) => amountsDiffer(a[key], b[key])) ||
    TEMPORARY_TOTAL_KEYS.some((key) => a.complete[key] !== b.complete[key])
  )
}

function sheetsOf(
  snapshot: Snapshot,
  { document, includeEmployer, reportPeriod }: ReportContentOptions,
): TemporaryReportSheet[] {
  if (document === 'ledger') return buildTemporaryLedgerSheets(snapshot, includeEmployer)
  const [salary, voucher] = buildSchoolHireSalarySheets(snapshot)
  const sheets = {
    'salary-package': [salary, voucher],
    'salary-sheet': [salary],
    'salary-voucher': [voucher],
  }[document]
  // A report month affects only the salary documents, because the ledger has returned earlier.
  if (!reportPeriod) return sheets
  const month = sixDigitMonth(reportPeriod)
  const note = `工资所属月份${sixDigitMonth(snapshot.period)}；保险核对月份${month}。本期保险单独核对，不补扣保险差额。`
  return sheets.map((sheet) => ({
    ...withTitleEnding(sheet, ` · 报账月份${month}`),
    notes: [...sheet.notes, note],
  }))
}

function warningsOf(
  { rows, funding }: Snapshot,
  { document, includeEmployer }: ReportContentOptions,
) {
  // Sources are looked up only in the fields returned for this choice of employer columns, so a
  // gap in another field causes no warning.
  const fields = shownAmountFields(includeEmployer)
  const has = (source: TemporaryAmountSource) =>
    rows.some((row) => fields.some((field) => sourceOf(row, field) === source))
  // One blank or whitespace-only entry in any of the three parts is enough.
  const lacksFunding = [funding.salary, funding.insurance, funding.housing].some(
    (part) => !part.fundNature.trim() || !part.budgetProject.trim() || !part.paymentChannel.trim(),
  )
  // Conditions that fail leave false in the list, which the filter removes. Only the legacy
  // warning can appear for every document; the other two belong to the ledger.
  return [
    document === 'ledger' && has('missing') && '存在待补金额，相关合计仅为已填小计。',
    has('legacy') && '存在旧数据来源未确认的金额，请结合原始依据核实。',
    document === 'ledger' && lacksFunding && '部分资金性质、预算项目或付款渠道待配置。',
  ].filter((warning) => warning !== false)
}
