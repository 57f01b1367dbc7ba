/**
 * Whom a row and a column of a report count. Counting and drilling both go through here, so a cell
 * always lists as many people as it shows.
 */

import { normalizeEducationLevel } from '../personnel/education.ts'
import { formatPostGrade, formatSalaryGrade } from '../personnel/grades.ts'
import { toTrimmedText } from '../text.ts'
import type { WorksheetValue } from '../worksheets/worksheets.ts'
import { POST_CATEGORIES, type StaffMember, textOf } from './staff.ts'
import {
  STAT_DRILL_FIELDS,
  type StatDrillResult,
  type StatFilterCondition,
  type StatRange,
  type StatRangeKind,
} from './statistics.ts'

type Rule = (member: StaffMember) => boolean
export type Buckets = readonly [key: string, range: StatRange][]

/**
 * Maps a column key to the levels it gathers. The levels are compared with the output of
 * `normalizeEducationLevel`, so they must be written exactly as it returns them.
 */
export const EDUCATION_BUCKETS: Record<string, string[]> = {
  博士: ['博士', '博士后'],
  硕士: ['硕士', '研究生'],
  本科: ['大学本科', '大学肄业'],
  大专: ['大学专科', '专科肄业'],
  中专: ['中专'],
  高中及以下: ['高中', '初中', '小学', '文盲或半文盲'],
}

export const AGE_BUCKETS: Buckets = [
  ['30及以下', [null, 30]],
  ...fiveYearBuckets([31, 36, 41, 46, 51, 56], ''),
  ['60以上', [61, null]],
]

/**
 * The ends are whole years, while a tenure may be a fraction: 5.5 is above 5 and below 6 and falls
 * into no range.
 */
export const YEARS_BUCKETS: Buckets = [
  ['5年及以下', [null, 5]],
  ...fiveYearBuckets([6, 11, 16, 21, 26], '年'),
  ['31年及以上', [31, null]],
]

const PARTY_MEMBER_MARKERS = ['中共党员', '中共预备党员', '党员']

/**
 * Fields that are judged by a derived number. For them `is_null` means that no number could be
 * read, so 工龄 with the text 多年 counts as empty.
 */
const DERIVED_FIELDS = new Map<string, StatRangeKind>([
  ['出生日期', 'age'],
  ['工龄', 'tenure'],
  ['乡镇工作年限', 'townshipYears'],
])

const isFemale = fieldIs('性别', (gender) => /^[女Ff]$/.test(gender))
/**
 * An exact match, unlike the party marker: 汉回 is not Han and counts under 少数民族.
 */
const isHan = fieldIs('民族', (nation) => nation === '汉' || nation === '汉族')
/**
 * A partial match, so 预备党员 counts as well because it contains 党员.
 */
const isPartyMember = fieldIs('政治面貌', (status) =>
  PARTY_MEMBER_MARKERS.some((marker) => status.includes(marker)),
)

/** A column without a rule counts everybody. */
const COLUMN_RULES = new Map<string, Rule>([
  ['女', isFemale],
  ['男', filledButNot('性别', isFemale)],
  ['汉族', isHan],
  ['少数民族', filledButNot('民族', isHan)],
  ['党员', isPartyMember],
  ['非党员', filledButNot('政治面貌', isPartyMember)],
  ...Object.entries(EDUCATION_BUCKETS).map(([key, levels]): [string, Rule] => [
    key,
    fieldIs('最高学历', (level) => levels.includes(normalizeEducationLevel(level))),
  ]),
  ...AGE_BUCKETS.map(([key, range]): [string, Rule] => [key, ({ age }) => isInRange(age, range)]),
  ...POST_CATEGORIES.flatMap(({ name, short, levels }) =>
    levelsUpTo(levels).map((level): [string, Rule] => [
      short + level,
      ({ postCategory, postLevel }) => postCategory === name && postLevel === level,
    ]),
  ),
])

/**
 * All conditions must hold, so an empty filter selects everybody. The rules are built once per
 * call and then applied to each member.
 */
export function selectStaff(staff: readonly StaffMember[], filter: readonly StatFilterCondition[]) {
  const rules = filter.map(ruleOf)
  return staff.filter((member) => rules.every((rule) => rule(member)))
}

/**
 * A key without a rule, such as 合计, 教育 or the empty default of `drillStaff`, lets everybody
 * through.
 */
export function countedInColumn(staff: readonly StaffMember[], columnKey: string) {
  return staff.filter(COLUMN_RULES.get(columnKey) ?? (() => true))
}

export function drillStaff(
  staff: readonly StaffMember[],
  filter: readonly StatFilterCondition[],
  description: string,
  columnKey = '',
  columnLabel = '',
): StatDrillResult {
  // Selects in the same order as the counting does, then keeps the drill fields only; a field
  // absent from the row becomes null.
  const rows = countedInColumn(selectStaff(staff, filter), columnKey).map(({ row }) =>
    Object.fromEntries(STAT_DRILL_FIELDS.map((field) => [field, plainValue(row[field])])),
  )
  return {
    filterDesc: columnKey && columnLabel ? `${description} / ${columnLabel}` : description,
    fields: STAT_DRILL_FIELDS,
    rows,
    totalRows: rows.length,
  }
}

/** The form in which the values of a field are grouped and compared. */
export function normalizeStatFieldValue(field: string, value: unknown): string {
  // These three fields have several spellings for one value, for example 专技10级 and 专技十级; others
  // are only trimmed.
  if (field === '最高学历') return normalizeEducationLevel(value)
  if (field === '职级') return formatPostGrade(value)
  return field === '薪级' ? formatSalaryGrade(value) : toTrimmedText(value)
}

export function levelsUpTo(count: number): number[] {
  return Array.from({ length: count }, (_, index) => index + 1)
}

function ruleOf(condition: StatFilterCondition): Rule {
  const { field, op, values = [] } = condition
  // Both sides pass through the same normalization, so a condition may be written in any spelling
  // that the field itself may have.
  const wanted = new Set(values.map((value) => normalizeStatFieldValue(field, value)))
  const own = ({ row }: StaffMember) => normalizeStatFieldValue(field, row[field])
  const holdsOne: Rule = (member) => [...wanted].some((value) => own(member).includes(value))
  const derived = DERIVED_FIELDS.get(field)
  switch (op) {
    case 'eq':
      return (member) => wanted.has(own(member))
    case 'in':
    case 'contains':
      return holdsOne
    case 'not_in':
      return (member) => !holdsOne(member)
    case 'is_null':
      // Asks for the derived number where there is one, which keeps the rest row of a range report
      // in step with its ranges.
      return (member) => (derived ? member[derived] === undefined : !own(member))
    case 'not_null':
      return (member) => own(member) !== ''
    case 'computed':
      return computedRuleOf(condition)
    default:
      return () => true
  }
}

function computedRuleOf({
  computedKind: kind,
  computedRange,
  values = [],
}: StatFilterCondition): Rule {
  // Without a range both ends are open, which selects everybody whose number is known.
  if (kind === 'age' || kind === 'tenure' || kind === 'townshipYears')
    return (member) => isInRange(member[kind], computedRange ?? [null, null])
  // Compares as text, since `values` holds strings: '10' matches level 10. A missing level becomes
  // '' and so matches no numbered level.
  if (kind === 'postCategory' || kind === 'postLevel' || kind === 'seniorTitle')
    return (member) => values.some((value) => toTrimmedText(value) === String(member[kind] ?? ''))
  return () => true
}

function isInRange(value: number | undefined, [low, high]: StatRange): boolean {
  // An open end is replaced by the value itself, which makes that comparison true: for [61, null]
  // and 70 it checks 70 >= 61 and 70 <= 70. An unknown value is in no range, not even one open at
  // both ends.
  return value !== undefined && value >= (low ?? value) && value <= (high ?? value)
}

function fieldIs(field: string, test: (text: string) => boolean): Rule {
  return ({ row }) => test(textOf(row, field))
}

/**
 * The complement among people with an entry. An empty field counts on neither side, so 男 and 女
 * together may be fewer than 合计.
 */
function filledButNot(field: string, rule: Rule): Rule {
  return (member) => textOf(member.row, field) !== '' && !rule(member)
}

/**
 * Label and range come from the same start: 6 with 年 gives 6-10年 and [6, 10]. A function
 * declaration, because the constants above call it while the module loads.
 */
function fiveYearBuckets(starts: number[], unit: string): Buckets {
  return starts.map((start) => [`${start}-${start + 4}${unit}`, [start, start + 4]])
}

function plainValue(value: unknown): WorksheetValue {
  // NaN and the infinities become null; other numbers stay numbers, and whatever is neither number
  // nor empty turns into text.
  if (typeof value === 'number') return Number.isFinite(value) ? value : null
  return value === null || value === undefined ? null : String(value)
}
