/** The one rule that checks a correction and works out its amounts, for core and preview alike. */

import { roundCents } from '../money.ts'
import { readNumber } from '../numbers.ts'
import { toTrimmedText } from '../text.ts'
import {
  TRAVEL_FEE_FIELDS,
  type TravelFeeField,
  type TravelFees,
  type TravelLine,
  type TravelRegistration,
} from './registration.ts'

const TRAVEL_MAX_LINES = 50

/**
 * These texts and the head count come from the edit itself; the totals are not among them, because
 * they are worked out from the lines.
 */
type HeadField = 'applicant_name' | 'department' | 'transport' | 'traveler_count' | 'remark'

/**
 * Date, places and purpose must be given, the rest may be left out. Missing days count as 0 and
 * are refused, missing nights follow from the days, a missing rate comes from the base line, and a
 * missing fee is 0.
 */
export type TravelEditLine = Pick<TravelLine, 'travel_date' | (typeof REQUIRED_TEXTS)[number][0]> &
  Partial<Pick<TravelLine, 'days' | 'hotel_nights' | 'allowance_standard' | TravelFeeField>>

export type TravelEdit = Pick<TravelRegistration, HeadField> & { lines: TravelEditLine[] }

/** What is stored as the correction; all else stays as it was received. */
export type TravelEditContent = Pick<
  TravelRegistration,
  HeadField | 'total_days' | 'total_amount' | 'lines'
>

/**
 * The order decides which gap is reported first, and the second member is the label put into the
 * message. The type of an edited line takes its required texts from here too, so a new entry
 * changes both.
 */
const REQUIRED_TEXTS = [
  ['start_place', '起点'],
  ['end_place', '讫点'],
  ['purpose', '事由'],
] as const

/** `base` is the registration before this correction; line ids and missing rates follow position. */
export function normalizeTravelEdit(edit: TravelEdit, base: TravelRegistration): TravelEditContent {
  // An edit that is missing altogether ends here as well, as one without an applicant, so the
  // lines after this can rely on it.
  const applicant = toTrimmedText(edit?.applicant_name)
  if (!applicant) throw new Error('缺少出差人')
  if (!Array.isArray(edit.lines) || !edit.lines.length) throw new Error('至少填写一条出差明细')
  if (edit.lines.length > TRAVEL_MAX_LINES) throw new Error(`出差明细不能超过${TRAVEL_MAX_LINES}条`)

  // An empty entry becomes an empty line, so that it is refused with its line number like any
  // other faulty line.
  const lines = edit.lines.map((line, index) => normalizeLine(line ?? {}, index, base))
  return {
    applicant_name: applicant,
    department: toTrimmedText(edit.department),
    transport: toTrimmedText(edit.transport),
    traveler_count: travelerCountOf(edit),
    remark: toTrimmedText(edit.remark),
    total_days: sumAmounts(lines.map(({ days }) => days)),
    total_amount: sumAmounts(lines.map(({ line_amount }) => line_amount)),
    lines,
  }
}

/**
 * The correction replaces the head fields, both totals and the whole list of lines; all else stays
 * as received. Without a correction the received object itself is returned, not a copy.
 */
export function applyLocalTravelEdit(
  received: TravelRegistration,
  edit?: { edited: TravelEditContent; editedAt: string },
): TravelRegistration {
  if (!edit) return received
  return {
    ...received,
    ...edit.edited,
    lines: edit.edited.lines.map((line) => ({ ...line, application_id: Number(received.id) })),
    local_edited: true,
    local_edited_at: edit.editedAt,
    server_changed_since_edit: false,
  }
}

export function toFiniteNumber(value: unknown): number {
  return readNumber(value) ?? 0
}

/** As the service rounds, without mending half cents: 1.005 gives 1. */
export function roundAmount2(value: unknown): number {
  return roundCents(toFiniteNumber(value))
}

/**
 * Rounds once, after adding, so 0.1 and 0.2 give 0.3. What cannot be read counts as 0, and an
 * empty list gives 0. Days are summed this way too.
 */
export function sumAmounts(values: readonly unknown[]): number {
  return roundAmount2(values.map(toFiniteNumber).reduce((sum, value) => sum + value, 0))
}

/**
 * Whole people, and at least one: 2.5 becomes 3, while a missing count, 0 or a negative one
 * becomes 1.
 */
export function travelerCountOf({ traveler_count }: { traveler_count?: number }): number {
  return Math.max(1, Math.round(toFiniteNumber(traveler_count)))
}

/**
 * A stated 0 is kept. Missing or negative nights become one less than the days, never below 0: 3
 * days give 2 nights, half a day gives 0.
 */
export function hotelNightsOf({ hotel_nights, days }: TravelEditLine): number {
  const nights = readNumber(hotel_nights) ?? -1
  return nights >= 0 ? nights : Math.max(toFiniteNumber(days) - 1, 0)
}

export function feesOf(line: TravelEditLine, read: (fee: unknown) => number): TravelFees {
  const fees = TRAVEL_FEE_FIELDS.map((field) => [field, read(line[field])])
  return Object.fromEntries(fees)
}

function normalizeLine(line: TravelEditLine, index: number, base: TravelRegistration): TravelLine {
  const days = toFiniteNumber(line.days)
  const fees = feesOf(line, roundAmount2)
  const fault = faultOf(line, days, fees)
  if (fault) throw new Error(`第${index + 1}条明细${fault}`)

  // A line beyond the end of the base has no counterpart: it gets the id 0, and the rate 0 unless
  // it brings its own. A rate of 0 in the edit is kept and does not fall back to the base.
  const baseLine = base.lines.at(index)
  const rate = toFiniteNumber(line.allowance_standard ?? baseLine?.allowance_standard)
  const allowance = roundAmount2(days * rate)
  return {
    id: toFiniteNumber(baseLine?.id),
    application_id: toFiniteNumber(base.id),
    travel_date: toTrimmedText(line.travel_date),
    start_place: toTrimmedText(line.start_place),
    end_place: toTrimmedText(line.end_place),
    purpose: toTrimmedText(line.purpose),
    days,
    hotel_nights: hotelNightsOf(line),
    allowance_standard: rate,
    allowance_amount: allowance,
    ...fees,
    line_amount: sumAmounts([allowance, ...Object.values(fees)]),
    sort_order: index + 1,
  }
}

/**
 * Gives the first fault only, in the order date, texts, days, fees, or undefined when there is
 * none. The fees arrive already rounded, so the sign is judged on the amounts that will be stored.
 */
function faultOf(line: TravelEditLine, days: number, fees: TravelFees): string | undefined {
  if (!/^\d{4}-\d\d-\d\d$/.test(toTrimmedText(line.travel_date))) return '出差日期格式应为 年-月-日'
  const missing = REQUIRED_TEXTS.find(([field]) => !toTrimmedText(line[field]))
  if (missing) return `缺少${missing[1]}`
  if (days <= 0) return '天数必须大于0'
  const negative = TRAVEL_FEE_FIELDS.find((field) => fees[field] < 0)
  return negative && `金额不能为负数（${negative}）`
}
