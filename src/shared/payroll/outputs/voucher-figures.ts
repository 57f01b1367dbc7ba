import type { UnitSettings } from '../../app/settings.ts'
import { parseNumberLoose, roundMoney, sumMoney } from '../../money.ts'
import type { ParsedSocialSecurityFile, SchoolHireSplit } from '../sources/sources.ts'

/** The month's figures, in yuan. 凭证, 报销凭证 and 保险导入 are all made from one such record. */
export interface VoucherSheetInput {
  unit: UnitSettings
  /** The day of the generation. */
  today: Date
  /** The totals of those in service, named as in the salary workbook. */
  active: Readonly<Record<string, number>>
  /** Without it a month has no insurance voucher and no payment list. */
  socialSecurity?: Pick<ParsedSocialSecurityFile, 'byItem' | 'schoolHire'>

  /** Gross pay of those in service, with the survivors' and the retired people's pay. */
  totalPayable: number
  /** All that is withheld: insurance, housing fund, tax and arrears. */
  salaryVoucherInsurance: number
  /** The tax among it. */
  activeTax: number
  /** What is paid out; the eight amounts below are its parts. */
  actualPay: number
  /** The basic salary, its back pay included, less all that is withheld. */
  basicActual: number
  teachingAge: number
  /** The township allowance with that for remote townships. */
  ruralTotal: number
  housing: number
  performance: number
  traffic: number
  survivorTotal: number
  retiredHousing: number

  /** The tax that is paid with the insurance, that of the school-hired staff included. */
  insuranceTax?: number
  /** All declared items, `insuranceTax` and twice the housing fund. */
  insuranceVoucherTotal: number
}

export function activeAmount({ active }: VoucherSheetInput, name: string): number {
  return parseNumberLoose(active[name])
}

export function insuranceTaxOf({ insuranceTax, activeTax }: VoucherSheetInput): number {
  return insuranceTax ?? activeTax
}

export function schoolHireTotalOf(split?: SchoolHireSplit): number {
  return split ? sumMoney([split.personal, split.employer, split.tax]) : 0
}

/** Only the designated unit has voucher codes for its school-hired staff. */
export function assertUnitMayBookSchoolHire(unit: UnitSettings, split: SchoolHireSplit) {
  const isDesignated = unit.schoolHireUnitName && unit.schoolHireUnitName === unit.unitFullName
  if (!isDesignated && schoolHireTotalOf(split) !== 0)
    throw new Error('本单位缺少经确认的校聘保险/个税凭证编码，已停止生成')
}

/** What is declared and paid for the regular staff: all but the school-hired staff's share. */
export function regularShareOf(figures: VoucherSheetInput) {
  const split = figures.socialSecurity?.schoolHire
  return {
    byItem: split?.regularByItem ?? figures.socialSecurity?.byItem ?? {},
    housingFund: activeAmount(figures, '住房公积金'),
    tax: roundMoney(insuranceTaxOf(figures) - (split?.tax ?? 0)),
    total: roundMoney(figures.insuranceVoucherTotal - schoolHireTotalOf(split)),
  }
}
