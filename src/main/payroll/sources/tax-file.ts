import { normalizeIdCardKey } from '../../../shared/identity.ts'
import { parseNumberLoose, roundMoney, sumMoney } from '../../../shared/money.ts'
import type {
  ParsedTaxFile,
  SourcePeriodRange,
  TaxFileRow,
} from '../../../shared/payroll/sources.ts'
import { toTrimmedText } from '../../../shared/text.ts'
import {
  amountCell,
  assertCellHasResult,
  findHeaderColumn,
  findHeaderRowContainingAll,
  readFirstSheet,
  sheetToRowArrays,
} from './grid.ts'
import { addPeriodRange, type PeriodHeaders, rowPeriodReader } from './row-periods.ts'

const PERSON_HEADERS = ['姓名', '证件号码']
const AMOUNT_HEADERS = ['应补（退）税额', '本期应补（退）税额']
const PERIOD_HEADERS: PeriodHeaders = {
  start: ['税款所属期起', '税款所属期开始', '税款所属期起始', '所得期间起'],
  end: ['税款所属期止', '税款所属期终', '税款所属期结束', '所得期间止'],
  single: ['税款所属期', '所得期间'],
}

export async function parseTaxWorkbook(filePath: string): Promise<ParsedTaxFile> {
  const sheet = await readFirstSheet(filePath, '个税文件')
  const grid = sheetToRowArrays(sheet)
  const headerRow = findHeaderRowContainingAll(grid, PERSON_HEADERS)
  if (headerRow < 0) throw new Error('个税文件缺少“姓名”或“证件号码”表头')
  const headers = grid[headerRow]
  const [nameColumn, idCardColumn] = PERSON_HEADERS.map((name) => findHeaderColumn(headers, [name]))
  const amountColumn = findHeaderColumn(headers, AMOUNT_HEADERS)
  if (amountColumn < 0) throw new Error('个税文件缺少“应补(退)税额”列')
  const periodOf = rowPeriodReader(sheet, grid, headerRow, PERIOD_HEADERS)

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
