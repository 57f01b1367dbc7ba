/** One person of the school-hired ledger. An amount of null is not known yet. */

import { roundCents } from '../money.ts'
import type {
  CoverageKey,
  InsuranceKindKey,
  InsuranceKindSpec,
  PayerSide,
} from './insurance-kinds.ts'

/** The amounts of a row by group, each with the column that stores it. */
export const TEMPORARY_AMOUNT_COLUMNS = {
  earnings: {
    basicSalary: 'basic_salary',
    allowance: 'allowance',
    performance: 'performance',
    overtime: 'overtime',
    otherSalary: 'other_salary',
    backPay: 'back_pay',
  },
  personalInsurance: {
    'pension-enterprise': 'pension_personal',
    'medical-basic': 'medical_basic_personal',
    'medical-large': 'medical_large_personal',
    unemployment: 'unemployment_personal',
    housing: 'housing_personal',
  },
  otherDeductions: {
    personalTax: 'personal_tax',
    attendanceDeduction: 'attendance_deduction',
    backDeduction: 'back_deduction',
    otherDeduction: 'other_deduction',
  },
  employerInsurance: {
    'pension-enterprise': 'pension_employer',
    'medical-basic': 'medical_basic_employer',
    'medical-large': 'medical_large_employer',
    unemployment: 'unemployment_employer',
    injury: 'injury_employer',
    maternity: 'maternity_employer',
    housing: 'housing_employer',
  },
  bases: {
    pension: 'base_pension',
    medical: 'base_medical',
    unemployment: 'base_unemployment',
    injury: 'base_injury',
    maternity: 'base_maternity',
    housing: 'base_housing',
  },
} as const

export type TemporaryAmountGroup = keyof typeof TEMPORARY_AMOUNT_COLUMNS

export type TemporaryAmounts = {
  -readonly [Group in TemporaryAmountGroup]: {
    -readonly [Key in keyof (typeof TEMPORARY_AMOUNT_COLUMNS)[Group]]: number | null
  }
}

/** `legacy`: stored before sources were recorded, when 0 also stood for "not known". */
export const TEMPORARY_AMOUNT_SOURCES = ['imported', 'manual', 'missing', 'legacy'] as const

export type TemporaryAmountSource = (typeof TEMPORARY_AMOUNT_SOURCES)[number]

export interface TemporaryPayrollRow extends TemporaryAmounts {
  /** Stays the same through all versions of its month. */
  rowIndex: number
  name: string
  idCard: string
  department: string
  jobTitle: string
  businessType: string
  bankName: string
  bankAccount: string
  taxIncomeCategory: string
  remark: string
  coverage: Record<CoverageKey, boolean | null>
  /** The amount after insurance and before tax, where the workbook states one. */
  preTaxNetPay: number | null
  /** Whether that amount is after the housing fund too. */
  netHousingIncluded: boolean | null
  /** Under keys such as "earnings.backPay", and "preTaxNetPay". */
  amountSources: Record<string, TemporaryAmountSource>
  totals: TemporaryPayrollTotals
}

/** What is entered or imported of a row; sources and totals follow from it. */
export type TemporaryRowContent = Omit<TemporaryPayrollRow, 'amountSources' | 'totals'>

export interface TemporaryPayrollTotals {
  grossPay: number
  personalInsuranceTotal: number
  otherDeductionTotal: number
  deductionTotal: number
  netPay: number
  employerTotal: number
  personalTax: number
  /** Whether every amount that a total depends on is known. */
  complete: Record<
    'grossPay' | 'deductionTotal' | 'netPay' | 'employerTotal' | 'personalTax',
    boolean
  >
}

type Group = Readonly<Record<string, number | null>>
type InsuredRow = Pick<TemporaryPayrollRow, 'personalInsurance' | 'employerInsurance' | 'coverage'>

/** Earnings less all deductions, whatever amount after insurance the row states. */
export function computeTemporaryPayrollTotals(row: TemporaryAmounts) {
  const grossPay = sumOf(row.earnings)
  const personalInsuranceTotal = sumOf(row.personalInsurance)
  const otherDeductionTotal = sumOf(row.otherDeductions)
  const deductionTotal = roundCents(personalInsuranceTotal + otherDeductionTotal)
  return {
    grossPay,
    personalInsuranceTotal,
    otherDeductionTotal,
    deductionTotal,
    netPay: roundCents(grossPay - deductionTotal),
    employerTotal: sumOf(row.employerInsurance),
  }
}

export function computeTemporaryPayrollRowTotals(row: TemporaryRowContent): TemporaryPayrollTotals {
  const { earnings, personalInsurance, otherDeductions, employerInsurance, preTaxNetPay } = row
  const plain = computeTemporaryPayrollTotals(row)

  // A stated amount is after insurance already; only the housing fund may be left to deduct.
  const isStated = preTaxNetPay !== null
  const housingToDeduct = row.netHousingIncluded === false ? (personalInsurance.housing ?? 0) : 0
  const deductionTotal = isStated
    ? roundCents(plain.otherDeductionTotal + housingToDeduct)
    : plain.deductionTotal
  const areDeductionsComplete =
    isComplete(otherDeductions) &&
    (isStated ? isHousingBasisSettled(row) : isComplete(personalInsurance))
  return {
    ...plain,
    deductionTotal,
    netPay: roundCents((preTaxNetPay ?? plain.grossPay) - deductionTotal),
    personalTax: roundCents(otherDeductions.personalTax ?? 0),
    complete: {
      grossPay: isComplete(earnings),
      deductionTotal: areDeductionsComplete,
      netPay: areDeductionsComplete && (isStated || isComplete(earnings)),
      employerTotal: isComplete(employerInsurance),
      personalTax: Number.isFinite(otherDeductions.personalTax),
    },
  }
}

/** By the row's flag; where that is not stated, by its amounts. */
export function temporaryRowHasInsurance(row: InsuredRow, kind: InsuranceKindSpec): boolean {
  const flag = kind.coverage && row.coverage[kind.coverage]
  return flag ?? kind.sides.some((side) => temporaryInsuranceAmount(row, kind.key, side))
}

export function temporaryInsuranceAmount(
  row: InsuredRow,
  kind: InsuranceKindKey,
  side: PayerSide,
): number | null {
  const amounts: Group = side === 'personal' ? row.personalInsurance : row.employerInsurance
  return amounts[kind] ?? null
}

function isHousingBasisSettled(row: TemporaryRowContent) {
  const { housing } = row.personalInsurance
  if (row.netHousingIncluded || housing === 0) return true
  return housing === null ? row.coverage.housing === false : row.netHousingIncluded === false
}

function sumOf(group: Group) {
  return roundCents(
    Object.values(group).reduce<number>((sum, amount) => sum + roundCents(amount ?? 0), 0),
  )
}

function isComplete(group: Group) {
  return Object.values(group).every(Number.isFinite)
}
