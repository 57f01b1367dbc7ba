import { toTrimmedText } from './text.ts'

/** One business month; `month` counts from 1 to 12. */
export interface Period {
  year: number
  month: number
}

/** Reads a period from cells such as 2025 and "03月"; nothing when they name no month. */
export function parsePeriodParts(yearValue: unknown, monthValue: unknown): Period | undefined {
  const year = digitsOf(yearValue)
  const month = digitsOf(monthValue)
  return year && month >= 1 && month <= 12 ? { year, month } : undefined
}

/** Takes only plain numbers: "3月" names no month here. */
export function readExactPeriod(yearValue: unknown, monthValue: unknown): Period | undefined {
  const year = Number(toTrimmedText(yearValue))
  const month = Number(toTrimmedText(monthValue))
  const isPeriod =
    Number.isInteger(year) && year >= 1 && Number.isInteger(month) && month >= 1 && month <= 12
  return isPeriod ? { year, month } : undefined
}

/** Negative when `a` is the earlier month, 0 when both are the same. */
export function comparePeriods(a: Period, b: Period): number {
  return a.year - b.year || a.month - b.month
}

export function samePeriod(a: Period, b: Period): boolean {
  return comparePeriods(a, b) === 0
}

export function nextPeriod({ year, month }: Period): Period {
  return month >= 12 ? { year: year + 1, month: 1 } : { year, month: month + 1 }
}

export function previousPayrollPeriod({ year, month }: Period): Period {
  return month <= 1 ? { year: year - 1, month: 12 } : { year, month: month - 1 }
}

/** The local calendar month. */
export function periodOfDate(date: Date): Period {
  return { year: date.getFullYear(), month: date.getMonth() + 1 }
}

export function nextPeriodAfterDate(date: Date): Period {
  return nextPeriod(periodOfDate(date))
}

/** The month key, 2025-03: such keys sort and compare as text. */
export function payrollPeriodKey({ year, month }: Period): string {
  return `${year}-${String(month).padStart(2, '0')}`
}

export function periodOfKey(monthKey: string): Period {
  const [year, month] = monthKey.split('-').map(Number)
  return { year, month }
}

export function formatMonthKeyZh(monthKey: string): string {
  return formatPeriodZh(periodOfKey(monthKey))
}

export function formatPeriodZh({ year, month }: Period): string {
  return `${year}年${month}月`
}

const MONTH_WORDS = '一 二 三 四 五 六 七 八 九 十 十一 十二'.split(' ')
/** Not the month of a day, as in 二月三日, nor the name 五月花 */
const WRITTEN_MONTH =
  /[一二三四五六七八九十]+(?=([-~–—至到、和及][一二三四五六七八九十]+)*\s*月(?!花|份?\s*[\d一二三四五六七八九十]+\s*[日号]))/g

/** 11 for 十一; 0 for a word that is no month. */
export function monthOfWord(word: string): number {
  return MONTH_WORDS.indexOf(word) + 1
}

/** Turns 2025年十一月 into 2025年11月. */
export function withMonthsInDigits(text: string): string {
  return text.replace(WRITTEN_MONTH, (word) => String(monthOfWord(word) || word))
}

export function isMonthKey(value: unknown): value is string {
  return typeof value === 'string' && /^(?!0000)\d{4}-(0[1-9]|1[0-2])$/.test(value)
}

/** 202503 for 2025-03. */
export function sixDigitMonth(monthKey: string): string {
  return monthKey.replace('-', '')
}

export function monthAfter(monthKey: string): string {
  return payrollPeriodKey(nextPeriod(periodOfKey(monthKey)))
}

export function monthBefore(monthKey: string): string {
  return payrollPeriodKey(previousPayrollPeriod(periodOfKey(monthKey)))
}

export function lastDayOf(monthKey: string): number {
  const { year, month } = periodOfKey(monthKey)
  return new Date(year, month, 0).getDate()
}

type ImportFilePeriod =
  | { status: 'no-period' }
  | { status: 'multi-period'; periods: Period[] }
  | { status: 'future'; period: Period; upperBound: Period }
  | { status: 'stale'; period: Period; tableMax: Period }
  | { status: 'ok'; period: Period }

/** Judges the months of a file against those of the table it is to be imported into. */
export function classifyImportFilePeriod(
  filePeriods: Period[],
  tableMax: Period | undefined,
  upperBound: Period,
): ImportFilePeriod {
  const [period, ...others] = filePeriods
  if (!period) return { status: 'no-period' }
  if (others.length) return { status: 'multi-period', periods: filePeriods }
  if (comparePeriods(period, upperBound) > 0) return { status: 'future', period, upperBound }
  if (tableMax && comparePeriods(period, tableMax) < 0) return { status: 'stale', period, tableMax }
  return { status: 'ok', period }
}

function digitsOf(value: unknown) {
  const number = Number(String(value ?? '').replace(/\D/g, ''))
  return Number.isFinite(number) ? number : 0
}
