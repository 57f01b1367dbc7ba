/** Finds a workbook's person in a salary table: by number, by confirmed alias, or else by name. */

import { normalizeIdCardKey } from '../identity.ts'
import { withoutBlanks } from '../text.ts'
import type { PeopleIndex } from './salary-people.ts'
import type { IdentityReview } from './write-back.ts'

/** The workbook's identity number → the table's. */
export type IdentityAliases = ReadonlyMap<string, string>

export interface IdentityOptions {
  /** The user has confirmed the matches by name. */
  allowIdentityFallback?: boolean
  confirmedIdentityAliases?: IdentityAliases
}

interface Named {
  idCard: string
  name: string
}

/**
 * A match by number or alias returns the person alone. A match by name always brings a review, and
 * the person too only if the fallback is allowed. Neither gives an empty object, so callers must
 * tell "not found" from "needs confirming".
 */
export function resolvePersonByIdentity<Person extends Named>(
  worksheetName: string,
  source: Named,
  people: PeopleIndex<Person>,
  { allowIdentityFallback, confirmedIdentityAliases }: IdentityOptions,
): { person?: Person; review?: IdentityReview } {
  const sourceIdCard = normalizeIdCardKey(source.idCard)
  const person = people.byIdCard.get(
    resolveIdCard(sourceIdCard, people.byIdCard, confirmedIdentityAliases),
  )
  if (person) return { person }

  const name = withoutBlanks(source.name)
  // A blank name is not looked up, or nameless people could match each other.
  const namesakes = name ? people.byName.get(name) : undefined
  if (!namesakes) return {}
  const review = { worksheetName, sourceName: source.name, sourceIdCard }
  // Not even the allowed fallback picks among namesakes; the review cannot be confirmed and
  // carries no target.
  if (namesakes.length > 1) {
    const idCards = namesakes.map(({ idCard }) => idCard).join('、')
    const reason = `姓名重复，对应 ${idCards}，需先人工修正`
    return { review: { ...review, confirmable: false, reason } }
  }
  const [target] = namesakes
  return {
    person: allowIdentityFallback ? target : undefined,
    review: {
      ...review,
      targetName: target.name,
      targetIdCard: target.idCard,
      confirmable: true,
      reason: '身份证不一致，姓名唯一匹配',
    },
  }
}

/** An alias counts only for a number that the table lacks, and only if the table has its target. */
export function resolveIdCard(
  idCard: string,
  table: { has(idCard: string): boolean },
  aliases?: IdentityAliases,
): string {
  // With an alias from A to B, A becomes B if the table has B but not A. In all other cases the
  // number comes back unchanged, and the caller's lookup decides.
  const target = table.has(idCard) ? undefined : aliases?.get(idCard)
  return target && table.has(target) ? target : idCard
}

export function dedupeIdentityReviews(reviews: readonly IdentityReview[]): IdentityReview[] {
  // The reason and the target's name are not part of the key, so reviews that differ just there
  // merge. Groups keep the order of first appearance, and each is represented by its first review.
  const same = Map.groupBy(reviews, (review) =>
    JSON.stringify([
      review.worksheetName,
      review.sourceName,
      review.sourceIdCard,
      review.targetIdCard ?? '',
      review.confirmable,
    ]),
  )
  return Array.from(same.values(), ([first]) => first)
}

export function formatIdentityReviewItem(review: IdentityReview): string {
  const { worksheetName, sourceName, sourceIdCard, targetName, targetIdCard, reason } = review
  const source = `${sourceName || '未填姓名'}（工资表身份证 ${sourceIdCard || '空'}）`
  // Reviews of repeated names have no target number and so take the second wording.
  const target = targetIdCard
    ? `本地 ${targetName || sourceName || '未填姓名'}（身份证 ${targetIdCard}）`
    : '未找到唯一本地人员'
  return `${worksheetName} ${source} -> ${target}：${reason}`
}
