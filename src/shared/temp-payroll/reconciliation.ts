/** Whether regular and school-hired staff together explain the month's social declaration. */

import { distinct } from '../lists.ts'
import { roundCents } from '../money.ts'
import type { ParsedTaxFile } from '../payroll/sources/sources.ts'
import {
  aggregateSocialItems,
  type ClassifiedSocialRow,
  partitionSocialRowsByPeriod,
  type SocialDeclarationRow,
  type SocialItemAggregates,
  type SocialRowFailure,
} from '../payroll/split/declaration.ts'
import {
  allocateSocialItemsToCohorts,
  type CohortAllocation,
  isSocialSplitFullyMatched,
} from '../payroll/split/declaration-cohorts.ts'
import { explainHeadcounts } from '../payroll/split/headcount-causes.ts'
import type { InsuranceBasis } from '../payroll/split/insurance-basis.ts'
import {
  type AmountsByKind,
  PAYER_SIDE_LABELS,
  type PayerSide,
  TEMPORARY_INSURANCE_KINDS,
} from './insurance-kinds.ts'
import { declarationBlockers, largeMedicalBlockers } from './reconciliation-blockers.ts'
import { type TemporaryPayrollRow, temporaryInsuranceAmount } from './row.ts'
import { summarizeTemporaryPayrollRows } from './totals.ts'

/** An observation of the check only: it is never written into the ledger. */
export interface LargeMedicalDerivation {
  rate: number
  source: 'reported' | 'derived'
  headcount: number
  /**
   * The amount for one payer side, used for each side without figures: a rate of 5 for 3 people
   * gives 15 per side. It is 0 when nothing is derived.
   */
  derivedAmount: number
  /**
   * The personal amount divided by the declared headcount, rounded to cents; absent when the
   * declaration has no such item or no headcount for it.
   */
  declaredUnitPrice?: number
  rateMatchesDeclaration?: boolean
}

export interface TemporaryPayrollReconciliationReport {
  period: string
  importVersion: number
  ledgerAmounts: {
    largeMedicalPersonal: number
    largeMedicalEmployer: number
    largeMedicalPersonalComplete: boolean
    largeMedicalEmployerComplete: boolean
    note: string
  }
  passed: boolean
  blockers: string[]
  activeSource: InsuranceBasis['source']
  activeHeadcount: number
  temporaryPeopleCount: number
  insurance: CohortAllocation
  adjustments: ClassifiedSocialRow[]
  unclassified: { rowIndex: number; itemName: string; reason: SocialRowFailure['reason'] }[]
  declarationPeriods: string[]
  housing: {
    activePersonal: number
    temporaryPersonal: number
    temporaryEmployer: number
    note: string
  }
  tax: {
    /**
     * Null without a tax file, even if the basis has a figure.
     */
    activePersonalTax: number | null
    temporaryPersonalTax: number
    temporaryPersonalTaxComplete: boolean
    note?: string
  }
  largeMedical: LargeMedicalDerivation
}

export interface ReconciliationInput {
  period: string
  /** 0 while the month has no ledger. */
  importVersion: number
  rows: readonly TemporaryPayrollRow[]
  declaration: readonly SocialDeclarationRow[]
  basis: InsuranceBasis
  tax?: ParsedTaxFile
  largeMedicalRate: number
}

const SIDES = ['personal', 'employer'] as const

/**
 * Narrows the declaration to lines that bear on the month, totals them, fills large-medical gaps
 * in copies of the ledger totals and splits the result between active and temporary staff.
 * Blockers are collected afterwards because they draw on the split, the fill state and the tax
 * comparison.
 */
export function buildReconciliationReport(
  input: ReconciliationInput,
): TemporaryPayrollReconciliationReport {
  const { period, importVersion, rows, basis } = input
  const selected = input.declaration.filter((row) => bearsOnMonth(row, period))
  const { current, adjustments, unclassified } = partitionSocialRowsByPeriod(selected, period)
  const declaration = aggregateSocialItems(current)
  const ledger = summarizeTemporaryPayrollRows(rows)
  const filled = {
    personal: largeMedicalFill(rows, 'personal'),
    employer: largeMedicalFill(rows, 'employer'),
  }
  // A side is derived only when no row has a figure for it. A partly filled side keeps its
  // subtotal and becomes a blocker instead, so derived and entered amounts are not mixed within a
  // side.
  const derivedSides = SIDES.filter((side) => filled[side] === 'none')
  const insured = ledger.insuredCountByItem
  // The headcount falls back to people with basic medical insurance when nobody is counted for
  // large medical, since 0 people would make the derived amount 0 at any rate.
  const largeMedical = deriveLargeMedicalAmount(
    input.largeMedicalRate,
    declaration,
    derivedSides,
    insured['medical-large'] || insured['medical-basic'],
  )
  // Spreads into a new object so that the ledger totals stay as entered; ledgerAmounts below reads
  // them again.
  const withDerived = (amounts: AmountsByKind, side: PayerSide) =>
    derivedSides.includes(side)
      ? { ...amounts, 'medical-large': largeMedical.derivedAmount }
      : amounts
  const insurance = allocateSocialItemsToCohorts({
    declaration,
    temporaryPersonal: withDerived(ledger.personalByItem, 'personal'),
    temporaryEmployer: withDerived(ledger.employerByItem, 'employer'),
    temporaryHeadcount: derivedSides.length
      ? { ...insured, 'medical-large': largeMedical.headcount }
      : insured,
    activePersonal: basis.personal,
    activeMedicalPersonalMerged: basis.medicalPersonalMerged,
    activeHeadcount: activeHeadcountByInsuranceKind(basis),
    partlyInsuredCount: basis.partlyInsuredCount,
  })

  // The difference feeds a blocker and is left out of the tax section that the report returns.
  const { difference: taxDifference, ...tax } = compareTax(input)
  const blockers = [
    ...declarationBlockers(insurance, selected, unclassified.length, period),
    ...explainHeadcounts(insurance.items, rows, period),
    ...largeMedicalBlockers(
      largeMedical,
      SIDES.filter((side) => filled[side] === 'some'),
    ),
    ...(importVersion ? [] : [`${period} 还没有导入临时人员工资表；没有这份依据就拆不出在职金额`]),
    ...(taxDifference
      ? [`个税合计与申报不一致：差额${taxDifference.toFixed(2)}元，请核对在职和校聘扣税`]
      : []),
  ]
  // Takes the months of the whole declaration, including lines that were filtered out above.
  const periods = input.declaration.flatMap((row) => [row.periodStart, row.periodEnd])
  return {
    period,
    importVersion,
    ledgerAmounts: {
      largeMedicalPersonal: ledger.personalByItem['medical-large'],
      largeMedicalEmployer: ledger.employerByItem['medical-large'],
      largeMedicalPersonalComplete: filled.personal === 'all',
      largeMedicalEmployerComplete: filled.employer === 'all',
      note: `本次核对对应临时工资第 ${importVersion} 版。${largeMedicalNote(largeMedical, derivedSides)}`,
    },
    passed: !blockers.length && isSocialSplitFullyMatched(insurance),
    blockers,
    activeSource: basis.source,
    activeHeadcount: basis.headcount,
    temporaryPeopleCount: ledger.peopleCount,
    insurance,
    adjustments,
    unclassified: unclassified.map(({ row: { rowIndex, itemName }, failure: { reason } }) => ({
      rowIndex,
      itemName,
      reason,
    })),
    declarationPeriods: distinct(periods).filter(Boolean).sort(),
    housing: {
      activePersonal: basis.housingPersonal,
      temporaryPersonal: ledger.personalByItem.housing,
      temporaryEmployer: ledger.employerByItem.housing,
      note: '社保申报文件不含公积金，需另取在职、临时各自的公积金汇缴依据分别核对',
    },
    tax,
    largeMedical,
  }
}

/** A line whose months cannot be read might be this month's. */
function bearsOnMonth({ periodStart, periodEnd }: SocialDeclarationRow, period: string) {
  // Months compare as text, which follows the calendar for zero-padded year-month values. For
  // 2024-02, a span of 2024-01 to 2024-03 stays and 2024-04 alone goes; blank or reversed spans
  // stay so that they are reported rather than vanish.
  return (
    !periodStart ||
    !periodEnd ||
    periodStart > periodEnd ||
    (periodStart <= period && period <= periodEnd)
  )
}

/**
 * An entered 0 counts as known; only null does not. Without rows both counts are 0 and the answer
 * is 'all', so an empty ledger gets no derived amounts.
 */
function largeMedicalFill(rows: readonly TemporaryPayrollRow[], side: PayerSide) {
  const known = rows.filter((row) => temporaryInsuranceAmount(row, 'medical-large', side) !== null)
  if (known.length === rows.length) return 'all'
  return known.length ? 'some' : 'none'
}

function deriveLargeMedicalAmount(
  rate: number,
  declaration: SocialItemAggregates,
  sides: readonly PayerSide[],
  headcount: number,
): LargeMedicalDerivation {
  const declared = declaration.get('medical-large')
  const price = declared?.headcount ? roundCents(declared.personal / declared.headcount) : undefined
  // A gap below half a cent counts as equal: a declared personal amount of 15 for 3 people gives
  // 5, which matches a rate of 5 but not 4. The comparison is made even when the ledger reported
  // its own amounts.
  return {
    rate,
    source: sides.length ? 'derived' : 'reported',
    headcount,
    derivedAmount: sides.length ? roundCents(rate * headcount) : 0,
    ...(price !== undefined && {
      declaredUnitPrice: price,
      rateMatchesDeclaration: Math.abs(price - rate) < 0.005,
    }),
  }
}

function largeMedicalNote({ derivedAmount }: LargeMedicalDerivation, sides: readonly PayerSide[]) {
  return sides.length
    ? `${sides.map((side) => PAYER_SIDE_LABELS[side]).join('、')}大额医疗缺少完整填报依据，核对中按标准×人数推算 ${derivedAmount} 元；推算未写入台账、未扣减实发工资。`
    : '大额医疗使用台账已填金额；明确填写的 0 保持为 0，未对个人实发追加扣款。'
}

/**
 * The basis holds one headcount, which is repeated for every kind except those limited to
 * temporary staff.
 */
function activeHeadcountByInsuranceKind({ headcount }: InsuranceBasis): AmountsByKind {
  const kinds = TEMPORARY_INSURANCE_KINDS.filter(({ scope }) => scope !== 'temporary-only')
  return Object.fromEntries(kinds.map(({ key }) => [key, headcount]))
}

/**
 * Without a tax file, or with an unknown active tax, the difference is 0 and raises no blocker; a
 * missing file is mentioned in the note only. Otherwise active 100 plus school-hired 20 against a
 * declared total of 125 gives -5, and any nonzero result blocks.
 */
function compareTax({ tax, basis }: ReconciliationInput) {
  const active = tax ? basis.personalTax : null
  const temporary = tax?.schoolHireTax ?? 0
  const difference = tax && active !== null ? roundCents(active + temporary - tax.totalTax) : 0
  const notes = [
    basis.personalTaxNote,
    difference && '在职、校聘个税与申报金额不一致，请核对差异',
    !tax && '缺少本期已登记个税依据，请先预处理后重新核对；不使用本期保险台账的零税额代替工资扣税',
  ].filter(Boolean)
  return {
    difference,
    activePersonalTax: active,
    temporaryPersonalTax: temporary,
    temporaryPersonalTaxComplete: !!tax,
    ...(notes.length > 0 && { note: notes.join('；') }),
  }
}
