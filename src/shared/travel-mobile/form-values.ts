/** How the travel forms write their values. */

import { centsInWords, groupsInWords, integerToChineseCapital } from '../amount-in-words.ts'
import { distinct } from '../lists.ts'
import { toTrimmedText } from '../text.ts'
import { roundAmount2, toFiniteNumber } from './edit.ts'

const MM_PER_POINT = 0.3528
const AMOUNT_CELL_COUNT = 9
/** The match that begins first is the longest. */
const PLACE_SUFFIX =
  /(?:壮族自治区|回族自治区|维吾尔自治区|特别行政区|自治[区县州]|街道|地区|[盟旗省市区县镇乡])$/

/** The room that a value has, the size it would like, and the least that can be read. */
export type Fit = readonly [boxMm: number, basePt: number, leastPt?: number]

/** Nothing for 0, and no needless zeros. */
export function travelMoneyText(amount: unknown): string {
  return String(roundAmount2(amount) || '')
}

export function shortPlaceName(place: string): string {
  const word = toTrimmedText(place).split(/\s+/).at(-1) ?? ''
  return word.replace(PLACE_SUFFIX, '') || word
}

export function distinctTexts(texts: readonly string[]): string[] {
  return distinct(texts.map(toTrimmedText).filter(Boolean))
}

export function joinDistinctUpToThree(texts: readonly string[]): string {
  const all = distinctTexts(texts)
  return all.slice(0, 3).join('、') + (all.length > 3 ? '等' : '')
}

/** Without leading zeros; nothing unless the text begins with a date. */
export function datePartsOf(text?: string) {
  const parts = /^(\d{4})-(\d\d)-(\d\d)/.exec(toTrimmedText(text))
  if (!parts) return undefined
  const [year, month, day] = parts.slice(1).map(Number)
  return { year, month, day }
}

/** Year, month and day of a trip's first and last day, as they are written in a date. */
export function travelLineDateRange(travelDate: string, days: number) {
  const first = toTrimmedText(travelDate)
  const count = toFiniteNumber(days)
  const isCountable = dayAfter(first, 0) === first && Number.isInteger(count) && count >= 1
  const last = (isCountable && dayAfter(first, count - 1)) || first
  return { start: first.split('-'), end: last.split('-') }
}

/** Not the voucher's wording: no 整 after 角, and 零元 before mere cents. */
export function formatTravelUppercaseAmount(amount: number): string {
  const cents = Math.max(0, centsOf(amount))
  return `${groupsInWords(Math.floor(cents / 100))}元${centsInWords(cents % 100)}`
}

/** From 百万 to 分, with ¥ before the first digit. */
export function schoolFormAmountCells(amount: number): string[] {
  const cents = centsOf(amount)
  if (cents < 0 || cents >= 10 ** AMOUNT_CELL_COUNT) throw new Error('金额超出学校报销单金额格范围')
  const signs = `¥${cents}`.padStart(AMOUNT_CELL_COUNT).slice(-AMOUNT_CELL_COUNT)
  return [...signs].map((sign) => sign.trim())
}

/** The paper carries the units already. */
export function schoolFormUppercaseDigits(amount: number): string[] {
  const cents = centsOf(amount)
  return cents > 0 ? [...String(cents)].map((digit) => integerToChineseCapital(Number(digit))) : []
}

/** Shrinks a text into its box by half points, and cuts it when the least size is not enough. */
export function fitText(text: string, [boxMm, basePt, leastPt = 6]: Fit) {
  const fittingPt = boxMm / (widthInEm(text) * MM_PER_POINT)
  const sizePt = fittingPt >= basePt ? basePt : Math.max(leastPt, Math.floor(fittingPt * 2) / 2)
  if (sizePt <= fittingPt) return { text, sizePt }

  let kept = ''
  for (const sign of text) {
    if ((widthInEm(kept + sign) + 1) * sizePt * MM_PER_POINT > boxMm) break
    kept += sign
  }
  return { text: `${kept}…`, sizePt }
}

function widthInEm(text: string): number {
  return [...text].reduce((width, sign) => width + (sign.charCodeAt(0) < 256 ? 0.5 : 1), 0)
}

function centsOf(amount: number): number {
  return Math.round(toFiniteNumber(amount) * 100)
}

function dayAfter(date: string, days: number): string | undefined {
  const day = new Date(`${date}T00:00:00Z`)
  day.setUTCDate(day.getUTCDate() + days)
  return day.toJSON()?.slice(0, 10)
}
