/** The rows and columns of each report. A row is only a label with the conditions of its people. */

import { levelLabel } from '../personnel/grades.ts'
import {
  AGE_BUCKETS,
  type Buckets,
  EDUCATION_BUCKETS,
  levelsUpTo,
  normalizeStatFieldValue,
  selectStaff,
} from './selection.ts'
import { POST_CATEGORIES, type PostCategory, type StaffMember, textOf } from './staff.ts'
import {
  STAT_SOURCE_TABLE,
  type StatFilterCondition,
  type StatRangeKind,
  type StatReportColumn,
} from './statistics.ts'

/**
 * `filter` alone decides who is counted; `filterDesc` is the wording of it for the reader and has
 * to be kept in step by hand.
 */
export interface RowLayout {
  label: string
  indent: number
  filter: StatFilterCondition[]
  filterDesc: string
  /** With nobody in it, a level stands as a heading and a row for the rest is left out. */
  kind?: 'total' | 'level' | 'rest'
}

export interface ReportLayout {
  columns: StatReportColumn[]
  rows: RowLayout[]
}

/**
 * Receives the staff because some layouts depend on the data: `groupedBy` makes a row per value
 * found, and `professionalTitles` assigns people to groups. The others ignore the argument.
 */
export type Layout = (staff: readonly StaffMember[]) => ReportLayout
type Category = (typeof POST_CATEGORIES)[number]

/**
 * Taken by position, skipping the first category, so reordering `POST_CATEGORIES` would change
 * which reports these feed.
 */
const [, PROFESSIONALS, WORKERS] = POST_CATEGORIES

const STAT_BASIC_COLUMNS = Object.entries({
  合计: 70,
  男: 60,
  女: 60,
  汉族: 70,
  少数民族: 80,
  党员: 70,
  非党员: 70,
}).map(([key, width]) => column(key, width))

/**
 * The keys must match the column rules in `selection.ts`, where a key without a rule counts
 * everybody. Only the label may differ freely, as with 党员 shown as 中共党员.
 */
const STAT_PROFILE_COLUMNS = [
  column('合计', 60),
  column('女', 50),
  column('少数民族', 75),
  column('党员', 75, '中共党员'),
  ...Object.keys(EDUCATION_BUCKETS).map((key) => column(key, key === '高中及以下' ? 85 : 55)),
  ...AGE_BUCKETS.map(([key, [low, high]]) =>
    column(key, low === null ? 75 : high === null ? 65 : 60),
  ),
]

const EVERYBODY: RowLayout = {
  label: '总计',
  indent: 0,
  filter: [],
  filterDesc: `来源：${STAT_SOURCE_TABLE} 在职记录`,
  kind: 'total',
}

/**
 * The order decides: 中学高级教师 contains both 教师 and 高级 and goes to the first group, so it is not seen
 * under 高级职称.
 */
const TITLE_GROUPS: readonly [label: string, keywords: string[]][] = [
  ['中小学教师', ['教师', '中小学', '中学', '小学', '幼儿园']],
  ['高级职称', ['高级', '副高', '正高']],
  ['中级职称', ['一级', '中级']],
  ['初级职称', ['二级', '三级', '初级']],
]

export const staffBasics: Layout = () => ({
  columns: STAT_PROFILE_COLUMNS,
  rows: [
    EVERYBODY,
    ...POST_CATEGORIES.flatMap((category) => [categoryRow(category), ...levelRows(category, 2)]),
    restRow('其他/未识别', [inCategory('其他')], '职级为空或无法识别'),
  ],
})

/**
 * Spreads the levels over columns such as 管理8, with `short + level` as the key, the same form the
 * column rules use. The row 教育 has no conditions and therefore repeats the total.
 */
export const classification: Layout = () => ({
  columns: [
    column('合计', 60),
    ...POST_CATEGORIES.flatMap(({ short, levels }) =>
      levelsUpTo(levels).map((level) => column(short + level, 78, short + levelLabel(level))),
    ),
  ],
  rows: [EVERYBODY, row('教育', [], '教育行业，人事信息全体人员')],
})

/** Each person stands in the first group that fits, and with one row only. */
export const professionalTitles: Layout = (staff) => {
  const total = categoryTotal(PROFESSIONALS)
  const members = selectStaff(staff, total.filter)
  const taken = new Set<unknown>()
  // Falls back from identity number to name, and finally to the row object itself, so that rows
  // with neither are still told apart.
  const personOf = ({ row }: StaffMember) => textOf(row, '身份证号码') || textOf(row, '姓名') || row
  // Being first in line for a group can't be expressed as a condition on one person, so the result
  // is stored as a list of ids. The rows therefore need an `id`, and the filter fits only the
  // staff it was made from. An empty list matches nobody.
  const only = (chosen: StaffMember[]): StatFilterCondition[] => [
    ...total.filter,
    { field: 'id', op: 'eq', values: chosen.map(({ row }) => String(row.id)) },
  ]

  const groups = TITLE_GROUPS.map(([label, keywords]) => {
    const chosen: StaffMember[] = []
    for (const member of members) {
      const title = textOf(member.row, '职称')
      // Skips a person already placed, even by an earlier row in the same group. With the same
      // identity number in two rows, the second is in the total but in no group.
      if (taken.has(personOf(member)) || !keywords.some((word) => title.includes(word))) continue
      taken.add(personOf(member))
      chosen.push(member)
    }
    return row(label, only(chosen), `专业技术人员，职称包含：${keywords.join('、')}`)
  })
  // Has to come after the groups, which fill `taken`. Repeated rows of a placed person are left
  // out here too.
  const others = only(members.filter((member) => !taken.has(personOf(member))))
  return {
    columns: STAT_PROFILE_COLUMNS,
    rows: [total, ...groups, restRow('其他/未识别', others, '专业技术人员中未归入上述职称类别')],
  }
}

export const positions: Layout = () => ({
  columns: [column('合计', 85, '实有人数'), column('教育', 85, '教育行业')],
  rows: [
    EVERYBODY,
    ...POST_CATEGORIES.flatMap((category) => [
      { ...categoryRow(category), label: `${category.name} 小计` },
      ...levelRows(category, 2),
    ]),
  ],
})

export const skilledWorkers: Layout = () => ({
  columns: STAT_PROFILE_COLUMNS,
  rows: [categoryTotal(WORKERS), ...levelRows(WORKERS, 1)],
})

/**
 * Has no total row and looks at titles across all post categories.
 */
export const seniorTitles: Layout = () => ({
  columns: [column('合计', 80)],
  rows: ['正高', '副高'].map((title) => ({
    label: `${title}职称`,
    indent: 0,
    filter: [{ field: '职称', op: 'computed', computedKind: 'seniorTitle', values: [title] }],
    filterDesc: `职称识别为${title}`,
  })),
})

/** The largest group first. */
export function groupedBy(field: string): Layout {
  return (staff) => {
    // Groups by the same normalized text that an `eq` condition compares, so each key finds its
    // own group again: 专技10级 and 专技十级 become one row.
    const groups = Map.groupBy(staff, ({ row }) => normalizeStatFieldValue(field, row[field]))
    // The people with an empty value are covered by the rest row below; left in, they would appear
    // two times.
    groups.delete('')
    // The sort is stable, so groups of equal size keep the order in which their values first
    // occur.
    const keys = [...groups].sort(([, a], [, b]) => b.length - a.length).map(([key]) => key)
    return {
      columns: STAT_BASIC_COLUMNS,
      rows: [
        EVERYBODY,
        ...keys.map((key) => row(key, [{ field, op: 'eq', values: [key] }], `${field} = ${key}`)),
        restRow('（未填）', [{ field, op: 'is_null' }], `${field}为空`),
      ],
    }
  }
}

/**
 * The ranges test the number derived from the field, and the rest row asks whether that number is
 * missing. A birth date of 不详 thus counts as 出生日期未填 although the field holds text.
 */
export function inRanges(field: string, computedKind: StatRangeKind, buckets: Buckets): Layout {
  return () => ({
    columns: STAT_BASIC_COLUMNS,
    rows: [
      EVERYBODY,
      ...buckets.map(([key, computedRange]) =>
        row(key, [{ field, op: 'computed', computedKind, computedRange }], `${field}：${key}`),
      ),
      restRow(`${field}未填`, [{ field, op: 'is_null' }], `${field}为空`),
    ],
  })
}

/**
 * The overrides must follow the spread. `kind: 'total'` makes this row supply the report's
 * `dataCount`.
 */
function categoryTotal(category: Category): RowLayout {
  return { ...categoryRow(category), label: '总计', indent: 0, kind: 'total' }
}

function categoryRow({ name }: Category): RowLayout {
  return row(name, [inCategory(name)], `职级识别为${name}`)
}

/**
 * Level numbers repeat across categories, so each row also requires the category: 管理八级 must not
 * pick up 专技八级. The level travels as text because filter values are strings.
 */
function levelRows({ name, levels }: Category, indent: number): RowLayout[] {
  return levelsUpTo(levels).map((level) => ({
    label: levelLabel(level),
    indent,
    filter: [
      inCategory(name),
      { field: '职级', op: 'computed', computedKind: 'postLevel', values: [String(level)] },
    ],
    filterDesc: name + levelLabel(level),
    kind: 'level',
  }))
}

function inCategory(category: PostCategory): StatFilterCondition {
  return { field: '职级', op: 'computed', computedKind: 'postCategory', values: [category] }
}

function row(label: string, filter: StatFilterCondition[], filterDesc: string): RowLayout {
  return { label, indent: 1, filter, filterDesc }
}

/**
 * For people no other row takes; the kind makes the row vanish when there are none.
 */
function restRow(label: string, filter: StatFilterCondition[], filterDesc: string): RowLayout {
  return { ...row(label, filter, filterDesc), kind: 'rest' }
}

function column(key: string, width: number, label = key): StatReportColumn {
  return { key, label, width }
}
