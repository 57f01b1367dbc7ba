/** A fully digital invoice (数电票) draws its whole form first, then its values in a fixed order. */

import { withoutBlanks } from '../../text.ts'
import { dayOfMatch, formatDay } from '../invoice-date.ts'
import { type InvoiceParsedFields, withoutEmptyMembers } from '../parse.ts'
import { parseChineseCapitalAmount } from './capital-amount.ts'
import { allMatches, CAPITAL_AMOUNT_PATTERN, findDate, linesOf, moneyForm } from './forms.ts'

const TITLE = /电子发票[(（](?:增值税)?(?:普通|专用)发票[)）]/
const DATE_LINE = /^(\d{4})\D+(\d{1,2})\D+(\d{1,2})/
const TAX_NUMBER_LINE = /^[A-Z\d]{15,20}$/
const CHINESE_CHARACTER = /[\u4e00-\u9fa5]/
const YUAN_AMOUNT = /-?[¥￥]\s*-?\d+(?:,\d{3})*(?:\.\d\d)?/
const NET_AND_TAX = new RegExp(`(${YUAN_AMOUNT.source})\\s*(${YUAN_AMOUNT.source})`)
/** It begins with a numeral and stands apart: the 万 or 元 of a name or a sentence is no total. */
const TOTAL_IN_WORDS = new RegExp(
  `(?<!${CHINESE_CHARACTER.source})(\\(?负数?\\)? ?)?(?=[零壹贰叁肆伍陆柒捌玖拾])(${CAPITAL_AMOUNT_PATTERN.source})(?!${CHINESE_CHARACTER.source})`,
)
const END_OF_ITEMS = /^(?:代开发票|土地增值税|完税凭证|跨地[(（])/

/** The values after the date, in their order; each of them may be missing. */
const PARTY_VALUES = [
  ['buyerName', isPartyNameLine],
  ['buyerTaxNo', isTaxNumberLine],
  ['sellerName', isPartyNameLine],
  ['sellerTaxNo', isTaxNumberLine],
] as const

/**
 * Nothing when the text is another kind of invoice. A total that its words contradict is there as
 * `undefined`: no other rule may find one either.
 */
export function readDigitalInvoiceLayout(text: string): InvoiceParsedFields | undefined {
  if (!TITLE.test(withoutBlanks(text))) return undefined
  const values = text.split(/开票人 ?[:：]/).at(-1) ?? ''
  const { head, rest } = readHead(linesOf(values))
  return {
    invoiceType: text.includes('专用发票') ? '数电票(电子专用发票)' : '数电票(电子普通发票)',
    ...withoutEmptyMembers({ ...head, ...readDrawerAndItems(rest) }),
    ...readAmounts(values),
  }
}

/** Number, date and parties; `rest` is what follows the seller's tax number. */
function readHead(lines: string[]): { head: InvoiceParsedFields; rest: string[] } {
  const head: InvoiceParsedFields = {}
  let place = 0
  for (const [index, line] of lines.entries()) {
    if (!head.invoiceNo) head.invoiceNo = /^\d{18,22}$/.exec(line)?.[0]
    else if (!head.issueDate) {
      const date = DATE_LINE.exec(line)
      if (date) head.issueDate = formatDay(dayOfMatch(date))
    } else {
      const fitting = PARTY_VALUES.findIndex(([, fits], at) => at >= place && fits(line))
      if (fitting < 0) continue
      head[PARTY_VALUES[fitting][0]] = line
      place = fitting + 1
      if (head.sellerTaxNo) return { head, rest: lines.slice(index + 1) }
    }
  }
  return { head, rest: [] }
}

function isTaxNumberLine(line: string): boolean {
  return TAX_NUMBER_LINE.test(line)
}

function isPartyNameLine(line: string): boolean {
  return (
    line.length <= 60 &&
    allMatches(line, CHINESE_CHARACTER).length >= 2 &&
    !/^[\d¥￥]/.test(line) &&
    !findDate(line) &&
    !YUAN_AMOUNT.test(line) &&
    line.replace(CAPITAL_AMOUNT_PATTERN, '') !== ''
  )
}

function readAmounts(values: string): InvoiceParsedFields {
  const amounts = allMatches(values, YUAN_AMOUNT).flatMap(([amount]) => moneyForm(amount) ?? [])
  const inWords = allMatches(values, TOTAL_IN_WORDS).flatMap(([, minus, words]) => {
    const amount = parseChineseCapitalAmount(words)
    return amount ? { words, amount: minus ? `-${amount}` : amount } : []
  })
  // A remark or the tax may stand where the total is expected, but only the total equals its words.
  const total = inWords.find(({ amount }) => amounts.includes(amount))
  if (total)
    return {
      ...findNetAndTax(amounts, total.amount),
      totalAmountCn: total.words,
      totalAmount: total.amount,
    }
  const [, net, tax] = NET_AND_TAX.exec(values) ?? []
  return {
    ...withoutEmptyMembers({
      amountWithoutTax: moneyForm(net),
      taxAmount: moneyForm(tax),
      totalAmount: amounts.at(-1),
    }),
    ...(inWords.length && { totalAmount: undefined }),
  }
}

/** The net amount is the greater one, in whatever order they were drawn. */
function findNetAndTax(amounts: string[], total: string): InvoiceParsedFields {
  const greatestFirst = amounts.toSorted((a, b) => Math.abs(Number(b)) - Math.abs(Number(a)))
  for (const [index, amountWithoutTax] of greatestFirst.entries()) {
    const tax = (Number(total) - Number(amountWithoutTax)).toFixed(2)
    const taxAmount = greatestFirst.find((amount, other) => other !== index && amount === tax)
    if (taxAmount) return { amountWithoutTax, taxAmount }
  }
  return {}
}

function readDrawerAndItems(lines: string[]): InvoiceParsedFields {
  const end = lines.findIndex((line) => END_OF_ITEMS.test(line))
  const texts = lines
    .slice(0, end < 0 ? undefined : end)
    .filter((line) => line.length >= 2 && CHINESE_CHARACTER.test(line))
    .filter((line) => !CAPITAL_AMOUNT_PATTERN.test(line) || /工程|维修|服务|建筑/.test(line))
  const drawer = texts.find((line) => /^[\u4e00-\u9fa5·]{2,6}$/.test(line))
  const name = texts.filter((line) => line !== drawer).join(' / ')
  return { drawer, items: name ? [{ name }] : [] }
}
