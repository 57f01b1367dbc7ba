/** The shapes in which an invoice prints its values, and the one form each is kept in. */

import { withoutBlanks } from '../../text.ts'
import { dayOfMatch, formatDay, isCalendarDay } from '../invoice-date.ts'

/**
 * The grouped form stands first, because the plain one would stop at the comma and read ¥1,234.50
 * as ¥1.
 */
const NUMBER = String.raw`[+-]?(?:\d{1,3}(?:,\d{3})+|\d{1,8})`
/**
 * A bare number needs decimals to count as an amount: “100.5” and “¥100” match, while “100”,
 * perhaps a quantity, does not.
 */
export const INVOICE_AMOUNT_PATTERN = new RegExp(
  String.raw`-?[¥￥]\s*${NUMBER}(?:\.\d{1,2})?|${NUMBER}\.\d{1,2}`,
)
/**
 * The separators are optional, so 20250305 matches like 2025年3月5日. The outer lookarounds keep a
 * date from being cut out of a longer run of digits. Month 13 still matches here; `findDate` sorts
 * it out.
 */
export const INVOICE_DATE_PATTERN =
  /(?<!\d)((?:19|20)\d\d)\s*(?:[-年/.]\s*)?(\d{1,2})\s*(?:[-月/.]\s*)?(\d{1,2})(?!\d)/
export const CAPITAL_AMOUNT_PATTERN = /[零壹贰叁肆伍陆柒捌玖拾佰仟万亿圆元角分整]+正?/

const PARTY_LABEL_WORDS = new Set(
  `名称 纳税人识别号 统一社会信用代码 地址、电话 地址电话 开户行及账号 开户银行及账号
  购买方 销售方 销方 购方`.split(/\s+/),
)
const ASCII_PUNCTUATION: Record<string, string> = {
  '：': ':',
  '（': '(',
  '）': ')',
  '．': '.',
  '。': '.',
  '，': ',',
}

/**
 * Labels elsewhere are written with ASCII colons and brackets, so they are only found in text that
 * went through here. Blanks are folded to one before those around line breaks go, and only then
 * can runs of empty lines be counted.
 */
export function normalizeInvoiceText(text: string | null | undefined): string {
  return withAsciiLettersAndDigits((text ?? '').replaceAll('\0', ''))
    .replaceAll('\r', '\n')
    .replace(/[：（）．。，]/g, (mark) => ASCII_PUNCTUATION[mark])
    .replace(/[\t\f\v\u3000 ]+/g, ' ')
    .replace(/ ?\n ?/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .replace(/(?:购\s*买|销\s*售)\s*方\s*信\s*息/g, withoutBlanks)
    .trim()
}

export function withAsciiLettersAndDigits(text: string): string {
  return text.replace(/[０-９Ａ-Ｚａ-ｚ]/g, (character) => character.normalize('NFKC'))
}

export function linesOf(text: string): string[] {
  return text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean)
}

export function trimDecorations(text: string): string {
  return text
    .replace(/^[\s:：]+|[\s:：]+$/g, '')
    .replace(/^[-—_]+|[-—_]+$/g, '')
    .trim()
}

export function allMatches(text: string, pattern: RegExp): RegExpMatchArray[] {
  // `matchAll` throws without the g flag. The shared patterns stay without it, since `test` would
  // then remember its place between calls. The pattern's own flags are dropped here.
  return [...text.matchAll(new RegExp(pattern, 'g'))]
}

export function moneyForm(text = ''): string | undefined {
  // The currency sign goes first, so that a minus before it meets its digits: “-¥1,234.5” gives
  // “-1234.50”.
  const number = /[+-]?\d+(?:\.\d+)?/.exec(text.replace(/,|[¥￥]\s*/g, ''))?.[0]
  return number && Number(number).toFixed(2)
}

/** The first day in the text that the calendar has, as 2025-03-05. */
export function findDate(text: string): string | undefined {
  const day = allMatches(text, INVOICE_DATE_PATTERN).map(dayOfMatch).find(isCalendarDay)
  return day && formatDay(day)
}

export function taxNumberForm(text = ''): string | undefined {
  return /[A-Z\d]{15,20}/.exec(text.replaceAll(' ', '').toUpperCase())?.[0]
}

export function invoiceNumberForm(text = ''): string | undefined {
  return /\d{8,20}/.exec(withoutBlanks(text))?.[0]
}

/** The head of the item table may share its line with the other heads. */
export function isLabelWord(text: string): boolean {
  return PARTY_LABEL_WORDS.has(text) || text.startsWith('项目名称')
}

export function cleanPartyName(text = ''): string | undefined {
  // Heads may share a line: “名称:甲公司 纳税人识别号:…” loses its label and everything from the next one,
  // leaving 甲公司.
  const name = trimDecorations(
    text
      .replace(/^(?:(?:销方|销售方|购买方|购方|代开企业)?名称|代开企业)[:：]?/, '')
      .replace(/(?:纳税人识别号|统一社会信用代码).*/s, ''),
  )
  return name && !isLabelWord(name) ? name : undefined
}
