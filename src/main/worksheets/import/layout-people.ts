/** Whose the rows of a fixed layout are. Offices number them badly and merge what several share. */

import { isRowOfColumnNumbers } from '../../../shared/columns.ts'
import { normalizeIdCardKey } from '../../../shared/identity.ts'
import { toTrimmedText, withoutBlanks } from '../../../shared/text.ts'
import { hasLostDigits, type WorkbookSheet } from '../../workbooks/index.ts'
import type { SheetLayout } from './layouts.ts'

const ID_CARD_LABELS = ['身份证号', '身份证号码']
const TOTAL = /[合小总共]计/
const YEARS = /^满?\d\d?(\.\d+)?(年(\d+个月)?)?$/

export interface LayoutPeople {
  /** The sheet with every cell that is merged downward in each of its rows. */
  sheet: WorkbookSheet
  rows: number[]
}

/** `labels` say by position what the layout's columns hold. */
export function findLayoutPeople(
  sheet: WorkbookSheet,
  layout: SheetLayout,
  labels: readonly string[],
): LayoutPeople {
  const columns = {
    name: labels.indexOf('姓名'),
    idCard: labels.findIndex((label) => ID_CARD_LABELS.includes(label)),
    years: labels.indexOf('乡镇工作年限'),
  }
  const spread = spreadMergedCells(sheet, layout.dataStartRow, columns.idCard)
  const isPerson = (row: number) =>
    !isRowOfColumnNumbers(sheet.rows[row]) &&
    !isSecondLine(sheet, row, columns) &&
    (isNumberedPerson(sheet.rows[row], columns) || namesPerson(spread, row, columns))
  const rows = sheet.rows.map((_, row) => row).slice(layout.dataStartRow)
  return { sheet: spread, rows: rows.filter(isPerson) }
}

type PersonColumns = Record<'name' | 'idCard' | 'years', number>

/** A shared identity number is left out: the next person must be asked for their own. */
function spreadMergedCells(
  sheet: WorkbookSheet,
  firstDataRow: number,
  idCardColumn: number,
): WorkbookSheet {
  const rows = sheet.rows.map((cells) => [...cells])
  const values = sheet.values.map((cells) => [...cells])
  for (const { firstRow, lastRow, firstColumn } of sheet.merges) {
    if (firstRow < firstDataRow || firstColumn === idCardColumn) continue
    for (let row = firstRow + 1; row <= lastRow && row < rows.length; row++) {
      rows[row][firstColumn] = sheet.rows[firstRow][firstColumn] ?? null
      values[row][firstColumn] = sheet.values[firstRow][firstColumn] ?? null
    }
  }
  return { ...sheet, rows, values }
}

/** Of somebody whose name reaches over several lines only the first line counts. */
function isSecondLine(sheet: WorkbookSheet, row: number, { name, idCard }: PersonColumns) {
  return (
    !sheet.rows[row][idCard] &&
    sheet.merges.some(
      ({ firstRow, lastRow, firstColumn, lastColumn }) =>
        firstRow < row && row <= lastRow && firstColumn <= name && name <= lastColumn,
    )
  )
}

/** A form may be numbered further down than it is filled in. */
function isNumberedPerson(cells: readonly unknown[], { name, idCard, years }: PersonColumns) {
  const first = toTrimmedText(cells[0])
  const isFilledIn = [name, idCard, years].some((column) => cells[column])
  return first !== '' && Number.isFinite(Number(first)) && isFilledIn
}

function namesPerson(sheet: WorkbookSheet, row: number, { name, idCard, years }: PersonColumns) {
  const cells = sheet.rows[row]
  if (
    /^\d{14,17}[\dX]$/.test(normalizeIdCardKey(cells[idCard])) ||
    hasLostDigits(sheet.values[row][idCard], cells[idCard] ?? null)
  )
    return true
  // Beside a total may stand how many people it is of.
  const isTotal =
    /\d/.test(cells[name] ?? '') ||
    cells.slice(0, name + 1).some((cell) => TOTAL.test(withoutBlanks(cell)))
  return Boolean(cells[name]) && !isTotal && YEARS.test(withoutBlanks(cells[years]))
}
