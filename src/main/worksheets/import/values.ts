import { toTrimmedText } from '../../../shared/text.ts'
import type { SqlValue } from '../../app/database/index.ts'

export type FileCell = string | number | null

/** A row of a file under its header texts. They come from outside: it must have no prototype. */
export type FileRow = Record<string, FileCell>

/** A row under its column names, as it will stand in the table. */
export type ColumnRow = Record<string, SqlValue>

export function normalizeImportCell(cell: unknown): FileCell {
  if (cell === null || cell === undefined || cell === '') return null
  return typeof cell === 'number' ? cell : String(cell)
}

/** Whether a stored and a file value say the same; "1,234.50" is 1234.5, but 0 is not empty. */
export function sameImportValue(a: unknown, b: unknown): boolean {
  if (a === b) return true
  const isEmpty = isEmptyCell(a)
  if (isEmpty || isEmptyCell(b)) return isEmpty === isEmptyCell(b)
  const difference = isYearMonth(a) && isYearMonth(b) ? Number.NaN : readNumber(a) - readNumber(b)
  return Number.isNaN(difference)
    ? toTrimmedText(a) === toTrimmedText(b)
    : Math.abs(difference) < 1e-6
}

function isEmptyCell(value: unknown): boolean {
  return value === null || value === undefined || value === ''
}

/** 2010.1 is January, 2010.10 October. */
function isYearMonth(value: unknown): boolean {
  return typeof value === 'string' && /^\s*(19|20)\d\d\.\d\d?\s*$/.test(value)
}

/** NaN for whatever is no number or so long that two account numbers would look the same. */
function readNumber(value: unknown): number {
  const text = toTrimmedText(value).replaceAll(',', '')
  const number = text === '' ? Number.NaN : Number(text)
  return Math.abs(number) <= Number.MAX_SAFE_INTEGER ? number : Number.NaN
}
