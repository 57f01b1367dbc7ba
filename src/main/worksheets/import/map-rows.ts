/*
 * Turns rows keyed by Excel header into rows keyed by column name, then completes, rewrites and
 * checks them. Each check sits where its evidence still exists: the unit is compared on the raw
 * rows, the people before duplicates are dropped. The later steps work on the shared `rows` array
 * and their results are not read, so their order counts; the totals come last, over the finished
 * values.
 */
import {
  recheckSalaryRowTotals,
  type SalaryTotalsCheck,
} from '../../../shared/worksheets/salary.ts'
import {
  plainAccountValue,
  type WorksheetDefinition,
} from '../../../shared/worksheets/worksheets.ts'
import type { Connection } from '../../app/database/index.ts'
import { applyPersonnelStatusToRows } from '../identity/index.ts'
import { headerKey, importColumnMap } from './headers.ts'
import { assertOnePersonPerNumber } from './pay-guard.ts'
import { dedupeImportRows, type ImportKey, importKeyOf } from './plan.ts'
import { headersIn } from './rows.ts'
import { fillBirthDatesFromIdCards } from './steps/birth-dates.ts'
import { writePeriodsAsNumbers } from './steps/periods.ts'
import { fillTownshipImportIdCards, fillTownshipImportUnits } from './steps/township.ts'
import { assertImportUnitMatches } from './unit-guard.ts'
import { type ColumnRow, type FileRow, normalizeImportCell } from './values.ts'

export interface MappedRows {
  rows: ColumnRow[]
  key: ImportKey | undefined
  totals: SalaryTotalsCheck
}

/** Turns the rows of a file into rows of the worksheet's table, completed and checked. */
export function mapImportRows(
  db: Connection,
  fileName: string,
  worksheet: WorksheetDefinition,
  fileRows: readonly FileRow[],
): MappedRows {
  const columnMap = importColumnMap(worksheet)
  assertImportUnitMatches(db, fileName, worksheet, fileRows, columnMap)
  const key = importKeyOf(worksheet)
  const headers = headersIn(fileRows).flatMap((header) => {
    const column = columnMap.get(headerKey(header))
    return column ? { header, columnName: column.columnName } : []
  })

  const mappedRows = fileRows
    .map((row) => toColumnRow(row, headers))
    .filter((row) => row !== undefined)
  assertOnePersonPerNumber(worksheet, mappedRows, key)
  let rows = dedupeImportRows(mappedRows, key)
  if (worksheet.name === '乡镇补贴') {
    fillTownshipImportIdCards(db, worksheet, rows)
    // A row without a number was keyless in the first pass and could match nothing; once filled
    // in, it may double another. Keyless rows lead, so the row that brought its own number comes
    // later and wins.
    rows = dedupeImportRows(rows, key)
    fillTownshipImportUnits(db, worksheet, rows)
  }
  if (worksheet.name === '在编教职工基本信息') fillBirthDatesFromIdCards(worksheet, rows)
  writePeriodsAsNumbers(worksheet, rows)
  applyPersonnelStatusToRows(db, worksheet, rows)
  return { rows, key, totals: recheckSalaryRowTotals(worksheet, rows) }
}

function toColumnRow(
  fileRow: FileRow,
  headers: readonly { header: string; columnName: string }[],
): ColumnRow | undefined {
  const row: ColumnRow = Object.create(null)
  let isMapped = false
  for (const { header, columnName } of headers) {
    // An absent header leaves the column unset, not null, so planning does not compare it with the
    // record.
    if (!(header in fileRow)) continue
    row[columnName] = plainAccountValue(columnName, normalizeImportCell(fileRow[header]))
    isMapped = true
  }
  // Blank cells under a known header still keep the row.
  return isMapped ? row : undefined
}
