/** A retiree's new housing subsidy: a fifth of last December's subsidy plus the basic pension. */

import { sameCents } from '../../money.ts'
import { toTrimmedText } from '../../text.ts'
import {
  type HousingAmountCell,
  parseHousingAmountCell,
  type RetiredHousingRow,
} from '../retired-housing.ts'
import { type Change, groupByIdCard, type NamedPerson } from './changes.ts'

export interface PensionExport {
  /** As 2025-01; empty when the file has no column for it. */
  period: string
  /**
   * One cell for each row of the person in that month, so that the comparison can notice several.
   */
  people: Map<string, { name: string; pensions: HousingAmountCell[] }>
}

export interface RetireeHousingChange extends Change, NamedPerson {
  previousDecember: number
  pension: number
  current: number
  target: number
}

export interface RetireeHousingPreview {
  filePath: string
  fileName: string
  basePeriod: string
  pensionPeriod: string
  changes: RetireeHousingChange[]
  /**
   * People whose target equals the current amount to the cent.
   */
  unchanged: number
  skipped: (NamedPerson & { reason: string })[]
  pensionOnly: NamedPerson[]
}

export interface RetireeHousingApplyResult {
  updatedRows: number
  /** Empty when the calculation list could not be written. */
  detailPath: string
  messages: string[]
}

type FileRow = Record<string, unknown>

const BASIC_PENSION = '基本养老金'

/** Keeps the basic pensions of the file's latest month. */
export function parsePensionExport(fileRows: readonly FileRow[]): PensionExport {
  // Headers lose blanks and asterisks, so that a marked header such as "* 证件号码" is found under its
  // plain name.
  let rows = fileRows.map(
    (row): FileRow =>
      Object.fromEntries(
        Object.entries(row).map(([header, cell]) => [header.replace(/[\s*＊]/g, ''), cell]),
      ),
  )
  // Reads `rows` at the time of the call, so after the filter below it sees only the rows that are
  // left.
  const hasColumn = (header: string) => rows.some((row) => header in row)
  if (!rows.some((row) => toTrimmedText(row.证件号码) && toTrimmedText(row.待遇标准)))
    throw new Error('这个文件不像人员明细导出：没有读到「证件号码」「待遇标准」列，无法调整房补。')

  // Without this column, every row is taken for a basic pension.
  if (hasColumn('待遇类别'))
    rows = rows.filter((row) => toTrimmedText(row.待遇类别) === BASIC_PENSION)
  if (!rows.length)
    throw new Error(`人员明细导出中没有待遇类别为「${BASIC_PENSION}」的行，无法调整房补。`)

  // Periods have the form 2025-03, so sorting as text is sorting by time. An empty one sorts first
  // and wins only if no row has a readable month; otherwise rows without a month drop out below.
  const period = rows.map(periodOf).sort().at(-1) ?? ''
  // An unreadable month is an error only if the file has such a column. With none, the period
  // stays empty and all rows match it.
  if (!period && (hasColumn('费款所属期') || hasColumn('费款所属期起')))
    throw new Error('人员明细导出的费款所属期无法识别，无法确定养老金月份。')
  const people: PensionExport['people'] = new Map()
  // The keys are normalized identity numbers, and rows without one are gone. compareRetireeHousing
  // looks retirees up by their `idCard` as it stands, so that must have the same form.
  for (const [idCard, own] of groupByIdCard(
    rows.filter((row) => periodOf(row) === period),
    '证件号码',
  ))
    people.set(idCard, {
      name: toTrimmedText(own[0].姓名),
      pensions: own.map((row) => parseHousingAmountCell(row.待遇标准)),
    })
  return { period, people }
}

/** Each difference comes with the retiree it is about. Whatever is doubtful is skipped, with why. */
export function compareRetireeHousing<Retiree extends RetiredHousingRow>(
  retirees: readonly Retiree[],
  december: readonly RetiredHousingRow[],
  { people }: PensionExport,
) {
  // Grouping keeps several records of one person together, so that they are refused instead of one
  // hiding another.
  const current = Map.groupBy(retirees, ({ idCard }) => idCard)
  const previous = Map.groupBy(december, ({ idCard }) => idCard)
  const differences: { change: RetireeHousingChange; retiree: Retiree }[] = []
  const skipped: RetireeHousingPreview['skipped'] = []

  for (const [idCard, rows] of current) {
    const [retiree] = rows
    const { name } = retiree
    const amounts = decideRetiredHousingAllowance(
      rows.map(({ housing }) => housing),
      previous.get(idCard)?.map(({ housing }) => housing),
      people.get(idCard)?.pensions,
    )
    // A text is the reason for skipping, an object the amounts. Comparing by cents keeps
    // floating-point noise from becoming a change.
    if (typeof amounts === 'string') skipped.push({ idCard, name, reason: amounts })
    else if (!sameCents(amounts.current, amounts.target)) {
      const flag = amounts.target < amounts.current ? 'decrease' : 'normal'
      differences.push({ retiree, change: { key: idCard, idCard, name, ...amounts, flag } })
    }
  }
  // Each person ends as a difference, as skipped or as neither, so subtraction gives the unchanged
  // ones.
  return {
    differences,
    skipped,
    unchanged: current.size - differences.length - skipped.length,
    pensionOnly: [...people]
      .filter(([idCard]) => !current.has(idCard))
      .map(([idCard, { name }]) => ({ idCard, name })),
  }
}

/** In whole yuan; any fraction counts as one more. */
function housingSubsidyUnits(previous: number, pension: number): number {
  // A fifth of the sum is cents × 2 / 1000. With 1000.10 and 3000.25 that is 400035 × 2 / 1000 =
  // 800.07, so 801. Rounding to whole cents comes first, because a tiny floating-point excess
  // would make Math.ceil add a yuan to an exact result.
  return Math.ceil((Math.round((previous + pension) * 100) * 2) / 1000)
}

/** The amounts, or the reason why there are none. */
function decideRetiredHousingAllowance(
  [current, secondCurrent]: HousingAmountCell[],
  [previous, secondPrevious]: HousingAmountCell[] = [],
  [pension, secondPension]: HousingAmountCell[] = [],
) {
  // Only the first two cells of each list are looked at, as a second one is enough to refuse.
  // `current` is there because each group has at least one row.
  if (secondCurrent) return '退休工资中该人员有多条记录，无法确定写入哪一条，请人工核实'
  // Means that there is no record at all. A record with an empty cell is still an object and is
  // caught by the amount check below.
  if (!previous) return '无上年12月退休记录（可能是新退休或历史缺失），请人工核实'
  if (secondPrevious) return '上年12月有多条退休记录，无法确定基数，请人工核实'
  // amountOf gives 0 for empty and unreadable cells, so this refuses those along with zero and
  // negative amounts.
  if (amountOf(previous) <= 0)
    return `上年12月房补为「${formatHousingAmountCell(previous)}」，基数无效，请人工核实`
  if (!pension) return '人员明细导出中没有该人员本期的基本养老金，保留当前金额'
  if (secondPension) return '该人员本期基本养老金有多条记录，不取第一条也不求和，请人工核实'
  if (amountOf(pension) <= 0)
    return `基本养老金为「${formatHousingAmountCell(pension)}」，无法核算，请人工核实`
  // An empty current subsidy is allowed and counts as 0, so the target then shows as a raise. Only
  // unreadable text stops the calculation.
  if (current.state === 'invalid') return `当前住房补贴「${current.raw}」读不懂，请先更正`
  return {
    previousDecember: amountOf(previous),
    pension: amountOf(pension),
    current: amountOf(current),
    target: housingSubsidyUnits(amountOf(previous), amountOf(pension)),
  }
}

function periodOf(row: FileRow): string {
  const text = toTrimmedText(row.费款所属期) || toTrimmedText(row.费款所属期起)
  // Takes the first year and month in the text, so a range gives its starting month. Both 202501
  // and 2025年1月 become 2025-01.
  const [, year, month] = /(20\d\d)\D*(\d\d?)/.exec(text) ?? []
  return year ? `${year}-${month.padStart(2, '0')}` : ''
}

/**
 * Hides whether a cell was empty, unreadable or truly 0; where that matters, `state` has to be
 * checked as well.
 */
function amountOf(cell: HousingAmountCell): number {
  return cell.state === 'value' ? cell.value : 0
}

function formatHousingAmountCell(cell: HousingAmountCell): string {
  if (cell.state === 'missing') return '空'
  return cell.state === 'invalid' ? cell.raw : String(cell.value)
}
