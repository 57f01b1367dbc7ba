/** What is written above the columns of a school-hired workbook. */

import { periodOfKey } from '../../../shared/periods.ts'
import { parseYearMonth } from '../../../shared/temp-payroll/year-month.ts'
import { normalizeHeaderText, toTrimmedText } from '../../../shared/text.ts'
import { cellNumber, type Grid } from '../../payroll/sources/index.ts'
import type { WorkbookSheet } from '../../workbooks/index.ts'

/** A month as the sheet gives it, and the words that lead to it. */
export interface StatedMonth {
  period: string
  place: string
}

const DATE = /\d{4}\s*[-/年.]\s*\d{1,2}(?:\s*[-/月.]\s*\d{1,2}(?!\d)日?)?/g
const DEED =
  '(?:制表|制单|编制|填表|填报|填制|填写|打印|导出|发放|支付|付款|发薪|代发|转账|审核|复核|报送|上报|签字)'
/** 制表日期 or 发放时间, but not 发放月份 */
const DAY_OF_DEED = new RegExp(`${DEED}(?:日期|时间|日)\\s*[:：]?\\s*$`)
/** 制表人：李四 */
const DOER = new RegExp(`${DEED}(?:人|[:：])`)

/** `above` is the rows above the header. */
export function readHeading(sheet: WorkbookSheet, above: Grid) {
  const texts = above.flat().map((cell) => withoutDays(toTrimmedText(cell)))
  const title = texts.find((text) => text.length > 4 && !/[:：]$/.test(text)) ?? ''
  const month = Number(title.match(/(\d{1,2})\s*月/)?.[1])
  const titleMonth = month >= 1 && month <= 12 ? month : 0
  return {
    unitName: findLabelledCellValue(above, '单位名称'),
    preparedBy: findLabelledCellValue(above, '填表人'),
    reviewedBy: findLabelledCellValue(above, '复核人'),
    title,
    titleMonth,
    statedMonth: findStatedMonth(sheet, above, titleMonth),
  }
}

/** By its label, else the first date that is not the day on which the sheet was made or paid. */
function findStatedMonth(
  sheet: WorkbookSheet,
  above: Grid,
  titleMonth: number,
): StatedMonth | undefined {
  for (const label of ['所属月份', '月份']) {
    const period = parseYearMonth(findLabelledCellValue(above, label))
    if (period) return { period, place: `“${label}”` }
  }
  const dates = above.flatMap((cells, row) =>
    cells.flatMap((_, column) => datesIn(sheet, cells, row, column)),
  )
  return dates.find(({ period, label, isWhole }) => {
    if (!period || DAY_OF_DEED.test(label)) return false
    const isOfTitle = !titleMonth || periodOfKey(period).month === titleMonth
    return !isWhole || (isOfTitle && !DOER.test(label))
  })
}

/** Each with the words before it, which may stand in the cell to the left. */
function datesIn(sheet: WorkbookSheet, cells: Grid[number], row: number, column: number) {
  const text = toTrimmedText(cells[column])
  const place = `第 ${row + 1} 行的“${text}”`
  const labelBeside = toTrimmedText(cells.slice(0, column).findLast(toTrimmedText))
  const dates = Array.from(text.matchAll(DATE), ({ 0: date, index }) => ({
    period: parseYearMonth(date),
    place,
    label: text.slice(0, index) || labelBeside,
    isWhole: isWholeDate(date),
  }))
  const held = cellNumber(sheet, row, column)
  // A number that is shown as itself is no date.
  if (dates.length || String(held) === text) return dates
  return [{ period: parseYearMonth(held), place, label: labelBeside, isWhole: text.includes('日') }]
}

/** 2025年3月3日, but not 2025年3月. */
function isWholeDate(date: string): boolean {
  return date.match(/\d+/g)?.length === 3
}

function withoutDays(text: string): string {
  return text.replace(DATE, (date) => (isWholeDate(date) ? '' : date))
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
