/** The lines of a tax list: a person has one for each kind of income. */

import { distinct } from '../../lists.ts'
import { sumMoney } from '../../money.ts'
import { listNames, withoutBlanks } from '../../text.ts'
import type { ParsedTaxFile, TaxFileRow } from './sources.ts'

export interface TaxLine extends TaxFileRow {
  /** As `incomeItemOf` gives it; empty where the list does not tell. */
  incomeItem: string
  /** The month whose income is taxed, where the line names a single one. */
  month?: string
}

/** A list beside the one in use: another sheet of its file, or another file. */
export interface FurtherTaxList {
  /** For people: 工作表“年终奖”. */
  place: string
  lines: TaxLine[]
}

/** Taxed when they were paid, so no salary bears their tax. */
const FEES = /劳务报酬|稿酬|特许权使用费/

/** 正常工资薪金, 正常工资薪金所得 and 工资、薪金所得 are one kind of income. */
export function incomeItemOf(text: unknown): string {
  return withoutBlanks(text).replace(/^正常|、|(所得|收入)$/g, '')
}

export function isListOfFees({ incomeItems }: Pick<ParsedTaxFile, 'incomeItems'>): boolean {
  return incomeItems.length > 0 && incomeItems.every((item) => FEES.test(item))
}

/** Adds up what a person owes for different kinds of income; a line that stands twice stays twice. */
export function addUpTaxLines(lines: readonly TaxLine[]): TaxFileRow[] {
  const byPerson = Map.groupBy(lines, ({ idCard }) => idCard)
  return lines.flatMap((line) => {
    const own = byPerson.get(line.idCard) ?? []
    if (!line.idCard || !areDifferentIncomes(own)) return rowOfLine(line)
    const taxAmount = sumMoney(own.map((each) => each.taxAmount))
    return line === own[0] ? { ...rowOfLine(line), taxAmount } : []
  })
}

export function rowOfLine({ idCard, name, taxAmount, rowNumber }: TaxLine): TaxFileRow {
  return { idCard, name, taxAmount, rowNumber }
}

/** Why the list in use would leave some of the regular staff's tax unpaid; nothing when it has all. */
export function findTaxLeftOut(
  { incomeItems }: Pick<ParsedTaxFile, 'incomeItems'>,
  others: readonly FurtherTaxList[],
  regularIdCards: readonly string[],
  month: string,
): string | undefined {
  if (!incomeItems.length) return undefined
  const regular = new Set(regularIdCards)
  for (const { place, lines } of others) {
    const leftOut = lines.filter(
      (line) =>
        line.taxAmount &&
        line.month === month &&
        line.incomeItem &&
        regular.has(line.idCard) &&
        !FEES.test(line.incomeItem) &&
        !incomeItems.includes(line.incomeItem),
    )
    const [items, names] = [
      distinct(leftOut.map(({ incomeItem }) => incomeItem)),
      distinct(leftOut.map(({ name }) => name)),
    ]
    if (leftOut.length)
      return `${place}里还有在职人员 ${listNames(names)} 的“${items.join('、')}”个税，正在使用的个税清单里没有这一项，会漏扣。请把本期的所有个税行（劳务报酬、稿酬、特许权使用费除外）放进同一张清单，把其余个税文件移出“数据导入”文件夹，然后重试`
  }
  return undefined
}

function areDifferentIncomes(lines: readonly TaxLine[]): boolean {
  const items = distinct(lines.map(({ incomeItem }) => incomeItem))
  return items.length === lines.length && items.every((item) => item && !FEES.test(item))
}
