import { payrollPeriodKey, readExactPeriod } from '../periods.ts'
import { toTrimmedText } from '../text.ts'

/** The month key of 202503, 2025-3, 2025年3月 or a date serial; else the empty text. */
export function parseYearMonth(value: unknown): string {
  const text = toTrimmedText(value)
  const written = text.match(/^(\d{4})(\d{2})$/) ?? text.match(/(\d{4})\s*[-/年.]\s*(\d{1,2})/)
  if (written) {
    const period = readExactPeriod(written[1], written[2])
    return period ? payrollPeriodKey(period) : ''
  }
  const serial = Number(text)
  if (!(serial > 20_000 && serial < 80_000)) return ''
  return new Date(Date.UTC(1899, 11, 30 + serial)).toISOString().slice(0, 7)
}
