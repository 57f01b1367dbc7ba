/** Finds a workbook's person in a salary table: by number, by confirmed alias, or else by name. */

import { normalizeIdCardKey, normalizeNameKey } from '../../identity.ts'
import type { IdentityReview } from '../write-back/write-back.ts'
import type { PeopleIndex } from './salary-people.ts'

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

interface IdentityMatch<Person> {
  person?: Person
  review?: IdentityReview
}

/**
 * One match for each of a sheet's people. Where several of them lead to the same person, as a
 * newcomer does who bears a colleague's name, one's amounts would overwrite the other's: that blocks.
 */
export function resolvePeopleByIdentity<Person extends Named>(
  worksheetName: string,
  sources: readonly Named[],
  people: PeopleIndex<Person>,
  options: IdentityOptions,
): IdentityMatch<Person>[] {
  const matches = sources.map((source) => {
    const match = resolvePersonByIdentity(worksheetName, source, people, options)
    const target = match.person?.idCard ?? match.review?.targetIdCard
    return { match, target, sourceName: source.name, idCard: normalizeIdCardKey(source.idCard) }
  })
  const byTarget = Map.groupBy(matches, ({ target }) => target)
  return matches.map(({ match, target, sourceName, idCard }) => {
    const idCards = (target && byTarget.get(target)?.map((rival) => rival.idCard)) || []
    const isRepeated = idCards.indexOf(idCard) !== idCards.lastIndexOf(idCard)
    if (!isRepeated && (idCards.length < 2 || idCard === target)) return match
    const reason = isRepeated ? '证件号码在工资表中重复，需先合并为一行' : namesakesReason(idCards)
    return {
      review: { worksheetName, sourceName, sourceIdCard: idCard, confirmable: false, reason },
    }
  })
}

export function resolvePersonByIdentity<Person extends Named>(
  worksheetName: string,
  source: Named,
  people: PeopleIndex<Person>,
  { allowIdentityFallback, confirmedIdentityAliases }: IdentityOptions,
): IdentityMatch<Person> {
  const sourceIdCard = normalizeIdCardKey(source.idCard)
  const person = people.byIdCard.get(
    resolveIdCard(sourceIdCard, people.byIdCard, confirmedIdentityAliases),
  )
  if (person) return { person }

  const name = normalizeNameKey(source.name)
  const namesakes = name ? people.byName.get(name) : undefined
  if (!namesakes) return {}
  const review = { worksheetName, sourceName: source.name, sourceIdCard }
  if (namesakes.length > 1) {
    const reason = namesakesReason(namesakes.map(({ idCard }) => idCard))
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
  const target = table.has(idCard) ? undefined : aliases?.get(idCard)
  return target && table.has(target) ? target : idCard
}

export function dedupeIdentityReviews(reviews: readonly IdentityReview[]): IdentityReview[] {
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
  const target = targetIdCard
    ? `本地 ${targetName || sourceName || '未填姓名'}（身份证 ${targetIdCard}）`
    : '未找到唯一本地人员'
  return `${worksheetName} ${source} -> ${target}：${reason}`
}

function namesakesReason(idCards: readonly string[]) {
  return `姓名重复，对应 ${idCards.join('、')}，需先人工修正`
}
