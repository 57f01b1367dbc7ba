import { parsePeriodParts } from '../../../../shared/periods.ts'
import {
  findWorksheetColumn,
  type WorksheetDefinition,
} from '../../../../shared/worksheets/worksheets.ts'
import type { ColumnRow } from '../values.ts'

/** A file may say "2025年" and "03月"; the salary tables name their month in numbers only. */
export function writePeriodsAsNumbers(worksheet: WorksheetDefinition, rows: readonly ColumnRow[]) {
  const yearColumn = findWorksheetColumn(worksheet, '业务年度')?.columnName
  const monthColumn = findWorksheetColumn(worksheet, '月份')?.columnName
  if (!yearColumn || !monthColumn) return
  for (const row of rows) {
    const period = parsePeriodParts(row[yearColumn], row[monthColumn])
    if (period) Object.assign(row, { [yearColumn]: period.year, [monthColumn]: period.month })
  }
}
