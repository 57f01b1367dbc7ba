import { toCents } from './money.ts'

const DIGITS = '零壹贰叁肆伍陆柒捌玖'
const PLACE_UNITS = ['', '拾', '佰', '仟']
const GROUP_UNITS = ['', '万', '亿', '兆']

/** An amount in capital numerals, as vouchers carry it: 1234.5 is 壹仟贰佰叁拾肆元伍角. */
export function amountInWords(amount: number): string {
  const cents = toCents(Math.abs(amount))
  const sign = amount < 0 && cents ? '负' : ''
  return `${sign}${integerToChineseCapital(Math.floor(cents / 100))}元${centsInWords(cents % 100)}`
}

/**
 * As the payment lines of a printed voucher carry it. Unlike `amountInWords` it ends jiao with 整
 * and has no 零 before a full group: 107000.5 is 壹拾万柒仟元伍角整.
 */
export function amountInChineseCapitals(amount: number): string {
  const cents = Number.isFinite(amount) ? Math.abs(toCents(amount)) : 0
  const sign = amount < 0 && cents ? '负' : ''
  const ending = cents % 100 > 0 && cents % 10 === 0 ? '整' : ''
  return `${sign}${groupsInWords(Math.floor(cents / 100))}元${centsInWords(cents % 100)}${ending}`
}

export function integerToChineseCapital(number: number): string {
  let words = ''
  let isAfterZero = false
  const digits = [...String(number)].map(Number)
  for (const [index, digit] of digits.entries()) {
    const place = digits.length - 1 - index
    if (digit) words += (isAfterZero ? '零' : '') + DIGITS[digit] + PLACE_UNITS[place % 4]
    isAfterZero = digit === 0
    const endsGroup = place % 4 === 0 && Math.floor(number / 10 ** place) % 10_000 > 0
    if (endsGroup) words += GROUP_UNITS[place / 4]
  }
  return words || '零'
}

/** Zeros at the end of a group are not spoken, so 101,000 is 壹拾万壹仟. */
export function groupsInWords(number: number): string {
  if (number < 1e4) return integerToChineseCapital(number)
  const [size, unit] = number < 1e8 ? ([1e4, '万'] as const) : ([1e8, '亿'] as const)
  const rest = number % size
  const restInWords = rest ? (rest < size / 10 ? '零' : '') + groupsInWords(rest) : ''
  return groupsInWords(Math.floor(number / size)) + unit + restInWords
}

export function centsInWords(cents: number) {
  if (!cents) return '整'
  const [jiao, fen] = [Math.floor(cents / 10), cents % 10]
  return (jiao ? `${DIGITS[jiao]}角` : '零') + (fen ? `${DIGITS[fen]}分` : '')
}
