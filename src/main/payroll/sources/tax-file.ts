import { normalizeIdCardKey } from '../../../shared/identity.ts'
import { parseNumberLoose, roundMoney, sumMoney } from '../../../shared/money.ts'
import {
  TAX_AMOUNT_HEADERS,
  TAX_PERIOD_HEADERS,
  TAX_PERSON_HEADERS,
} from '../../../shared/payroll/sources/source-headers.ts'
import type {
  ParsedTaxFile,
  SourcePeriodRange,
  TaxFileRow,
} from '../../../shared/payroll/sources/sources.ts'
import { toTrimmedText } from '../../../shared/text.ts'
import {
  amountCell,
  assertCellHasResult,
  findHeaderColumn,
  findHeaderRowContainingAll,
  readFirstSheet,
  sheetToRowArrays,
} from './grid.ts'
import { addPeriodRange, rowPeriodReader } from './row-periods.ts'

export async function parseTaxWorkbook(filePath: string): Promise<ParsedTaxFile> {
  const sheet = await readFirstSheet(filePath, '个税文件')
  const grid = sheetToRowArrays(sheet)
  const headerRow = findHeaderRowContainingAll(grid, TAX_PERSON_HEADERS)
  if (headerRow < 0) throw new Error('个税文件缺少“姓名”或“证件号码”表头')
  const headers = grid[headerRow]
  const [nameColumn, idCardColumn] = TAX_PERSON_HEADERS.map((name) =>
    findHeaderColumn(headers, [name]),
  )
  const amountColumn = findHeaderColumn(headers, TAX_AMOUNT_HEADERS)
  if (amountColumn < 0) throw new Error('个税文件缺少“应补(退)税额”列')
  const periodOf = rowPeriodReader(sheet, grid, headerRow, TAX_PERIOD_HEADERS)

  const rows: TaxFileRow[] = []
  const invalidPeriodRows: TaxFileRow[] = []
  const periods: SourcePeriodRange[] = []
  for (let row = headerRow + 1; row < grid.length; row++) {
    assertCellHasResult(sheet, row, amountColumn)
    const amount = amountCell(sheet, row, amountColumn)
    if (amount === '') continue
    const taxRow = {
      idCard: normalizeIdCardKey(grid[row][idCardColumn]),
      name: toTrimmedText(grid[row][nameColumn]),
      taxAmount: roundMoney(parseNumberLoose(amount)),
      rowNumber: row + 1,
    }
    rows.push(taxRow)
    if (!addPeriodRange(periods, periodOf(row))) invalidPeriodRows.push(taxRow)
  }
  return {
    totalTax: sumMoney(rows.map(({ taxAmount }) => taxAmount)),
    rows,
    missingIdCards: rows.filter(({ idCard }) => !idCard),
    invalidPeriodRows,
    periods,
  }
}
