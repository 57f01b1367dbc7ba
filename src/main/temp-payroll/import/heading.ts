/** What is written above the columns of a school-hired workbook. */

import {
  monthAfter,
  monthBefore,
  periodOfKey,
  withMonthsInDigits,
} from '../../../shared/periods.ts'
import { parseYearMonth } from '../../../shared/temp-payroll/year-month.ts'
import { normalizeHeaderText, toTrimmedText, withoutBlanks } from '../../../shared/text.ts'
import { cellNumber, type Grid } from '../../payroll/sources/index.ts'
import type { WorkbookSheet } from '../../workbooks/index.ts'

/** A month as the sheet gives it, and the words that lead to it. */
export interface StatedMonth {
  period: string
  place: string
}

const DATE =
  /\d{4}\s*[-/年.]\s*\d{1,2}(\s*[-/月.]\s*\d{1,2}(?!\s*[\d月])\s*日?)?|\d{1,2}\s*月\s*\d{1,2}\s*[日号]/g
const DEED =
  '(制表|制单|制作|造表|造册|编制|填表|填报|填制|填写|打印|导出|发放|发工资|支付|付款|发薪|代发|转账|打卡|到账|入账|审核|复核|报送|上报|签字)'
/** Before a date: 制表日期 or 发放时间, but not 发放月份 */
const DAY_OF_DEED = new RegExp(`${DEED}(日期|时间|日)[:：]?$`)
/** Before a date: 制表人：李四 */
const DOER = new RegExp(`${DEED}(人(?!员)|[:：])`)
/** Behind a date: 制表, 制表人：李四 */
const DONE = new RegExp(`^(${DEED}|制)(人(?!员)|[:：)）]|$)`)

interface DateAbove extends StatedMonth {
  text: string
  /** 2025年3月3日, or the month after 制表日期 */
  isDay: boolean
  /** Of making, filling in, printing or paying the sheet. */
  isOfDeed: boolean
}

/** `above` is the rows above the header. */
export function readHeading(sheet: WorkbookSheet, above: Grid) {
  const cells = above.flatMap((texts, row) =>
    texts.map((_, column) => ({
      text: toTrimmedText(texts[column]),
      dates: datesIn(sheet, texts, row, column),
    })),
  )
  const titles = cells.map(({ text, dates }) => ({
    text,
    rest: withoutDays(withMonthsInDigits(text), dates),
  }))
  const title = titles.find(({ rest }) => rest.length > 4 && !/[:：]$/.test(rest))
  const month = Number(title?.rest.match(/(\d{1,2})\s*月/)?.[1])
  const named = { title: title?.text ?? '', titleMonth: month >= 1 && month <= 12 ? month : 0 }
  const months = cells.flatMap(({ dates }) => dates.map((date) => monthOfDate(date, named)))
  return {
    unitName: findLabelledCellValue(above, '单位名称'),
    preparedBy: findLabelledCellValue(above, '填表人'),
    reviewedBy: findLabelledCellValue(above, '复核人'),
    ...named,
    statedMonth: findLabelledMonth(above) ?? months.find((stated) => stated?.period),
  }
}

function findLabelledMonth(above: Grid): StatedMonth | undefined {
  return ['所属月份', '月份']
    .map((label) => ({
      period: parseYearMonth(withMonthsInDigits(findLabelledCellValue(above, label))),
      place: `“${label}”`,
    }))
    .find(({ period }) => period)
}

/** Of the month in the title, a day near it tells the year. */
function monthOfDate(
  date: DateAbove,
  { title, titleMonth }: { title: string; titleMonth: number },
): StatedMonth | undefined {
  const { period, isDay, isOfDeed } = date
  if (!isDay || !period) return date
  if (!titleMonth) return isOfDeed ? undefined : date
  const before = monthBefore(period)
  const near = [monthBefore(before), before, period, monthAfter(period)]
  const found = near.find((key) => periodOfKey(key).month === titleMonth)
  return found ? { period: found, place: `标题“${title}”` } : undefined
}

/** Each is judged by the words around it; those before it may stand in the cell to the left. */
function datesIn(sheet: WorkbookSheet, cells: Grid[number], row: number, column: number) {
  const shown = toTrimmedText(cells[column])
  const text = withMonthsInDigits(shown)
  const held = cellNumber(sheet, row, column)
  const found = Array.from(text.matchAll(DATE), ({ 0: date, index }) => ({ date, index }))
  // A number that is shown as itself is no date.
  const isDateCell = held !== undefined && String(held) !== text
  if (!found.length && isDateCell) found.push({ date: text, index: 0 })
  const labelBeside = cells.slice(0, column).findLast(toTrimmedText)
  return found.map(({ date, index }): DateAbove => {
    const label = withoutBlanks(text.slice(0, index) || labelBeside)
    const behind = withoutBlanks(text.slice(index + date.length))
    const isDayOfDeed = DAY_OF_DEED.test(label)
    const isWhole = /[日号]/.test(date) || date.match(/\d+/g)?.length === 3
    return {
      period: parseYearMonth(date) || parseYearMonth(held),
      place: `第 ${row + 1} 行的“${shown}”`,
      text: date,
      isDay: isDayOfDeed || (isWhole && !/月份?[:：]?$/.test(label)),
      isOfDeed: isDayOfDeed || DOER.test(label) || DONE.test(behind),
    }
  })
}

function withoutDays(text: string, dates: readonly DateAbove[]): string {
  return dates.reduce((rest, date) => (date.isDay ? rest.replace(date.text, '') : rest), text)
}

/** The label stands in a cell of its own, or before its value as in 单位名称：澄阜县实验小学. */
function findLabelledCellValue(above: Grid, label: string): string {
  for (const row of above) {
    const texts = row.map(toTrimmedText)
    const column = texts.findIndex((text) => labelOf(text) === label)
    if (column < 0) continue
    const [, besideLabel = ''] = texts[column].split(/[:：](.*)/s)
    const found = besideLabel.trim() || texts.slice(column + 1).find(Boolean)
    if (!found) continue
    const value = found.replace(/\s+[^\s:：]*[:：].*$|\s{2,}.*$/s, '')
    const isNextLabel = /[*＊]$|[:：]/.test(value)
    return isNextLabel ? '' : value
  }
  return ''
}

function labelOf(text: string) {
  return normalizeHeaderText(text).replace(/[*:：].*$/, '')
}
