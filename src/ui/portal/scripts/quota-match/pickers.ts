/** Ways to choose among the quota rows of the page. */

import { sumMoney } from '../../../../shared/money.ts'
import { withoutBlanks } from '../../../../shared/text.ts'
import { cents } from './amounts.ts'

/** Earlier is better. */
const PERSONNEL_CODES = '30101 30102 30103 30106 30107 30108 30109 30110 30111 30112 30113'.split(
  ' ',
)
/**
 * Being negative, it covers no positive amount, so no plan draws on such a row. Only
 * findQuotaForAllocation lets it through, by asking for it expressly.
 */
export const UNREADABLE = -1

export interface Quota {
  /** All that the row says of its subject and project, without blanks. */
  text: string
  available: number
}

/**
 * The label is more than a text for the user: findQuotaForAllocation reads the subject code and
 * the words back out of it.
 */
export interface Allocation {
  quota: Quota
  amount: number
  label: string
}

/**
 * All of `required` must occur in a row's text. `preferred` and `avoided` only move it up or down,
 * so an avoided word does not exclude a row.
 */
export interface Requirement {
  label: string
  required: string[]
  preferred: string[]
  avoided: string[]
}

/**
 * Here a single `rejected` term does exclude a row.
 */
export interface Fallback {
  preferred: string[]
  rejected: string[]
}

/**
 * `code` is the subject to draw on first, and `label` names only the shares taken from it.
 * `suffix` is added to the labels of the other subjects too.
 */
export interface Mix extends Fallback {
  code: string
  label: string
  suffix?: string
}

/**
 * One row must cover the whole amount; nothing is split here.
 */
export function pickQuotaByRequirement(
  quotas: readonly Quota[],
  amount: number,
  { label, required, preferred, avoided }: Requirement,
): Allocation | undefined {
  const fitting = quotas.filter(
    (each) => covers(each, amount) && hits(each, required) === required.length,
  )
  // A row "30302退休费" with both words preferred scores 6. With one avoided word it would score 1
  // and still be chosen if no better row fits.
  const [quota] = bestFirst(fitting, (each) => 3 * hits(each, preferred) - 5 * hits(each, avoided))
  return quota && { quota, amount, label }
}

export function pickPersonnelExpenseFallback(
  quotas: readonly Quota[],
  amount: number,
  { preferred, rejected }: Fallback,
): Allocation | undefined {
  // Takes the first code in the order of the list, not of the text. A row without any listed code
  // is no candidate.
  const codeOf = ({ text }: Quota) => PERSONNEL_CODES.find((code) => text.includes(code)) ?? ''
  const fitting = quotas.filter(
    (each) => codeOf(each) && !hits(each, rejected) && covers(each, amount),
  )
  // 30101 ranks 11 and 30107 ranks 7, so a single preferred term, worth 5, lifts 30107 to 12 and
  // past an unpreferred 30101.
  const [quota] = bestFirst(fitting, (each) => 5 * hits(each, preferred) + rankOf(codeOf(each)))
  return quota && { quota, amount, label: `${codeOf(quota)} 人员经费兜底` }
}

/** Spreads the amount over as many rows as it takes. */
export function buildPersonnelExpenseMixAllocations(
  quotas: readonly Quota[],
  amount: number,
  { code: primary, label, preferred, rejected, suffix = '' }: Mix,
): Allocation[] | undefined {
  // 30302 is passed over, so a row that names no other code starting with 301 or 303 stays out of
  // the mix.
  const codeOf = ({ text }: Quota) =>
    codesIn(text).find((code) => /^30[13]/.test(code) && code !== '30302') ?? ''
  // Earlier terms weigh more. For the primary code 30107 with four terms, "30107绩效工资" hits the
  // first two, weighing 4 and 3: 100 + 20 + 7 + 35 = 162. "30101基本工资" gets 20 + 11 = 31, so it is
  // drawn on only afterwards.
  function score(quota: Quota) {
    const code = codeOf(quota)
    const terms = preferred.reduce(
      (sum, term, k) => sum + hits(quota, [term]) * (preferred.length - k),
      0,
    )
    return (
      (code === primary ? 100 : 0) + (code.startsWith('301') ? 20 : 10) + rankOf(code) + 5 * terms
    )
  }

  const fitting = quotas.filter(
    (each) => codeOf(each) && !hits(each, rejected) && cents(each.available) > 0,
  )
  const parts: Allocation[] = []
  // Counting in cents keeps fractions from piling up while rows are used up one after another.
  let leftCents = cents(amount)
  for (const quota of bestFirst(fitting, score)) {
    const takenCents = Math.min(cents(quota.available), leftCents)
    const name = codeOf(quota) === primary ? label : `${codeOf(quota)} 人员经费兜底`
    parts.push({ quota, amount: takenCents / 100, label: name + suffix })
    leftCents -= takenCents
    // A remaining cent counts as paid. If all rows together fall short, the result is undefined
    // and not a partial plan.
    if (leftCents <= 1) return parts
  }
  return undefined
}

/**
 * Rows are compared by identity, so the allocations must come from one and the same list of
 * quotas. Shares with different labels stay apart even on the same row. Copies are pushed, which
 * leaves the given allocations unchanged.
 */
export function mergeAllocations(allocations: readonly Allocation[]): Allocation[] {
  const merged: Allocation[] = []
  for (const allocation of allocations) {
    const same = merged.find(
      ({ quota, label }) => quota === allocation.quota && label === allocation.label,
    )
    if (same) same.amount = sumMoney([same.amount, allocation.amount])
    else merged.push({ ...allocation })
  }
  return merged
}

/** The planned row among those that the page has drawn anew. */
export function findQuotaForAllocation<Row extends Quota>(
  quotas: readonly Row[],
  { quota: planned, amount, label }: Allocation,
): Row | undefined {
  // Leaves the bare subject name: "30107 绩效工资（岗位津贴+生活补贴）" becomes "绩效工资".
  const words = withoutBlanks(label).replace(/\d{5}|（.*?）|[+()（）]/g, '')
  const likeness = (each: Quota) =>
    (each.text === planned.text ? 100 : 0) +
    20 * hits(each, codesIn(label)) +
    (words ? 12 * hits(each, [words]) : 0)
  // For 500.00, a balance of 499.99 will do and 499.98 will not. An unreadable balance is let
  // through, since the row may merely not show it at the moment.
  const mayPay = ({ available }: Quota) =>
    available === UNREADABLE || cents(available) + 1 >= cents(amount)
  // Money alone is no likeness, or salaries would be paid from any quota that has some left.
  const fitting = quotas.filter((each) => mayPay(each) && likeness(each) > 0)
  // The 5 points only decide between equally similar rows, as likenesses otherwise differ by at
  // least 8.
  return bestFirst(fitting, (each) => likeness(each) + (covers(each, amount) ? 5 : 0))[0]
}

function covers({ available }: Quota, amount: number): boolean {
  return cents(available) >= cents(amount)
}

/**
 * Counts the terms that occur, not how often they occur.
 */
function hits({ text }: Quota, terms: readonly string[]): number {
  return terms.filter((term) => text.includes(term)).length
}

function codesIn(text: string): string[] {
  return text.match(/\d{5}/g) ?? []
}

/**
 * The first listed code ranks 11, the last 1 and an unlisted one 0.
 */
function rankOf(code: string): number {
  return PERSONNEL_CODES.includes(code) ? PERSONNEL_CODES.length - PERSONNEL_CODES.indexOf(code) : 0
}

/** Equals stay in the page's order. */
function bestFirst<Row>(rows: readonly Row[], score: (row: Row) => number): Row[] {
  return rows.toSorted((a, b) => score(b) - score(a))
}
