/*
 * Checks the periods found in the declaration and the tax file against the payroll month, and
 * words them for the user. Validation throws at the first problem, while the description only
 * builds messages and throws nothing itself. Both rest on the same range tests and the same
 * formatting, so errors and messages show periods alike.
 */
import { distinct } from '../../lists.ts'
import {
  formatMonthKeyZh,
  formatPeriodZh,
  type Period,
  payrollPeriodKey,
  previousPayrollPeriod,
} from '../../periods.ts'
import type {
  ParsedSocialSecurityFile,
  ParsedTaxFile,
  SourcePeriodInspection,
  SourcePeriodRange,
} from './sources.ts'

type MonthRange = Pick<SourcePeriodRange, 'startMonth' | 'endMonth'>

/** The declaration must contain the month; the tax file must be of the month before. */
export function validateMonthlyPayrollSourcePeriods(
  period: Period,
  socialSecurity?: ParsedSocialSecurityFile,
  tax?: ParsedTaxFile,
) {
  // A file that is not given passes unchecked. If both are wrong, the declaration's error is the
  // one reported.
  if (socialSecurity) validateDeclarationPeriods(period, socialSecurity)
  if (tax) validateTaxPeriods(period, tax)
}

export function describeSourcePeriods(
  period: Period,
  socialSecurity?: ParsedSocialSecurityFile,
  tax?: ParsedTaxFile,
): SourcePeriodInspection {
  const inspection: SourcePeriodInspection = {}
  if (socialSecurity) {
    const month = payrollPeriodKey(period)
    // The message below says that the month is included without testing it, so validation has to
    // come first.
    const others = socialSecurity.periods.filter((range) => !rangeIncludesMonth(range, month))
    const addition = others.length ? `，另含补缴/调整所属期 ${listRanges(others)}` : ''
    inspection.socialSecurity = {
      periods: formatPeriodRanges(socialSecurity.periods),
      message: `已检测到社保所属期：包含${formatPeriodZh(period)}${addition}`,
    }
  }
  if (tax) {
    const previous = formatPeriodZh(previousPayrollPeriod(period))
    inspection.tax = {
      periods: formatPeriodRanges(tax.periods),
      message: `已检测到个税所属期：${listRanges(tax.periods)}（本月应申报${previous}个税）`,
    }
  }
  return inspection
}

function rangeIncludesMonth({ startMonth, endMonth }: MonthRange, month: string): boolean {
  // Sorting the ends lets a range written from May back to March still include April.
  const [first, last] = [startMonth, endMonth].sort()
  return first <= month && month <= last
}

/**
 * Both ends must match: January to February is not exactly February.
 */
export function rangeIsExactlyMonth({ startMonth, endMonth }: MonthRange, month: string): boolean {
  return startMonth === month && endMonth === month
}

function formatPeriodRange({ startMonth, endMonth }: MonthRange): string {
  // Equal ends collapse, so a single month is shown once, without "至".
  return distinct([startMonth, endMonth]).map(formatMonthKeyZh).join('至')
}

function formatPeriodRanges(ranges: readonly MonthRange[]): string[] {
  // A sorted copy, because the parsed file's own list must keep its order.
  return ranges
    .toSorted(
      (a, b) => a.startMonth.localeCompare(b.startMonth) || a.endMonth.localeCompare(b.endMonth),
    )
    .map(formatPeriodRange)
}

function validateDeclarationPeriods(period: Period, { periods }: ParsedSocialSecurityFile) {
  // An empty list would also fail the next check, but with a message that has no periods to show.
  if (!periods.length)
    throw new Error(
      '社保文件未识别到“费款所属期起/止”，无法确认是否包含本月，请更换为含所属期列的社保未申报汇总。',
    )
  if (!periods.some((range) => rangeIncludesMonth(range, payrollPeriodKey(period))))
    throw new Error(
      `社保文件必须包含${formatPeriodZh(period)}。当前检测到：${listRanges(periods)}，请更换文件。`,
    )
}

function validateTaxPeriods(period: Period, { periods, invalidPeriodRows }: ParsedTaxFile) {
  // Comes before the period checks, as valid rows could otherwise hide those without a period. At
  // most three rows are named.
  if (invalidPeriodRows.length) {
    const rows = invalidPeriodRows
      .slice(0, 3)
      .map(({ rowNumber, name }) => `第${rowNumber}行${name && `（${name}）`}`)
    throw new Error(
      `个税文件有税额记录缺少有效的税款所属期：${rows.join('、')}。请补全所属期后重试。`,
    )
  }
  // Needed because `every` is true for an empty list, which would let a file without periods pass.
  if (!periods.length)
    throw new Error(
      '个税文件未识别到“税款所属期起/止”，无法确认是否为上月个税，请更换为含所属期列的个税计算表。',
    )
  const previous = previousPayrollPeriod(period)
  // For March each range must be February alone; one further month fails the whole file.
  if (!periods.every((range) => rangeIsExactlyMonth(range, payrollPeriodKey(previous))))
    throw new Error(
      `个税文件税款所属期应为${formatPeriodZh(previous)}（${formatPeriodZh(period)}申报上月个税）。当前检测到：${listRanges(periods)}，请更换文件。`,
    )
}

function listRanges(ranges: readonly MonthRange[]) {
  return formatPeriodRanges(ranges).join('、')
}
