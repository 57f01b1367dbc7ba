/** The year's bases and the contributions estimated from them. */

import { roundMoney } from '../../money.ts'

export const SOCIAL_BASE_FIELDS = [
  '岗位工资',
  '薪级工资',
  '教（工）龄补贴',
  '岗位津贴',
  '生活补贴',
] as const
export const HOUSING_BASE_FIELDS = [...SOCIAL_BASE_FIELDS, '住房补贴', '交通费'] as const

export const HOUSING_FUND_RATE = 0.12
/** Part of the formula; only the office's assessment uses the unit's own rate. */
const LARGE_MEDICAL_YUAN = 5

export type BaseField = (typeof HOUSING_BASE_FIELDS)[number]
type PayItem = (fieldName: BaseField) => number

export function socialInsuranceBase(item: PayItem): number {
  return ceilAdjustmentBase(unroundedBase(item))
}

export function housingFundMonthlyAmount(item: PayItem): number {
  const thirteenthMonth = (item('岗位工资') + item('薪级工资')) / 12
  const base = unroundedBase(item) + item('住房补贴') + item('交通费') + thirteenthMonth
  return roundAdjustmentYuan(base * HOUSING_FUND_RATE)
}

export function annualContributionEstimates(item: PayItem) {
  const base = unroundedBase(item)
  return {
    pension: roundMoney(base * 0.08),
    annuity: roundMoney(base * 0.04),
    medical: roundMoney(base * 0.02 + LARGE_MEDICAL_YUAN),
    unemployment: roundMoney(base * 0.005),
  }
}

/** Half a yuan goes up, also one that is stored as 0.49999…. */
export function roundAdjustmentYuan(value: number): number {
  return Math.round(Number(value.toPrecision(15)))
}

/** 580.0000000001 is 580, not the beginning of 581. */
function ceilAdjustmentBase(value: number): number {
  return Math.ceil(value - 1e-9) + 0
}

/** The two allowances count at ten sevenths. */
function unroundedBase(item: PayItem) {
  const allowances = item('岗位津贴') + item('生活补贴')
  return SOCIAL_BASE_FIELDS.reduce((sum, field) => sum + item(field), 0) + (allowances * 3) / 7
}
