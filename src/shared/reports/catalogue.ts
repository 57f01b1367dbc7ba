/*
 * Lists the available reports and turns one of them into counted rows. Each entry pairs a fixed id
 * and texts with a layout function. `buildStatReport` looks up the entry, lets the layout produce
 * columns and rows for the given staff, and fills every cell by applying first the row's filter,
 * then the column's rule. The row filters stay in the result, so the people behind a cell can be
 * selected again later.
 */
import {
  classification,
  groupedBy,
  inRanges,
  type Layout,
  positions,
  professionalTitles,
  seniorTitles,
  skilledWorkers,
  staffBasics,
} from './layouts.ts'
import { AGE_BUCKETS, countedInColumn, selectStaff, YEARS_BUCKETS } from './selection.ts'
import type { StaffMember } from './staff.ts'
import {
  STAT_SOURCE_TABLE,
  type StatReportDefinition,
  type StatReportResult,
  type StatReportRow,
} from './statistics.ts'

type Entry = [id: string, name: string, description: string, layout: Layout]

/**
 * Built while the module loads, so `groupReport` has to remain a hoisted function declaration. Ids
 * must be unique across both categories, since the lookup ignores the category and takes the first
 * match.
 */
const CATALOGUE: Record<StatReportDefinition['category'], Entry[]> = {
  政府样表: [
    [
      'gov-2-staff-basic',
      '表(2) 事业单位工作人员基本情况',
      '按岗位类别、职级、学历、年龄、党员、性别、民族统计',
      staffBasics,
    ],
    [
      'gov-3-classification',
      '表(3) 事业单位工作人员分类情况',
      '按管理、专技、工勤各岗位等级横向展开',
      classification,
    ],
    ['gov-5-tech', '表(5) 专业技术人员分类情况', '专业技术人员按职称类别统计', professionalTitles],
    ['gov-8-position', '表(8) 岗位设置实施情况', '按岗位类别和等级统计实有人数', positions],
    [
      'gov-1201-skilled',
      '表(1201) 机关工勤技能人员基本情况',
      '工勤技能人员按等级、学历、年龄统计',
      skilledWorkers,
    ],
    [
      'gov-1208-senior-title',
      '表(1208) 取得高级职称工作人员情况',
      '正高、副高职称人数统计',
      seniorTitles,
    ],
  ],
  自由统计: [
    groupReport('by-unit', '按单位统计', '单位名称'),
    groupReport('by-post-level', '按职级统计', '职级'),
    groupReport('by-title', '按职称统计', '职称'),
    groupReport('by-salary-grade', '按薪级统计', '薪级'),
    groupReport('by-education', '按学历统计', '最高学历'),
    groupReport('by-political', '按政治面貌统计', '政治面貌'),
    groupReport('by-gender', '按性别统计', '性别'),
    groupReport('by-ethnic', '按民族统计', '民族'),
    [
      'by-age',
      '按年龄段统计',
      '按人事信息中的出生日期推算年龄段',
      inRanges('出生日期', 'age', AGE_BUCKETS),
    ],
    [
      'by-tenure',
      '按工龄段统计',
      '按人事信息中的工龄分段',
      inRanges('工龄', 'tenure', YEARS_BUCKETS),
    ],
    [
      'by-township-years',
      '按乡镇工作年限统计',
      '按人事信息中的乡镇工作年限分段',
      inRanges('乡镇工作年限', 'townshipYears', YEARS_BUCKETS),
    ],
  ],
}

/**
 * Leaves the layout functions out, so the list is plain data. The categories are named here to fix
 * their order.
 */
export const STAT_REPORTS: readonly StatReportDefinition[] = (
  ['政府样表', '自由统计'] as const
).flatMap((category) =>
  CATALOGUE[category].map(([id, name, description]) => ({
    id,
    name,
    category,
    description,
    sourceTable: STAT_SOURCE_TABLE,
  })),
)

/** Without `staff` there is no 人事信息 to count, and the report says so. */
export function buildStatReport(
  id: string,
  staff: readonly StaffMember[] | undefined,
  generatedAt: string,
): StatReportResult {
  const entry = Object.values(CATALOGUE)
    .flat()
    .find(([entryId]) => entryId === id)
  if (!entry) throw new Error(`未知统计报表：${id}`)
  const [, name, , layout] = entry
  // An empty list is not the same as a missing one: `[]` gives a normal report with zeros,
  // `undefined` gives the hint.
  return { id, name, generatedAt, ...(staff ? countStaff(layout, staff) : missingTableHint()) }
}

function countStaff(layout: Layout, staff: readonly StaffMember[]) {
  const { columns, rows } = layout(staff)
  // `kind` is consumed here and does not reach the result; the remaining row properties are passed
  // on.
  const counted = rows.flatMap(({ kind, ...row }): StatReportRow[] => {
    const people = selectStaff(staff, row.filter)
    // Must look at the people selected by the row, not at single columns, so a rest row with
    // anybody in it stays.
    if (kind === 'rest' && !people.length) return []
    // A column narrows the people already selected for the row, in the same two steps that
    // `drillStaff` takes.
    const values = Object.fromEntries(
      columns.map(({ key }) => [key, countedInColumn(people, key).length]),
    )
    return [
      {
        ...row,
        values,
        isTotal: kind === 'total',
        isSectionHeader: kind === 'level' && !people.length,
      },
    ]
  })
  // A total row may cover one category only, and then `dataCount` is the size of that category. A
  // layout without a total, such as `seniorTitles`, falls back to the whole staff.
  const total = counted.find(({ isTotal }) => isTotal)
  return { columns, rows: counted, dataCount: Number(total?.values.合计 ?? staff.length) }
}

/**
 * Shaped like a normal report with one column and one row, so the hint can be shown in the same
 * table; `dataCount` is 0.
 */
function missingTableHint() {
  const row: StatReportRow = {
    label: `请先建立或导入「${STAT_SOURCE_TABLE}」`,
    indent: 0,
    isTotal: false,
    isSectionHeader: true,
    values: { 提示: '统计报表只读取人事信息主表' },
    filter: [],
  }
  return { columns: [{ key: '提示', label: '提示', width: 240 }], rows: [row], dataCount: 0 }
}

function groupReport(id: string, name: string, field: string): Entry {
  return [id, name, `按人事信息中的${field}分组`, groupedBy(field)]
}
