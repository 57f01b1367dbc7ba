/** What still differs between a sheet of the salary workbook and its salary table. */

import { isSameName } from '../../identity.ts'
import { formatMoneyZh, parseNumberLoose, roundMoney } from '../../money.ts'
import type { SalaryWorkbookPerson } from '../sources/sources.ts'
import {
  formatIdentityReviewItem,
  type IdentityOptions,
  resolvePersonByIdentity,
} from '../tables/identity-review.ts'
import {
  indexPeopleByName,
  listSalaryTablePeople,
  type SalaryTable,
  type SalaryTablePerson,
} from '../tables/salary-people.ts'
import { describeOneSidedPeople } from './one-sided.ts'
import type { IdentityReview } from './write-back.ts'
import { EXAMPLE_COUNT } from './write-back-summary.ts'

/**
 * For added and changed people, name and idCard are the workbook's own; for removed people they
 * come from the table.
 */
export interface SalaryTableDifference {
  type: 'added' | 'removed' | 'changed'
  name: string
  idCard: string
  /**
   * Set on changed entries alone. formatDetail goes by its presence, not by the type, when it
   * decides whether to append field texts.
   */
  changes?: string[]
}

export interface SalaryTableComparison {
  sourceName: string
  targetName: string
  /**
   * Counts the whole workbook list, so people who are new to the table are included here and again
   * in added.
   */
  sourceRows: number
  targetRows: number
  /** People of the workbook whom the table lacks. */
  added: number
  removed: number
  /**
   * Counts people, not fields: somebody with three differing fields adds one.
   */
  changed: number
  identityReviewCount: number
  identityReviewExamples: string[]
  changedExamples: string[]
  /**
   * The full list without a limit, ordered as changed and added people in workbook order, then
   * removed ones. Limits are applied when it is turned into text.
   */
  diffDetails: SalaryTableDifference[]
  /** Who is added or removed, and what to do about it. */
  oneSided: string[]
}

/**
 * The limit holds for each heading separately, so one comparison can list up to 50 added, 50
 * removed and 50 changed people.
 */
const LISTED_PEOPLE = 50

/**
 * Looks up each workbook person in the table, compares the mapped fields of those found, and
 * treats whoever in the table was not claimed as removed. Nothing is planned or written here; the
 * result is counts and texts.
 */
export function compareSalaryRows(
  sourceName: string,
  people: readonly SalaryWorkbookPerson[],
  table: SalaryTable,
  fieldNames: readonly string[],
  options: IdentityOptions = {},
): SalaryTableComparison {
  const targetName = table.worksheet.name
  const local = listSalaryTablePeople(table)
  const index = indexPeopleByName(local)
  // Starts with everybody and shrinks with each match. Deletion goes by object identity, so the
  // set and the name index have to be built from the same list.
  const unmatched = new Set(local)
  const reviews: IdentityReview[] = []
  const diffDetails: SalaryTableDifference[] = []
  const newcomers: SalaryWorkbookPerson[] = []
  for (const source of people) {
    const { name, idCard } = source
    const { person, review } = resolvePersonByIdentity(targetName, source, index, options)
    // A review is recorded before the check for a match, so somebody can be counted both as added
    // and as an identity review.
    if (review) reviews.push(review)
    if (!person) {
      newcomers.push(source)
      diffDetails.push({ type: 'added', name, idCard })
      continue
    }
    // Deleting the same person twice does no harm: two sources that resolve to one table person
    // are both compared, and that person is still not reported as removed.
    unmatched.delete(person)
    const changes = diffMappedFields(source, person, fieldNames)
    if (changes.length) diffDetails.push({ type: 'changed', name, idCard, changes })
  }
  for (const { name, idCard } of unmatched) diffDetails.push({ type: 'removed', name, idCard })

  const changed = diffDetails.filter(({ type }) => type === 'changed')
  return {
    sourceName,
    targetName,
    sourceRows: people.length,
    targetRows: local.length,
    added: newcomers.length,
    removed: unmatched.size,
    changed: changed.length,
    identityReviewCount: reviews.length,
    identityReviewExamples: reviews.slice(0, EXAMPLE_COUNT).map(formatIdentityReviewItem),
    changedExamples: changed
      .slice(0, EXAMPLE_COUNT)
      .map(
        ({ name, idCard, changes = [] }) => `${name || idCard}：${changes.slice(0, 3).join('；')}`,
      ),
    diffDetails,
    oneSided: describeOneSidedPeople(targetName, newcomers, [...unmatched]),
  }
}

/**
 * Picks one of three wordings: people differ, only fields differ, or nothing differs. Only the
 * last one mentions how many people were checked.
 */
export function formatComparisonSummary(comparison: SalaryTableComparison): string {
  const { sourceName, targetName, sourceRows, added, removed, changed } = comparison
  const subject = `${sourceName} -> ${targetName}`
  if (added || removed)
    return `${subject}：新增 ${added} 人，减少 ${removed} 人，映射字段变化 ${changed} 人`
  return changed
    ? `${subject}：人员一致，映射字段变化 ${changed} 人`
    : `${subject}：${sourceRows} 人，按映射字段核对未发现差异`
}

export function formatComparisonWarning(comparison: SalaryTableComparison): string {
  const { sourceName, targetName, added, removed, changed, changedExamples } = comparison
  // Missing people outrank changed fields in the wording. The text presumes some difference,
  // because with all counts at 0 it would still speak of changed fields.
  const finding = added || removed ? '按身份证匹配存在找不到的人员' : '人员一致，但映射字段有变化'
  const counts = `新增 ${added} 人，减少 ${removed} 人，字段变化 ${changed} 人`
  const examples = changedExamples.length ? `。示例：${changedExamples.join('；')}` : ''
  return `${sourceName}与${targetName}${finding}（${counts}）${examples}`
}

function comparisonSummaryLines(comparison: SalaryTableComparison): string[] {
  const { sourceName, targetName, added, removed, changed, diffDetails } = comparison
  // The keys must equal the type values of the details, since the filter below joins the two.
  // Their order is the order of the sections on the page.
  const headings = {
    added: `新增 ${added} 人（${sourceName}有，${targetName}找不到）`,
    removed: `减少 ${removed} 人（${targetName}有，${sourceName}找不到）`,
    changed: `字段变化 ${changed} 人`,
  }
  return Object.entries(headings).flatMap(([type, heading]) => {
    const details = diffDetails.filter((detail) => detail.type === type)
    const lines = details.slice(0, LISTED_PEOPLE).map(formatDetail)
    // With 60 added people, 50 are listed and this line reports the other 10.
    if (details.length > LISTED_PEOPLE)
      lines.push(`其余 ${details.length - LISTED_PEOPLE} 人未在悬浮窗口中展开`)
    // A heading without people is dropped, so a comparison without differences yields no lines at
    // all, and comparisonWarningGroups leaves it out.
    return lines.length ? [heading, ...lines] : []
  })
}

/** The detail lines that the page shows over each message of these comparisons. */
export function comparisonWarningGroups(
  comparisons: readonly SalaryTableComparison[],
): { message: string; lines: string[] }[] {
  return comparisons.flatMap((comparison) => {
    const lines = comparisonSummaryLines(comparison)
    const messages = [formatComparisonSummary(comparison), formatComparisonWarning(comparison)]
    return lines.length ? messages.map((message) => ({ message, lines })) : []
  })
}

/**
 * Yields one text per differing field, in the order of fieldNames; an empty result means that the
 * person is unchanged.
 */
function diffMappedFields(
  source: SalaryWorkbookPerson,
  target: SalaryTablePerson,
  fieldNames: readonly string[],
) {
  return fieldNames.flatMap((field) => {
    // The name is a property of the person, while all other fields are looked up in values.
    const [theirs, ours]: (number | string | undefined)[] = [source, target].map((person) =>
      field === '姓名' ? person.name : person.values[field],
    )
    // A field that either side lacks cannot be compared and is passed over. A 交通费 of 0 in the
    // table is passed over too, so 80 in the workbook against 0 is no difference here, although
    // the write-back plan still acts on it.
    if (theirs === undefined || ours === undefined || (field === '交通费' && ours === 0)) return []
    // One number among the two sides is enough to compare them as money, rounded, so that a text
    // amount can equal a number. Two texts are compared without their outer blanks.
    const isSame =
      field === '姓名'
        ? isSameName(theirs, ours)
        : typeof theirs === 'number' || typeof ours === 'number'
          ? roundMoney(parseNumberLoose(theirs) - parseNumberLoose(ours)) === 0
          : theirs.trim() === ours.trim()
    return isSame
      ? []
      : `${field} 工资表=${formatDiffValue(theirs)} / 系统=${formatDiffValue(ours)}`
  })
}

function formatDiffValue(value: number | string) {
  return typeof value === 'number' ? formatMoneyZh(value) : value.trim() || '空'
}

/**
 * The index comes from mapping the details of one heading, so the numbering starts again at 1
 * under each heading.
 */
function formatDetail({ name, idCard, changes }: SalaryTableDifference, index: number) {
  const person = `${index + 1}. ${name || '姓名空'} | 身份证号 ${idCard || '空'}`
  return changes ? `${person} | ${changes.join('；')}` : person
}
