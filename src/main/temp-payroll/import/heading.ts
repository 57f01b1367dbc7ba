/** What is written above the columns of a school-hired workbook. */

import { parseYearMonth } from '../../../shared/temp-payroll/year-month.ts'
import { normalizeHeaderText, toTrimmedText } from '../../../shared/text.ts'
import { cellNumber, type Grid } from '../../payroll/sources/index.ts'
import type { WorkbookSheet } from '../../workbooks/index.ts'

/** `above` is the rows above the header. */
export function readHeading(above: Grid) {
  const texts = above.flat().map(toTrimmedText)
  const title = texts.find((text) => text.length > 4) ?? ''
  const month = Number(title.match(/(\d{1,2})\s*月/)?.[1])
  return {
    unitName: findLabelledCellValue(above, '单位名称'),
    preparedBy: findLabelledCellValue(above, '填表人'),
    reviewedBy: findLabelledCellValue(above, '复核人'),
    title,
    titleMonth: month >= 1 && month <= 12 ? month : 0,
  }
}

export function detectTemporaryPayrollHeaderMonth(sheet: WorkbookSheet, above: Grid): string {
  const labelled = ['所属月份', '月份'].map((label) => findLabelledCellValue(above, label))
  const dates = above.flatMap((cells, row) =>
    cells.flatMap((cell, column) => {
      const [text, held] = [toTrimmedText(cell), cellNumber(sheet, row, column)]
      // A number that is shown as itself is no date.
      return [/[-/年.]/.test(text) ? text : '', String(held) === text ? '' : held]
    }),
  )
  return [...labelled, ...dates].map(parseYearMonth).find(Boolean) ?? ''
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
