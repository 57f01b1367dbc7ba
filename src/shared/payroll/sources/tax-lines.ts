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

/**
 * Why the list in use may leave some of the regular staff's tax unpaid; nothing when it has all. Only people
 * know whether it should: the other list may be an old one, with a line that was a mistake.
 */
export function findTaxLeftOut(
  { rows, incomeItems }: Pick<ParsedTaxFile, 'rows' | 'incomeItems'>,
  others: readonly FurtherTaxList[],
  regularIdCards: readonly string[],
  month: string,
): string | undefined {
  const regular = new Set(regularIdCards)
  const listed = new Set(rows.map(({ idCard }) => idCard))
  const isInUse = ({ idCard, incomeItem }: TaxLine) =>
    listed.has(idCard) && (!incomeItem || !incomeItems.length || incomeItems.includes(incomeItem))
  for (const { place, lines } of others) {
    const leftOut = lines.filter(
      (line) =>
        line.taxAmount > 0 &&
        line.month === month &&
        regular.has(line.idCard) &&
        !FEES.test(line.incomeItem) &&
        !isInUse(line),
    )
    const items = distinct(leftOut.map(({ incomeItem }) => incomeItem)).filter(Boolean)
    const names = distinct(leftOut.map(({ name }) => name))
    if (leftOut.length)
      return `${listNames(names)} 的${items.length ? `“${items.join('、')}”` : ''}个税在${place}里，不在正在使用的个税清单里。该扣的，请把本期要从工资里扣的个税行都放进同一张清单；不该扣的（例如那是更正前的旧清单），不要放进去。再把其余的个税清单删去或移出“数据导入”文件夹，然后重试`
  }
  return undefined
}

function areDifferentIncomes(lines: readonly TaxLine[]): boolean {
  const items = distinct(lines.map(({ incomeItem }) => incomeItem))
  return items.length === lines.length && items.every((item) => item && !FEES.test(item))
}
