import { roundMoney } from '../../shared/money.ts'
import { clamp } from '../../shared/numbers.ts'
import {
  isCountField,
  type WorksheetColumn,
  type WorksheetField,
  type WorksheetValue,
  worksheetColumnType,
} from '../../shared/worksheets/worksheets.ts'

/** How the values of a record look, in the table and beside it. */

/** Stands where a record has no value. */
export const NO_VALUE = '—'

export function isNumberField(field: WorksheetField): boolean {
  return worksheetColumnType(field) === 'REAL'
}

export function cellText(field: WorksheetField, value: WorksheetValue | undefined): string {
  const isAmount = typeof value === 'number' && isNumberField(field) && !isCountField(field.name)
  return isAmount ? roundMoney(value).toFixed(2) : String(value ?? '')
}

/** What a field's box says while it is empty; the shipped descriptions only name a data type. */
export function fieldHint({ desc = '' }: WorksheetField): string {
  return ['String text', 'Double number'].includes(desc) ? '' : desc
}

const NARROWEST = 64
const WIDEST = 280
/** The name never leaves the sight, so it must leave room for the others. */
const WIDEST_NAME = 160
/** The cell's own space, and in the header the sort mark's. */
const CELL_SPACE = 18
const HEADER_SPACE = 38

/** Wide enough for every identity number and code; only long remarks are cut. */
export function columnWidth(
  column: WorksheetColumn,
  rows: readonly Record<string, WorksheetValue | undefined>[],
): number {
  let width = textWidth(column.name) + HEADER_SPACE
  for (const row of rows)
    width = Math.max(width, textWidth(cellText(column, row[column.columnName])) + CELL_SPACE)
  const widest = column.name === '姓名' ? WIDEST_NAME : WIDEST
  return Math.ceil(clamp(width, NARROWEST, widest))
}

/** In the size of the tables, a little generous: measuring would lay out every cell. */
function textWidth(text: string): number {
  let width = 0
  for (let index = 0; index < text.length; index += 1)
    width += text.charCodeAt(index) < 0x2000 ? 7.6 : 13
  return width
}
