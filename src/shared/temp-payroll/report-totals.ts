/** The figures that are reimbursed: gross pay less what is withheld is always net pay. */

import { roundCents } from '../money.ts'
import { amountOf, TEMPORARY_AMOUNT_FIELDS, zeroFilledLedgerRow } from './fields.ts'
import { computeTemporaryPayrollRowTotals, type TemporaryPayrollRow } from './row.ts'
import { summarizeTemporaryPayrollLedger } from './totals.ts'

export interface SchoolHireReportRow extends TemporaryPayrollRow {
  /** For a row that states its amount after insurance, that insurance is added back. */
  reportGrossPay: number
  /**
   * All insurance and other deductions together, unlike totals.deductionTotal, which leaves out
   * insurance that a stated amount already reflects.
   */
  reportPersonalDeduction: number
}

type Snapshot = { rows: readonly TemporaryPayrollRow[] }

export function computeSchoolHireReportTotals(snapshot: Snapshot) {
  const rows = schoolHireReportRows(snapshot)
  const totals = summarizeTemporaryPayrollLedger(rows)
  // The housing fund is shown apart from the other insurances, so it is taken out of the insurance
  // total below.
  const { housing } = totals.personalByItem
  return {
    rows,
    totals,
    ...sumReportRows(rows),
    housing,
    fiveInsurances: roundCents(totals.personalInsuranceTotal - housing),
    deductionsBesideTax: roundCents(totals.otherDeductionTotal - totals.personalTax),
  }
}

export function schoolHireReportRows({ rows }: Snapshot): SchoolHireReportRow[] {
  return rows.map((stored) => {
    // Gaps are filled before the totals are computed, so an unknown amount counts as zero in the
    // report. Rows without gaps pass unchanged.
    const hasGaps = TEMPORARY_AMOUNT_FIELDS.some((field) => amountOf(stored, field) === null)
    const row = hasGaps ? { ...stored, ...zeroFilledLedgerRow(stored) } : stored
    const totals = computeTemporaryPayrollRowTotals(row)
    // Throws, for example, when a stated amount comes with a nonzero housing fund and
    // netHousingIncluded is null, since net pay depends on that answer.
    if (!totals.complete.netPay) throw new Error('校聘工资计算口径未明确，不能生成报销凭证')
    const deduction = roundCents(totals.personalInsuranceTotal + totals.otherDeductionTotal)
    // Net pay of a stated row starts from preTaxNetPay, so gross is rebuilt from net plus
    // deductions. With 500 stated, pension 80, housing 20 still to deduct and tax 10, net is 470
    // and deductions are 110, so gross is 580.
    const gross =
      row.preTaxNetPay === null ? totals.grossPay : roundCents(totals.netPay + deduction)
    if (roundCents(gross - deduction - totals.netPay) !== 0)
      throw new Error('校聘工资应发、个人代扣与实发不一致，不能生成报表')
    return { ...row, totals, reportGrossPay: gross, reportPersonalDeduction: deduction }
  })
}

export function sumReportRows(rows: readonly SchoolHireReportRow[]) {
  const sumOf = (amount: (row: SchoolHireReportRow) => number) =>
    roundCents(rows.reduce((sum, row) => sum + amount(row), 0))
  return {
    grossTotal: sumOf((row) => row.reportGrossPay),
    personalDeductionTotal: sumOf((row) => row.reportPersonalDeduction),
    netTotal: sumOf((row) => row.totals.netPay),
  }
}
