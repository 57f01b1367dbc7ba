import { type CellObject, SSF } from '@e965/xlsx'

const YEAR_MONTH = 'yyyy"年"m"月"'
const MONTH_DAY = 'm"月"d"日"'
const LONG_DATE = 'yyyy"年"m"月"d"日"'
const TIME = '上午/下午h"时"mm"分"'
const LONG_TIME = '上午/下午h"时"mm"分"ss"秒"'

/** Formats of a Chinese Excel that its files name by number only. */
export const CHINESE_FORMATS: ReadonlyMap<number, string> = new Map([
  ...[27, 36, 50, 52, 57].map((id) => [id, YEAR_MONTH] as const),
  ...[28, 29, 51, 53, 54, 58].map((id) => [id, MONTH_DAY] as const),
  [30, 'm-d-yy'],
  [31, LONG_DATE],
  [32, 'h"时"mm"分"'],
  [33, 'h"时"mm"分"ss"秒"'],
  ...[34, 55].map((id) => [id, TIME] as const),
  ...[35, 56].map((id) => [id, LONG_TIME] as const),
])

const LANGUAGE_TAG = '[$-'

/** Formats that follow the country of the Excel that shows them. */
const SYSTEM_FORMATS: [format: RegExp, chinese: string][] = [
  [/^m\/d\/yy$/, 'yyyy/m/d'],
  [/^m\/d\/yy h:mm$/, 'yyyy/m/d h:mm'],
  [/^\[\$-F800\]|^dddd, mmmm dd, yyyy$/, LONG_DATE],
  [/^\[\$-F400\]/, 'h:mm:ss'],
]

/** As a Chinese Excel shows the cell, but with all digits of a long whole number. */
export function shownText(cell: CellObject, isDate1904: boolean): string {
  if (cell.t === 's') return withoutTextMarks(String(cell.v))
  if (hasNoResult(cell)) return ''
  if (cell.t !== 'n' && cell.t !== 'd') return cell.w ?? ''
  const text = formattedText(cell, isDate1904)
  return /E\+/.test(text) && Number.isInteger(cell.v) && Math.abs(Number(cell.v)) < 1e15
    ? String(cell.v)
    : text.trim() // Many formats put a blank where a bracket could stand.
}

/** A formula that was saved without its result. */
export function hasNoResult(cell: CellObject): boolean {
  return cell.t === 'n' && Number.isNaN(cell.v)
}

/** Exports write ="001" or a tab to keep a number a text, or fill up with NUL; Excel shows 001. */
function withoutTextMarks(text: string): string {
  return text
    .replaceAll('\0', '')
    .replace(/^\t+|\t+$/g, '')
    .replace(/^="([^"]*)"$/, '$1')
}

/** Leaves to the reader what it formats right. */
function formattedText({ v, w: text, z }: CellObject, date1904: boolean): string {
  const format = String(z ?? '')
  const chineseFormat = SYSTEM_FORMATS.find(([pattern]) => pattern.test(format))?.[1]
  const value = /[0#]/.test(format) ? overTheHalf(v) : v
  const isRight = value === v && !chineseFormat && !format.includes(LANGUAGE_TAG)
  if (isRight && text !== undefined) return text
  try {
    return SSF.format(chineseFormat ?? readableFormat(format), value, { date1904 })
  } catch {
    return SSF.format('General', value, { date1904 })
  }
}

/**
 * Excel rounds the fifteen digits that a number has for people. As it is stored, half a cent may lie
 * a trace below the half, and would be shown a cent lower.
 */
function overTheHalf(value: CellObject['v']): CellObject['v'] {
  if (typeof value !== 'number' || Number.isInteger(value)) return value
  const digits = value.toPrecision(15).replace(/0+$/, '')
  return digits.endsWith('5') ? Number(digits) * (1 + 3 * Number.EPSILON) : value
}

/**
 * Other programs write 0元 or yyyy年MM月 without quotes, which Excel accepts and the reader not; a
 * language tag makes it show a dollar sign.
 */
function readableFormat(format: string): string {
  return format
    .replaceAll('G/通用格式', 'General')
    .replace(/\[\$-[^\]]*\]/g, '')
    .replace(/"[^"]*"|\[[^\]]*\]|[\\_*].|上午\/下午|[^\0-\x7f]+/g, (part) =>
      /^[^\0-\x7f]/.test(part) && part !== '上午/下午' ? `"${part}"` : part,
    )
}
