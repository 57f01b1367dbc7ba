/*
 * Puts the month's report together from figures worked out beforehand, and makes the back-pay rows
 * that one of its sheets shows. Sheets that do not apply are left out, so a sheet's position in
 * the result is not fixed and it has to be found by name. Back-pay rows are collected per person
 * under a resolved and normalized identity number, first from the payroll and then from the tax
 * file.
 */
import { normalizeIdCardKey } from '../../identity.ts'
import type { Period } from '../../periods.ts'
import {
  type ParsedSalaryWorkbook,
  type ParsedTaxFile,
  regularTaxRows,
} from '../sources/sources.ts'
import type { RetiredHousingListRow } from '../tables/salary-aggregates.ts'
import {
  addBackpayAmount,
  addSignedBackpayAmount,
  backpayRowHasAmounts,
  buildBackpaySheet,
  newBackpayRow,
} from './backpay.ts'
import { buildInsurancePaymentSheet } from './insurance-payments.ts'
import type { MonthFigures } from './month-figures.ts'
import { buildReimbursementVoucherSheet } from './reimbursement-vouchers.ts'
import type { ReportRow, ReportSheet } from './report.ts'
import {
  buildAccountingSummarySheet,
  buildInsuranceDetailSheet,
  buildPayrollSummarySheet,
  buildRetiredHousingSheet,
} from './summary-sheets.ts'
import { buildVoucherSheet } from './voucher-sheet.ts'

/** In the order in which they are shown. Three of them need the declaration. */
export function buildMonthlyPayrollSheets(
  figures: MonthFigures,
  backpayRows: ReportRow[],
  retiredRows: readonly RetiredHousingListRow[],
): ReportSheet[] {
  const isDeclared = Boolean(figures.socialSecurity)
  // A sheet that is not wanted yields false in its place, and the filter at the end removes it
  // without disturbing the order of the others.
  return [
    buildAccountingSummarySheet(figures),
    isDeclared && buildInsuranceDetailSheet(figures),
    buildPayrollSummarySheet(figures),
    buildReimbursementVoucherSheet(figures),
    isDeclared && buildVoucherSheet(figures),
    buildBackpaySheet(backpayRows),
    isDeclared && buildInsurancePaymentSheet(figures),
    retiredRows.length > 0 && buildRetiredHousingSheet(figures, retiredRows),
  ].filter((sheet) => sheet !== false)
}

/** The workbook's back pay, and the tax of the people in it, under the numbers and names of 在职工资. */
export function buildWorkbookBackpayRows(
  { activePeople }: Pick<ParsedSalaryWorkbook, 'activePeople'>,
  tax: Pick<ParsedTaxFile, 'rows' | 'personnelScope'> | undefined,
  { year, month }: Period,
  resolveIdCard: (idCard: string) => string,
  tablePeople: readonly { idCard: string; name: string }[],
): ReportRow[] {
  // Looked up with the normalized number, so a name is found only if the table people carry their
  // numbers in that form. Otherwise the name from the workbook or tax file is used.
  const storedNames = new Map(tablePeople.map(({ idCard, name }) => [idCard, name]))
  const keyOf = ({ idCard }: { idCard: string }) => normalizeIdCardKey(resolveIdCard(idCard))
  const rows = new Map<string, ReportRow>()
  // Gives the same row for each later call with that person, so both kinds of back pay and the tax
  // meet in one row. Rows keep the order in which people first appear.
  const rowOf = (person: { idCard: string; name: string }) => {
    const idCard = keyOf(person)
    const row =
      rows.get(idCard) ?? newBackpayRow(idCard, storedNames.get(idCard) || person.name, year, month)
    rows.set(idCard, row)
    return row
  }

  for (const person of activePeople) {
    const { 基本补发, 绩效补发 } = person.values
    if (!基本补发 && !绩效补发) continue
    addSignedBackpayAmount(rowOf(person), 基本补发, 'basicIncrease', 'basicDeduction')
    addSignedBackpayAmount(rowOf(person), 绩效补发, 'performanceIncrease', 'performanceDeduction')
  }
  // Tax is taken over only for people in the active payroll, but they need no back pay: tax alone
  // also makes a row.
  const onPayroll = new Set(activePeople.map(keyOf))
  for (const taxed of tax ? regularTaxRows(tax) : [])
    if (onPayroll.has(keyOf(taxed)))
      addBackpayAmount(rowOf(taxed), 'taxDeduction', -taxed.taxAmount)
  // Needed because a row is made before its amount is known to count: a person taxed with 0 has
  // one as well.
  return [...rows.values()].filter(backpayRowHasAmounts)
}
