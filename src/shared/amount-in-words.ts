import { roundMoney } from './money.ts'

const DIGITS = '零壹贰叁肆伍陆柒捌玖'
const PLACE_UNITS = ['', '拾', '佰', '仟']
const GROUP_UNITS = ['', '万', '亿', '兆']

/** An amount in capital numerals, as vouchers carry it: 1234.5 is 壹仟贰佰叁拾肆元伍角. */
export function amountInWords(amount: number): string {
  const cents = Math.round(roundMoney(Math.abs(amount)) * 100)
  const sign = amount < 0 && cents ? '负' : ''
  return `${sign}${integerToChineseCapital(Math.floor(cents / 100))}元${centsInWords(cents % 100)}`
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

function centsInWords(cents: number) {
  if (!cents) return '整'
  const [jiao, fen] = [Math.floor(cents / 10), cents % 10]
  return (jiao ? `${DIGITS[jiao]}角` : '零') + (fen ? `${DIGITS[fen]}分` : '')
}
