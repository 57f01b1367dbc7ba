/*
 * Turns whatever a form field or a register cell holds into a plain year, month and day, then
 * checks that day and writes it as text such as 2025-03-05. Reading and judging are separate: a
 * value is first parsed without regard to whether the day exists, and the checks then run in a
 * fixed order, so the first failing one supplies the reason and message. The current day comes in
 * from the caller, which keeps the outcome independent of the clock.
 */
import { formatLocalDate } from '../dates.ts'
import { toTrimmedText } from '../text.ts'

export interface DayParts {
  year: number
  month: number
  day: number
}

type DateRefusal = 'empty' | 'unrecognized' | 'invalid-calendar' | 'too-old' | 'future'
export type InvoiceDateCheck =
  { ok: true; value: string } | { ok: false; reason: DateRefusal; message: string }

const WRITTEN_DATE = /^(\d{4})\s*[-/.年]\s*(\d{1,2})\s*[-/.月]\s*(\d{1,2})\s*日?$/
/**
 * Counted from 30 December 1899, this is 31 December 9999.
 */
const LAST_SERIAL_DATE = 2958465

/** The one rule for an invoice date, whether typed into a form or read from a register. */
export function validateInvoiceDate(value: unknown, today: Date): InvoiceDateCheck {
  const text = toTrimmedText(value)
  if (!text) return refuse('empty', '请填写开票日期（8 位数字，如 20260915）')
  const parts = parseInvoiceDateCell(value)
  if (!parts) return refuse('unrecognized', '开票日期认不出来，请填 8 位数字，如 20260915')
  if (!isCalendarDay(parts))
    return refuse('invalid-calendar', `开票日期 ${text} 不是一个真实存在的日期`)
  if (parts.year < 2000)
    return refuse('too-old', `开票日期 ${parts.year} 年过早，请确认是否敲错年份`)
  const date = formatDay(parts)
  // Comparing text orders days correctly only because both sides are year first and zero-padded.
  // Today itself passes.
  if (date > formatLocalDate(today))
    return refuse('future', `开票日期 ${date} 晚于今天，请确认是否敲错`)
  return { ok: true, value: date }
}

/** The date as 2025-03-05 when the rule accepts it. */
export function coerceInvoiceDate(value: unknown, today: Date): string | undefined {
  const check = validateInvoiceDate(value, today)
  return check.ok ? check.value : undefined
}

function parseInvoiceDateCell(value: unknown): DayParts | undefined {
  if (value instanceof Date)
    return Number.isNaN(value.getTime())
      ? undefined
      : { year: value.getFullYear(), month: value.getMonth() + 1, day: value.getDate() }
  if (typeof value === 'number')
    return value >= 19000101 && value <= 99991231
      ? parseInvoiceDateCell(String(Math.trunc(value)))
      : dayOfSerial(value)
  const text = toTrimmedText(value)
  if (/^\d{1,5}$/.test(text)) return dayOfSerial(Number(text))
  const match = /^(\d{4})(\d\d)(\d\d)$/.exec(text) ?? WRITTEN_DATE.exec(text)
  return match ? dayOfMatch(match) : undefined
}

/** For a pattern whose three groups are year, month and day. */
export function dayOfMatch([, year, month, day]: RegExpMatchArray): DayParts {
  return { year: Number(year), month: Number(month), day: Number(day) }
}

export function isCalendarDay({ year, month, day }: DayParts): boolean {
  // Day 0 of the following month is the last day of this one, as `month` counts from 1 here but
  // from 0 in Date.UTC. For 2024 and 2 it gives 29.
  const daysOfMonth = new Date(Date.UTC(year, month, 0)).getUTCDate()
  return month >= 1 && month <= 12 && day >= 1 && day <= daysOfMonth
}

export function formatDay({ year, month, day }: DayParts): string {
  return [year, month, day].map((part) => String(part).padStart(2, '0')).join('-')
}

/** Spreadsheets count days from 30 December 1899. */
function dayOfSerial(serial: number): DayParts | undefined {
  // Written as a negation so that NaN is refused too.
  if (!(serial > 0 && serial <= LAST_SERIAL_DATE)) return undefined
  const date = new Date(Date.UTC(1899, 11, 30 + Math.round(serial)))
  return { year: date.getUTCFullYear(), month: date.getUTCMonth() + 1, day: date.getUTCDate() }
}

function refuse(reason: DateRefusal, message: string): InvoiceDateCheck {
  return { ok: false, reason, message }
}
