/** How the reimbursement pages and papers write amounts. */

import { groupsInWords, integerToChineseCapital } from '../amount-in-words.ts'
import { formatMoneyZh, roundMoney, toCents } from '../money.ts'
import { readNumber } from '../numbers.ts'
import { textOf } from './tables.ts'

export function twoDecimalAmountText(amount: unknown): string {
  // What cannot be read as a number is written as 0.00.
  return roundMoney(readNumber(amount) ?? 0).toFixed(2)
}

export function yuanAmountText(amount: unknown): string {
  return `¥${twoDecimalAmountText(amount)}`
}

/** Without needless zeros, as 1200.5; nothing for 0. */
export function compactAmountText(amount: unknown): string {
  // The fallback has to sit inside String: the text "0" would be truthy and be shown.
  return String(roundMoney(readNumber(amount) ?? 0) || '')
}

export function accountingAmountText(amount: string | number): string {
  const number = readAmount(amount)
  // Text that is no amount comes back unchanged, not as zero.
  return number === undefined ? String(amount) : `¥${formatMoneyZh(number)}`
}

/** Not the payroll's wording: this voucher has 整 after 角 too, and no 零元 before mere cents. */
export function reimbursementAmountInCapitals(amount: string | number): string {
  const number = readAmount(amount)
  if (number === undefined) return String(amount)
  // The sign is set aside, because Math.floor would round a negative amount away from zero.
  const cents = toCents(Math.abs(number))
  if (!cents) return '零元整'
  const [yuan, jiao, fen] = [Math.floor(cents / 100), Math.floor(cents / 10) % 10, cents % 10]
  // 1200.05 is 120005 cents: yuan 1200, jiao 0, fen 5. So 零 stands between 元 and 分, and 整 is left
  // out.
  return [
    number < 0 ? '负' : '',
    yuan ? `${groupsInWords(yuan)}元` : '',
    jiao ? `${integerToChineseCapital(jiao)}角` : '',
    !jiao && yuan && fen ? '零' : '',
    fen ? `${integerToChineseCapital(fen)}分` : '整',
  ].join('')
}

export function isAmountHeader(header: string): boolean {
  return /金额|实际付款/.test(header)
}

export function importCellText(header: string, value: unknown): string {
  return isAmountHeader(header) ? twoDecimalAmountText(value) : textOf(value)
}

function readAmount(amount: string | number) {
  // Strips spaces, separators and both yuan signs: "¥1,200.50" is read as 1200.50.
  return readNumber(String(amount).replace(/[\s,¥￥]/g, ''))
}
