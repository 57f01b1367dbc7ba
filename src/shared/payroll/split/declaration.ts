/** The rows of the social-insurance declaration: their kind, their payer and their month. */

import { distinct } from '../../lists.ts'
import { roundCents } from '../../money.ts'
import {
  type InsuranceKindKey,
  insuranceKind,
  type PayerSide,
} from '../../temp-payroll/insurance-kinds.ts'
import { withoutBlanks } from '../../text.ts'

/**
 * Turns declaration rows into totals for each insurance kind. The kind and the payer are read from
 * the wording of the project and item names alone, since a row carries no code for either. Rows
 * are first classified and split by month, and one of the classified lists can then be summed by
 * kind. A row that can't be classified is kept with its failure, so its amount is missing from the
 * totals but not lost. The functions share no state and leave the input rows unchanged.
 */
export interface SocialDeclarationRow {
  /** As Excel numbers it. */
  rowIndex: number
  sourceSheet: string
  unitCode: string
  /** Month keys, or empty. */
  periodStart: string
  periodEnd: string
  headcount: number
  chargeType: string
  projectName: string
  itemName: string
  /** What is to be paid. */
  amount: number
  contributionWage: number
  contributionBase: number
  rate: number
  payableAmount: number
  reductionAmount: number
  supplementAmount: number
  offsetAmount: number
  actualAmount: number
}

export interface ClassifiedSocialRow extends SocialDeclarationRow {
  item: InsuranceKindKey
  side: PayerSide
}

export interface SocialRowFailure {
  ok: false
  reason: 'unknown-item' | 'ambiguous-side' | 'side-not-applicable'
  /**
   * Absent for 'unknown-item'; side is set only for 'side-not-applicable'.
   */
  item?: InsuranceKindKey
  side?: PayerSide
  text: string
}

export interface SocialRowPartition {
  current: ClassifiedSocialRow[]
  /** Other months, several months, back payments and refunds. */
  adjustments: ClassifiedSocialRow[]
  unclassified: { row: SocialDeclarationRow; failure: SocialRowFailure }[]
}

export interface SocialItemAggregate {
  item: InsuranceKindKey
  personal: number
  employer: number
  headcount: number
  /** The headcounts of the kind's rows, when they differ. */
  headcountConflict?: number[]
  sidesPresent: PayerSide[]
  unitCodes: string[]
}

export type SocialItemAggregates = ReadonlyMap<InsuranceKindKey, SocialItemAggregate>

/** The first rule whose words all occur names the kind. */
const SOCIAL_ITEM_KEYWORDS: [words: string[], InsuranceKindKey][] = [
  [['职业年金'], 'annuity'],
  [['机关事业', '养老'], 'pension-institution'],
  [['大额'], 'medical-large'],
  [['医疗'], 'medical-basic'],
  [['医保'], 'medical-basic'],
  [['失业'], 'unemployment'],
  [['工伤'], 'injury'],
  [['生育'], 'maternity'],
  [['公积金'], 'housing'],
  [['养老'], 'pension-enterprise'],
]

export function classifySocialRow(
  row: Pick<SocialDeclarationRow, 'projectName' | 'itemName'>,
): { ok: true; item: InsuranceKindKey; side: PayerSide } | SocialRowFailure {
  // The separator keeps a keyword from forming across the end of one name and the start of the
  // next.
  const text = normalizeSocialItemText(`${row.projectName}|${row.itemName}`)
  // Order matters: 大额医疗 contains both 大额 and 医疗, and becomes medical-large only because that rule
  // stands earlier.
  const [, item] =
    SOCIAL_ITEM_KEYWORDS.find(([words]) => words.every((word) => text.includes(word))) ?? []
  if (!item) return { ok: false, reason: 'unknown-item', text }

  const { sides } = insuranceKind(item)
  const named = detectSocialPayerSides(text)
  // When the text names no payer, the kind's own sides stand in, so a kind with a single payer
  // still resolves. Two candidates from either source are ambiguous.
  const [side, secondSide] = named.length ? named : sides
  if (secondSide) return { ok: false, reason: 'ambiguous-side', item, text }
  if (!sides.includes(side)) return { ok: false, reason: 'side-not-applicable', item, side, text }
  return { ok: true, item, side }
}

export function partitionSocialRowsByPeriod(
  rows: readonly SocialDeclarationRow[],
  period: string,
): SocialRowPartition {
  const partition: SocialRowPartition = { current: [], adjustments: [], unclassified: [] }
  for (const row of rows) {
    const result = classifySocialRow(row)
    if (!result.ok) {
      partition.unclassified.push({ row, failure: result })
      continue
    }
    // Both ends must equal the period as strings, so a row that covers this month and another one
    // is an adjustment, as is one with empty months.
    const isCurrent =
      row.periodStart === period &&
      row.periodEnd === period &&
      withoutBlanks(row.chargeType) === '正常应缴'
    const { item, side } = result
    partition[isCurrent ? 'current' : 'adjustments'].push({ ...row, item, side })
  }
  return partition
}

export function aggregateSocialItems(rows: readonly ClassifiedSocialRow[]): SocialItemAggregates {
  // A kind without rows gets no entry, which lets callers tell "not declared" from "declared
  // without a unit share".
  const rowsByKind = Map.groupBy(rows, ({ item }) => item)
  return new Map(Array.from(rowsByKind, ([item, rows]) => [item, aggregateOf(item, rows)]))
}

function aggregateOf(item: InsuranceKindKey, rows: ClassifiedSocialRow[]): SocialItemAggregate {
  // Gives 0 both for a side without rows and for rows that sum to zero; sidesPresent tells them
  // apart.
  const sumOf = (side: PayerSide) =>
    roundCents(rows.reduce((sum, row) => sum + (row.side === side ? row.amount : 0), 0))
  // Zero and invalid headcounts are no conflict: 12, 0 and 13 give a headcount of 12 and a
  // conflict of [12, 13].
  const headcounts = distinct(rows.map(({ headcount }) => headcount)).filter(
    (headcount) => Number.isFinite(headcount) && headcount > 0,
  )
  return {
    item,
    personal: sumOf('personal'),
    employer: sumOf('employer'),
    headcount: headcounts[0] ?? 0,
    ...(headcounts.length > 1 && { headcountConflict: headcounts }),
    sidesPresent: distinct(rows.map(({ side }) => side)),
    unitCodes: distinct(rows.map(({ unitCode }) => unitCode.trim()))
      .filter(Boolean)
      .sort(),
  }
}

function normalizeSocialItemText(text: string) {
  // The bracket pattern in detectSocialPayerSides knows only half-width brackets.
  return withoutBlanks(text).replaceAll('（', '(').replaceAll('）', ')')
}

/** 单位 alone is also part of names such as 机关事业单位, so it counts only in the last brackets. */
function detectSocialPayerSides(text: string): PayerSide[] {
  const sidesIn = (part: string, personal: RegExp, employer: RegExp) =>
    (['personal', 'employer'] as const).filter((side) => ({ personal, employer })[side].test(part))
  // An explicit phrase such as 单位缴 wins wherever it stands, and the brackets are then ignored.
  const stated = sidesIn(text, /个人(缴|承担)/, /单位(缴|承担)/)
  // 机关事业单位养老保险(个人) yields 个人, hence personal, despite the 单位 before it. Nested or unclosed
  // brackets at the end yield an empty string and so no side.
  const lastBrackets = text.match(/\(([^()]*)\)[^()]*$/)?.[1] ?? ''
  return stated.length ? stated : sidesIn(lastBrackets, /个人/, /单位/)
}
