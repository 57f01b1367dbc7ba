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

export function nextPeriodAfterDate(date: Date): Period {
  return nextPeriod({ year: date.getFullYear(), month: date.getMonth() + 1 })
}

export function formatPeriodZh({ year, month }: Period): string {
  return `${year}年${month}月`
}

function digitsOf(value: unknown) {
  const number = Number(String(value ?? '').replace(/\D/g, ''))
  return Number.isFinite(number) ? number : 0
}
