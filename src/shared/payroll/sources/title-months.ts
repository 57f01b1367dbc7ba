import { distinct } from '../../lists.ts'
import { type Period, payrollPeriodKey, periodOfKey, withMonthsInDigits } from '../../periods.ts'
import { withoutBlanks } from '../../text.ts'

const MONTHS = /(?<!\d)\d{1,2}月?(?:[-~–—至到、,和及]\d{1,2}月?)*(?<=月)(?!份?\d{1,2}[日号])/g

/**
 * The months that a title names with their year: 2025年3月, or all three of 2025年1—3月. A whole date, as
 * in 2025年3月1日起, names none.
 */
export function monthsNamedIn(title: string): Period[] {
  const text = withMonthsInDigits(withoutBlanks(title.normalize('NFKC')))
  const keys = [...text.matchAll(/(\d{4})年(.*?)(?=\d{4}年|$)/g)].flatMap(([, year, rest]) =>
    [...rest.matchAll(MONTHS)].flatMap(([named]) => {
      const months = (named.match(/\d+/g) ?? []).map(Number).filter((month) => month <= 12)
      const [first, last] = [Math.min(...months), Math.max(...months)]
      return Array.from({ length: months.length && last - first + 1 }, (_, index) =>
        payrollPeriodKey({ year: Number(year), month: first + index }),
      )
    }),
  )
  return distinct(keys).map(periodOfKey)
}

const MONTH_WORDS =
  /[\d零〇○一二三四五六七八九十年~–—至-]+月(?!份?[\d一二三四五六七八九十]+[日号])|(?<!\d)20\d\d[-./]?\d{1,2}(?![-./]?\d)/g

/**
 * The words that tell a month's title from another month's, in any notation: 3月, 三月, 2025.03. A whole
 * date has none.
 */
export function monthWordsIn(title: string): string[] {
  return withoutBlanks(title.normalize('NFKC')).match(MONTH_WORDS) ?? []
}
