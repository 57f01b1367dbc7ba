import { textOf } from './tables.ts'

/** Worked out from the settle date and the budget unit whenever those are written. */
export const DERIVED_VOUCHER_COLUMNS = ['year_month', 'budget_unit_short']

export const PAYMENT_VOUCHER_WRITABLE_COLUMNS: readonly string[] = [
  'seq_no',
  'budget_unit',
  'voucher_no',
  'fund_source',
  'func_subject',
  'dept_eco_class',
  'gov_eco_class',
  'project_name',
  'pay_amount',
  'pay_date',
  'settle_date',
  'pay_method',
  'settle_method',
  'voucher_status',
  'payee_name',
  'payee_account',
  'payee_bank',
  'summary',
  'is_gov_procurement',
  'created_date',
  'operator',
  'indicator_no',
  'indicator_summary',
  'fund_nature',
  ...DERIVED_VOUCHER_COLUMNS,
]

/** 2025年3月14日 gives 202503; a text that names no month gives nothing. */
export function yearMonthFromSettleDate(settleDate: unknown): string {
  const [, year, month] = /(\d{4})\D*(\d{1,2})/.exec(textOf(settleDate)) ?? []
  return year ? year + month.padStart(2, '0') : ''
}

/** The portal writes a unit's code of six digits before its name. */
export function budgetUnitShortOf(budgetUnit: unknown): string {
  const text = textOf(budgetUnit)
  return text.length > 6 ? text.slice(6) : text
}
