/** The totals of a whole month. */

import { roundCents } from '../money.ts'
import { amountOf, TEMPORARY_AMOUNT_FIELDS } from './fields.ts'
import {
  type InsuranceKindKey,
  type InsuranceKindSpec,
  TEMPORARY_INSURANCE_KINDS,
} from './insurance-kinds.ts'
import { countTemporaryPeople, temporaryPersonKey } from './people.ts'
import {
  computeTemporaryPayrollRowTotals,
  computeTemporaryPayrollTotals,
  type TemporaryPayrollRow,
  type TemporaryPayrollTotals,
  type TemporaryRowContent,
  temporaryInsuranceAmount,
  temporaryRowHasInsurance,
} from './row.ts'

/**
 * Each of these totals also has a flag under complete, and the snapshot check asks for both. A key
 * added here is therefore demanded of stored snapshots too.
 */
export const TEMPORARY_TOTAL_KEYS = [
  'grossPay',
  'deductionTotal',
  'netPay',
  'employerTotal',
  'personalTax',
] as const

/**
 * Derived from the function's result, so a figure added there is part of the type at once.
 */
export type TemporaryPayrollLedgerTotals = ReturnType<typeof summarizeTemporaryPayrollLedger>

/** Deducts every insurance, also from rows that state their amount after insurance. */
export function summarizeTemporaryPayrollRows(rows: readonly TemporaryRowContent[]) {
  // These are the plain totals of each row; summarizeTemporaryPayrollLedger uses the other row
  // function for what is really paid.
  const plain = rows.map(computeTemporaryPayrollTotals)
  const grossPay = sumOf(plain, (totals) => totals.grossPay)
  const personalInsuranceTotal = sumOf(plain, (totals) => totals.personalInsuranceTotal)
  const otherDeductionTotal = sumOf(plain, (totals) => totals.otherDeductionTotal)
  // Added from the two rounded sums, and the net is taken from this result, so gross, deductions
  // and net agree to the cent.
  const deductionTotal = roundCents(personalInsuranceTotal + otherDeductionTotal)
  return {
    rowCount: rows.length,
    peopleCount: countTemporaryPeople(rows),
    rowsWithoutIdCard: rows.filter((row) => temporaryPersonKey(row).byName).length,
    grossPay,
    personalInsuranceTotal,
    otherDeductionTotal,
    deductionTotal,
    netPay: roundCents(grossPay - deductionTotal),
    employerTotal: sumOf(plain, (totals) => totals.employerTotal),
    personalTax: sumOf(rows, (row) => row.otherDeductions.personalTax),
    personalByItem: byKind(({ key }) =>
      sumOf(rows, (row) => temporaryInsuranceAmount(row, key, 'personal')),
    ),
    employerByItem: byKind(({ key }) =>
      sumOf(rows, (row) => temporaryInsuranceAmount(row, key, 'employer')),
    ),
    insuredCountByItem: byKind((kind) =>
      countTemporaryPeople(rows.filter((row) => temporaryRowHasInsurance(row, kind))),
    ),
  }
}

/** What is really deducted and paid, and whether anything is still unknown. */
export function summarizeTemporaryPayrollLedger(
  rows: readonly (TemporaryRowContent & Partial<Pick<TemporaryPayrollRow, 'amountSources'>>)[],
) {
  const rowTotals = rows.map(computeTemporaryPayrollRowTotals)
  // One row with an unknown part makes that total incomplete for the month. Without rows each flag
  // is true, as every holds for an empty list.
  const complete = Object.fromEntries(
    TEMPORARY_TOTAL_KEYS.map((key) => [key, rowTotals.every((totals) => totals.complete[key])]),
  ) as TemporaryPayrollTotals['complete']
  // Counts single amounts, not rows: a row with three nulls adds three. A stated 0 is not missing.
  const amounts = rows.flatMap((row) =>
    TEMPORARY_AMOUNT_FIELDS.map((field) => amountOf(row, field)),
  )
  // Rows that carry no sources add nothing, so the legacy count covers stamped rows only.
  const sources = rows.flatMap((row) => Object.values(row.amountSources ?? {}))
  // The plain summary is spread first so that the deductions and net below replace its own. The
  // insurance and other deduction sums stay plain and need not add up to the deduction total: with
  // 400 insurance already taken off beforehand and 20 tax, they give 420 against 20 really
  // deducted.
  return {
    ...summarizeTemporaryPayrollRows(rows),
    deductionTotal: sumOf(rowTotals, (totals) => totals.deductionTotal),
    netPay: sumOf(rowTotals, (totals) => totals.netPay),
    complete,
    missingAmountCount: amounts.filter((amount) => amount === null).length,
    legacyAmountCount: sources.filter((source) => source === 'legacy').length,
  }
}

/**
 * Null counts as 0, which is why the missing amounts are reported separately. Rounding happens
 * once, after the adding.
 */
function sumOf<Item>(items: readonly Item[], amount: (item: Item) => number | null) {
  return roundCents(items.reduce((sum, item) => sum + (amount(item) ?? 0), 0))
}

/**
 * The cast holds as long as the list of kinds covers every key of the record.
 */
function byKind(figure: (kind: InsuranceKindSpec) => number) {
  const figures = TEMPORARY_INSURANCE_KINDS.map((kind) => [kind.key, figure(kind)])
  return Object.fromEntries(figures) as Record<InsuranceKindKey, number>
}
