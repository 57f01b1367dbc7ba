/** The retirees whose housing subsidy differs from last month's, as sheets for the portal. */

import {
  RETIRED_CATEGORIES,
  type RetiredCategory,
  type RetiredHousingDiff,
  type RetiredSalaryRow,
  resolveRetiredCategory,
} from '../../adjustments/retired-housing.ts'
import { distinct } from '../../lists.ts'
import { sameCents } from '../../money.ts'
import { toTrimmedText } from '../../text.ts'
import { RETIREE_ALLOWANCE_REMARKS } from '../../worksheets/salary.ts'
import type { UploadedSalaryRow } from '../runs/uploads.ts'
import { idCardBatchKey } from '../tables/salary-people.ts'
import { buildSalaryCategoryLookupSheet } from './backpay.ts'
import {
  type ChangeFileContext,
  type ChangeImportFiles,
  previousMonthLabel,
  warnAbout,
  withoutChangeFiles,
} from './change-files.ts'
import type { ImportWorkbookSheet, ReportRow } from './report.ts'
import { lookupSheet } from './salary-import.ts'

/**
 * A change may also carry `uploaded`, which a comparison of two months doesn't bring;
 * `withUploadedHousing` adds such entries later.
 */
type Diff = RetiredHousingDiff<RetiredSalaryRow> & { changes: Change[] }

interface Change {
  row: RetiredSalaryRow
  previous: number
  current: number
  /** Set where only an upload of this month has brought another amount to the portal. */
  uploaded?: number
}

/**
 * The number of distinct batch codes decides what becomes of a category: none means it has no
 * changes, one gets a sheet, and more than one gets only a warning.
 */
interface Group {
  category: RetiredCategory
  changes: Change[]
  batchCodes: string[]
}

const SUBJECT = '退休房补变动'

/**
 * `buildCategorySheet` fills these by position. Its cells end at 住房补贴, the thirteenth title, and
 * the seven after it stay blank, so a title moved here must be moved there too.
 */
const HEADERS = [
  '单位编码',
  '单位名称',
  '工资类别编码',
  '工资类别名称',
  '业务年度',
  '月份',
  '姓名',
  '证件号码',
  '工资批次编码',
  '工资批次名称',
  '内设部门编码',
  '内设部门名称',
  '住房补贴',
  '补发工资',
  '其他一',
  '应发工资小计',
  '代扣工资',
  '实发合计',
  '备注一',
  '备注',
]

/** The file also goes for those whose amount is last month's again, once another was uploaded. */
export function withUploadedHousing(
  diff: Diff,
  current: readonly RetiredSalaryRow[],
  uploads: readonly UploadedSalaryRow[],
): Diff {
  // Rows are told apart by reference, so `current` must hold the very objects that the diff refers
  // to. A copied row would not be recognised and could be listed a second time.
  const changed = new Set(diff.changes.map(({ row }) => row))
  const ofBatch = Map.groupBy(
    uploads.filter(({ kind }) => kind === 'retired-salary'),
    ({ idCard, batchCode }) => idCardBatchKey(idCard, batchCode),
  )
  // Takes the last upload of the same person and batch that differs in cents, even if a later one
  // agrees. With 600 now and uploads of 500 and then 600, `uploaded` is 500 and the row goes out
  // again.
  const corrections = current.flatMap((row): Change[] => {
    const { housing } = row
    if (housing.state !== 'value' || changed.has(row)) return []
    const uploaded = ofBatch
      .get(idCardBatchKey(row.idCard, batchCodeOf(row)))
      ?.findLast(({ amounts }) => !sameCents(amounts.住房补贴, housing.value))?.amounts.住房补贴
    if (uploaded === undefined) return []
    // Both months carry the same amount here, so only `uploaded` tells such an entry from a real
    // change.
    return [{ row, previous: housing.value, current: housing.value, uploaded }]
  })
  return { ...diff, changes: [...diff.changes, ...corrections] }
}

/**
 * Groups the changes by category, gathers the warnings and writes only the groups with a single
 * batch. `current` must not be empty once a group is written, because the unit's name is read from
 * its first row.
 */
export function buildRetiredHousingChangeFiles(
  diff: Diff,
  current: readonly RetiredSalaryRow[],
  context: ChangeFileContext,
): ChangeImportFiles {
  const previousMonth = previousMonthLabel(context.period)
  const { baselineMissing } = diff
  // This comes before the look at the changes, since without last month's figures an empty list
  // would pass for "nothing changed".
  if (baselineMissing) {
    const warning = `${SUBJECT}：历史工资中没有 ${previousMonth} 的封存，无法判断住房补贴是否变化，本次回传尚未完成，请人工核实（不是"无变化"）`
    return { ...withoutChangeFiles([warning]), baselineMissing }
  }

  const groups = groupByCategory(diff.changes)
  const warnings = listWarnings(diff, groups, previousMonth)
  const written = groups.filter(({ batchCodes }) => batchCodes.length === 1)
  // The warnings still go back when no sheet can be written, so that the reader learns why.
  if (!written.length) return { ...withoutChangeFiles(warnings), baselineMissing }
  return {
    workbookSheets: [
      ...written.map((group) => buildCategorySheet(group, context)),
      lookupSheet('单位', [toTrimmedText(current[0].raw.单位名称) || context.unit.unitFullName]),
      buildSalaryCategoryLookupSheet(),
      lookupSheet('工资批次', ['工资', '数币']),
      lookupSheet('备注一', RETIREE_ALLOWANCE_REMARKS),
    ],
    reportSheet: {
      name: SUBJECT,
      columns: [
        '序号',
        '姓名',
        '证件号码',
        '工资类别',
        `${previousMonth}住房补贴`,
        '本月住房补贴',
        '说明',
      ],
      rows: written.flatMap(reportRowsOf).map((row, index) => [index + 1, ...row]),
    },
    warnings,
    baselineMissing,
  }
}

/**
 * Compares categories by reference, so `categoryOf` has to return the entries of
 * `RETIRED_CATEGORIES` themselves. A row without a category lands in no group, and `listWarnings`
 * names it instead.
 */
function groupByCategory(changes: readonly Change[]): Group[] {
  return RETIRED_CATEGORIES.map((category) => {
    const own = changes.filter(({ row }) => categoryOf(row) === category)
    const batchCodes = distinct(own.map(({ row }) => batchCodeOf(row)))
    return { category, changes: own, batchCodes }
  })
}

function listWarnings(diff: Diff, groups: Group[], previousMonth: string) {
  return [
    ...warnAbout(SUBJECT, diff.invalidCurrent, '的住房补贴为空或无法识别，未生成变动行，请核实'),
    ...warnAbout(
      SUBJECT,
      diff.unresolvedPrevious,
      `在 ${previousMonth} 封存中记录不唯一或金额无法识别，无法比较，请人工核实`,
    ),
    ...warnAbout(
      SUBJECT,
      diff.changes.map(({ row }) => row).filter((row) => !categoryOf(row)),
      '的工资类别无法识别为行政/事业退休或离休，未生成变动行，请人工处理',
    ),
    ...groups
      .filter(({ batchCodes }) => batchCodes.length > 1)
      .map(
        ({ category, batchCodes }) =>
          `${SUBJECT}：${category.name}（${category.code}）的变动人员分属 ${batchCodes.join('、')} 多个工资批次，无法确定目标批次，未生成该类别文件，请人工处理`,
      ),
  ]
}

function buildCategorySheet(
  { category, changes }: Group,
  { period, unit }: ChangeFileContext,
): ImportWorkbookSheet {
  const rows = changes.map(({ row, current }) => {
    const textOf = (field: string) => toTrimmedText(row.raw[field])
    const cells = [
      textOf('单位编码') || unit.unitImportCode,
      textOf('单位名称') || unit.unitFullName,
      category.code,
      category.name,
      period.year,
      period.month,
      row.name,
      row.idCard,
      batchCodeOf(row),
      textOf('工资批次名称') || '工资',
      textOf('内设部门编码'),
      textOf('内设部门名称'),
      current,
    ]
    // Walking the titles rather than the cells gives each row the full width, with blanks after
    // the amount.
    return HEADERS.map((_, column) => cells[column] ?? '')
  })
  return { name: category.code, aoa: [[...HEADERS], ...rows] }
}

function reportRowsOf({ category, changes }: Group): ReportRow[] {
  return changes.map(({ row, previous, current, uploaded }) => {
    // An entry with `uploaded` must be caught first: its two amounts are equal, and `remarkOf`
    // would call it an adjustment.
    const remark =
      uploaded === undefined ? remarkOf(previous, current) : `更正本月上传过的 ${uploaded}`
    return [row.name, row.idCard, category.name, previous, current, remark]
  })
}

/**
 * Zero now is asked first, so 500 to 0 is 清零, 0 to 500 is 首次核定或新增 and 500 to 600 is 调整.
 */
function remarkOf(previous: number, current: number) {
  if (current === 0) return '清零'
  return previous === 0 ? '首次核定或新增' : '调整'
}

/** As the file names it. */
function batchCodeOf({ batchCode }: RetiredSalaryRow) {
  // The upload lookup, the grouping and the written cell share this fallback, so a row without a
  // code is the same batch in all three.
  return batchCode || '001'
}

function categoryOf({ categoryCode, categoryName }: RetiredSalaryRow) {
  return resolveRetiredCategory(categoryCode, categoryName)
}
