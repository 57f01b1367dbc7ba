/*
 * Fills an empty 出生日期 from the digits inside 身份证号码, changing the rows in place. A date that the
 * file gives is kept, and a worksheet lacking either column is left alone.
 */
import { normalizeIdCardKey } from '../../../../shared/identity.ts'
import { toTrimmedText } from '../../../../shared/text.ts'
import {
  findWorksheetColumn,
  type WorksheetDefinition,
} from '../../../../shared/worksheets/worksheets.ts'
import type { ColumnRow } from '../values.ts'

export function fillBirthDatesFromIdCards(
  worksheet: WorksheetDefinition,
  rows: readonly ColumnRow[],
) {
  const idCardColumn = findWorksheetColumn(worksheet, '身份证号码')?.columnName
  const birthDateColumn = findWorksheetColumn(worksheet, '出生日期')?.columnName
  if (!idCardColumn || !birthDateColumn) return
  for (const row of rows) {
    if (toTrimmedText(row[birthDateColumn])) continue
    const birthDate = birthDateFromIdCard(row[idCardColumn])
    if (birthDate) row[birthDateColumn] = birthDate
  }
}

/** Eight digits, or "" when the number names no real day. */
export function birthDateFromIdCard(value: unknown): string {
  const digits = /^\d{6}(\d{8})\d{3}[\dX]$/.exec(normalizeIdCardKey(value))?.[1]
  if (!digits) return ''
  const isoDate = `${digits.slice(0, 4)}-${digits.slice(4, 6)}-${digits.slice(6)}`
  const time = Date.parse(isoDate)
  // A day such as 30 February may fail to parse or roll over into March; writing the time back as
  // text and comparing it catches the second case.
  const isRealDay = !Number.isNaN(time) && new Date(time).toISOString().slice(0, 10) === isoDate
  return isRealDay ? digits : ''
}
