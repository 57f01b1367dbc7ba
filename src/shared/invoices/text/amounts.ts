/** The amounts of an invoice whose values stand beside their labels. */

import { type InvoiceItem, withoutEmptyMembers } from '../parse.ts'
import { parseChineseCapitalAmount } from './capital-amount.ts'
import { allMatches, INVOICE_AMOUNT_PATTERN, linesOf, moneyForm, trimDecorations } from './forms.ts'
import { findLabelledValue, textAfter } from './labels.ts'

/**
 * Only blanks, colons and closing brackets may stand between label and amount, and the lookahead
 * refuses the front part of a longer number.
 */
const LEADING_AMOUNT = new RegExp(`^[\\s:：)）]*(${INVOICE_AMOUNT_PATTERN.source})(?![\\d.,])`)
const AMOUNT_IN_WORDS = /[零〇壹贰叁肆伍陆柒捌玖一二三四五六七八九两拾十佰百仟千万亿圆元角分整]+/
const ITEM_HEADER = /货物|劳务|服务名称|项目名称|规格型号|单位|数量|单价|税率/
const END_OF_ITEMS = /合计|备注|销售方/
const MAX_ITEM_LINES = 19

/** Nothing when figures and words contradict each other. */
export function findTotalAmount(text: string): string | undefined {
  // The labels run from the most specific to the loosest, and the first that yields an amount
  // wins.
  const figures = ['价税合计(小写)', '价税合计 小写', '(小写)', '小写']
    .map((label) => moneyForm(textAfter(text, label, 180)?.match(LEADING_AMOUNT)?.[1]))
    .find(Boolean)
  const wordsLabel = ['价税合计(大写)', '价税合计 大写', '大写'].find((it) => text.includes(it))
  const words = parseChineseCapitalAmount(
    (wordsLabel && findLabelledValue(text, [wordsLabel], AMOUNT_IN_WORDS)) ?? '',
  )
  if (figures && words) return figures === words ? figures : undefined
  // When 小写 is printed but neither figures nor words could be read, this returns nothing instead
  // of trying the looser labels below.
  if (figures || words || text.includes('小写')) return figures ?? words
  return moneyForm(findLabelledValue(text, ['价税合计', '合计金额'], INVOICE_AMOUNT_PATTERN, 140))
}

export function findNetAndTax(text: string) {
  // The first two amounts on the totals line are taken as net and tax, in that order; with fewer
  // than two, each is sought by its own labels.
  const amounts = amountsOf(findTotalsLine(text))
  if (amounts.length >= 2) return { amountWithoutTax: amounts[0], taxAmount: amounts[1] }
  const after = (...labels: string[]) =>
    moneyForm(findLabelledValue(text, labels, INVOICE_AMOUNT_PATTERN))
  return {
    amountWithoutTax: after('金额合计', '合计金额', '不含税金额'),
    taxAmount: after('税额合计', '合计税额'),
  }
}

export function extractInvoiceItems(text: string): InvoiceItem[] {
  const lines = linesOf(text)
  const header = lines.findIndex((line) => ITEM_HEADER.test(line))
  if (header < 0) return []
  const table = lines.slice(header + 1, header + 1 + MAX_ITEM_LINES)
  // The table ends at the first line of totals, remarks or seller; without one, the limit of 19
  // lines ends it.
  const end = table.findIndex((line) => END_OF_ITEMS.test(line))
  return table.slice(0, end < 0 ? undefined : end).flatMap((line) => readItem(line) ?? [])
}

function readItem(line: string): InvoiceItem | undefined {
  const amounts = amountsOf(line)
  const name = trimDecorations(
    line.replace(new RegExp(INVOICE_AMOUNT_PATTERN, 'g'), '').replace(/\d+%/g, ''),
  )
  // A line without an amount, or with less than two characters of name left once amounts and
  // percentages are removed, is no item.
  if (!amounts.length || name.length < 2) return undefined
  // Quantity and unit price stand before these two. A lone amount becomes `amount`, and the absent
  // tax is dropped below.
  const [amount, taxAmount] = amounts.slice(-2)
  const taxRate = /\d+(?:\.\d+)?%/.exec(line)?.[0]
  return withoutEmptyMembers({ name: name.slice(0, 80), amount, taxAmount, taxRate })
}

/**
 * Falls back to the three lines from 合计 onwards, for forms that print the values beneath the
 * label.
 */
function findTotalsLine(text: string): string {
  const line = linesOf(text).find((it) => it.includes('合计') && INVOICE_AMOUNT_PATTERN.test(it))
  return line ?? (textAfter(text, '合计', 158) ?? '').split('\n').slice(0, 3).join(' ')
}

function amountsOf(line: string): string[] {
  return allMatches(line, INVOICE_AMOUNT_PATTERN).flatMap(([amount]) => moneyForm(amount) ?? [])
}
