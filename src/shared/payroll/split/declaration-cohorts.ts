/** Divides what is declared for each kind between the regular and the school-hired staff. */

import { roundCents } from '../../money.ts'
import {
  type AmountsByKind,
  type InsuranceKindKey,
  type InsuranceKindSpec,
  type PayerSide,
  TEMPORARY_INSURANCE_KINDS,
} from '../../temp-payroll/insurance-kinds.ts'
import type { SocialItemAggregates } from './declaration.ts'

/**
 * The two kinds whose personal amounts the salary table may give as one sum; they are then
 * compared together, never one by one.
 */
export const MEDICAL_KINDS: readonly InsuranceKindKey[] = ['medical-basic', 'medical-large']

/**
 * The temporary amounts are the school-hired staff's, the active ones the regular staff's. A kind
 * left out of any of these counts as zero.
 */
export interface CohortInput {
  declaration: SocialItemAggregates
  temporaryPersonal: AmountsByKind
  temporaryEmployer: AmountsByKind
  temporaryHeadcount: AmountsByKind
  activePersonal: AmountsByKind
  activeHeadcount?: AmountsByKind
  /** So many of the regular staff may be missing from a kind's declared headcount. */
  partlyInsuredCount?: number
  /** The salary table has one field for both medical kinds. */
  activeMedicalPersonalMerged?: number
}

/**
 * One payer's share of a kind. An allocated side adds up by construction, so it has no difference
 * and no matched; only its sign can show that something is wrong.
 */
export interface CohortSide {
  side: PayerSide
  declared: number
  temporary: number
  active: number
  /** An observed regular part is known and compared; an allocated one is what remains. */
  derivation: 'observed' | 'allocated'
  /**
   * More was booked for the school-hired staff than was declared: 0 declared and 12 booked leave
   * the regular staff -12.
   */
  negative: boolean
  declaredMissing: boolean
  difference?: number
  matched?: boolean
}

/**
 * A side that the kind does not have stays undefined, and so does headcountMatched where there was
 * nothing to compare.
 */
export interface CohortItem {
  item: InsuranceKindKey
  label: string
  declaredHeadcount: number
  temporaryHeadcount: number
  activeHeadcount?: number
  headcountConflict?: number[]
  headcountMatched?: boolean
  personal?: CohortSide
  employer?: CohortSide
}

/**
 * Compares the medical kinds' personal amounts as one sum, in place of the comparison that each of
 * them has to go without.
 */
export interface CohortGroup {
  key: 'medical-personal'
  label: string
  items: readonly InsuranceKindKey[]
  side: PayerSide
  declared: number
  temporary: number
  active: number
  difference: number
  matched: boolean
}

export interface CohortAllocation {
  items: CohortItem[]
  groups: CohortGroup[]
}

export function allocateSocialItemsToCohorts(input: CohortInput): CohortAllocation {
  const kinds = TEMPORARY_INSURANCE_KINDS.filter((kind) => kind.inSocialDeclaration)
  const merged = input.activeMedicalPersonalMerged
  return {
    items: kinds.map((kind) => allocateKind(kind, input)),
    groups: merged === undefined ? [] : [compareMedicalGroup(input, roundCents(merged))],
  }
}

/**
 * Tests against false, not for true: undefined means that no comparison was possible, which is no
 * mismatch.
 */
export function isSocialSplitFullyMatched({ items, groups }: CohortAllocation): boolean {
  const isMatched = (item: CohortItem) =>
    !item.headcountConflict && item.headcountMatched !== false && sidesOf(item).every(isSideMatched)
  return groups.every(({ matched }) => matched) && items.every(isMatched)
}

export function sidesOf({ personal, employer }: CohortItem): CohortSide[] {
  return [personal, employer].filter((side) => side !== undefined)
}

export function isSideMatched({ negative, matched }: CohortSide): boolean {
  return !negative && matched !== false
}

/**
 * Adds up both medical kinds; one that is not declared counts as zero.
 */
export function declaredMedicalPersonal(declaration: SocialItemAggregates): number {
  return sumOfMedicalKinds((kind) => declaration.get(kind)?.personal ?? 0)
}

function allocateKind(kind: InsuranceKindSpec, input: CohortInput): CohortItem {
  const declared = input.declaration.get(kind.key)
  const temporaryHeadcount = amountOf(input.temporaryHeadcount, kind.key)
  const activeHeadcount = input.activeHeadcount && amountOf(input.activeHeadcount, kind.key)
  // A kind of one group only expects nobody of the other, whatever headcount the input gives for
  // them.
  const expectedHeadcount =
    (kind.scope === 'temporary-only' ? 0 : (activeHeadcount ?? 0)) +
    (kind.scope === 'active-only' ? 0 : temporaryHeadcount)

  // Positive when the declaration has too few people, negative when it has too many. With 2
  // regular and 1 school-hired person and one partly insured, 3 or 2 declared people match, but 1
  // or 4 do not.
  const missing = expectedHeadcount - (declared?.headcount ?? 0)
  const mayBeMissing = kind.scope === 'temporary-only' ? 0 : (input.partlyInsuredCount ?? 0)

  const item: CohortItem = {
    item: kind.key,
    label: kind.label,
    declaredHeadcount: declared?.headcount ?? 0,
    temporaryHeadcount,
    activeHeadcount,
    headcountConflict: declared?.headcountConflict,
    headcountMatched: input.activeHeadcount && declared && missing >= 0 && missing <= mayBeMissing,
  }
  // A side counts as missing only where somebody should be paying; a kind without people needs no
  // row.
  for (const side of kind.sides)
    item[side] = {
      ...allocateSide(kind, side, input),
      declaredMissing: expectedHeadcount > 0 && !declared?.sidesPresent.includes(side),
    }
  return item
}

function allocateSide(
  kind: InsuranceKindSpec,
  side: PayerSide,
  input: CohortInput,
): Omit<CohortSide, 'declaredMissing'> {
  const declared = input.declaration.get(kind.key)?.[side] ?? 0
  const ledger = side === 'personal' ? input.temporaryPersonal : input.temporaryEmployer
  const temporary = kind.scope === 'active-only' ? 0 : amountOf(ledger, kind.key)
  const observed = observedActiveAmount(kind, side, input)
  // Where the regular part is unknown it is the remainder: 910 declared less 210 school-hired
  // leaves 700. A known part is kept as it is, so that compare can show a gap.
  const active = observed ?? roundCents(declared - temporary)
  const amounts = { side, declared, temporary, active, negative: active < 0 }
  return observed === undefined
    ? { ...amounts, derivation: 'allocated' }
    : { ...amounts, derivation: 'observed', ...compare(declared, active, temporary) }
}

/** Nothing where the salary table does not say what the regular staff pay. */
function observedActiveAmount(kind: InsuranceKindSpec, side: PayerSide, input: CohortInput) {
  // Zero is a known amount here, not an unknown one: the whole declared sum must then be the
  // school-hired staff's, and any rest shows up as a difference.
  if (kind.scope === 'temporary-only') return 0
  const isMerged =
    MEDICAL_KINDS.includes(kind.key) && input.activeMedicalPersonalMerged !== undefined
  // The salary table gives no employer amounts, and a merged medical sum cannot be told apart by
  // kind; both leave the part to be allocated.
  return side === 'employer' || isMerged ? undefined : amountOf(input.activePersonal, kind.key)
}

function compareMedicalGroup(input: CohortInput, active: number): CohortGroup {
  const declared = declaredMedicalPersonal(input.declaration)
  const temporary = sumOfMedicalKinds((kind) => amountOf(input.temporaryPersonal, kind))
  return {
    key: 'medical-personal',
    label: '医疗合计（个人，含大额医疗互助）',
    items: MEDICAL_KINDS,
    side: 'personal',
    declared,
    temporary,
    active,
    ...compare(declared, active, temporary),
  }
}

function compare(declared: number, active: number, temporary: number) {
  // Rounded to cents first, so that the remains of binary fractions cannot spoil the test for
  // exactly zero. 46 declared, 30 regular and 15 school-hired leave 1.
  const difference = roundCents(declared - active - temporary)
  return { difference, matched: difference === 0 }
}

function sumOfMedicalKinds(amountOfKind: (kind: InsuranceKindKey) => number) {
  return roundCents(MEDICAL_KINDS.reduce((sum, kind) => sum + amountOfKind(kind), 0))
}

function amountOf(amounts: AmountsByKind, kind: InsuranceKindKey) {
  return roundCents(amounts[kind] ?? 0)
}
