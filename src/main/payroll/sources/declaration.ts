/*
 * Sums the amounts of a social security declaration by item. It finds the header row, then takes
 * every row below it that has an item text, lists its period and adds its amount. A target month
 * lets rows that lie wholly outside it drop out, while an unclear period or a non-numeric amount
 * throws, so a partial sum is never returned.
 */
import { parseNumberLoose, roundMoney } from '../../../shared/money.ts'
import {
  DECLARATION_AMOUNT_HEADERS,
  DECLARATION_ITEM_HEADERS,
  DECLARATION_PERIOD_HEADERS,
} from '../../../shared/payroll/sources/source-headers.ts'
import type {
  ParsedSocialSecurityFile,
  SourcePeriodRange,
} from '../../../shared/payroll/sources/sources.ts'
import { toTrimmedText } from '../../../shared/text.ts'
import {
  amountCell,
  findHeaderColumn,
  type Grid,
  type GridRow,
  readFirstSheet,
  sheetToRowArrays,
} from './grid.ts'
import { addPeriodRange, type RowPeriod, rowPeriodReader } from './row-periods.ts'

/** With a target month only its rows are summed; the periods of all rows are listed. */
export async function parseSocialSecurityWorkbook(
  filePath: string,
  targetMonth?: string,
): Promise<ParsedSocialSecurityFile> {
  const sheet = await readFirstSheet(filePath, '社保文件')
  const grid = sheetToRowArrays(sheet)
  const headerRow = findSocialSecurityHeaderRow(grid)
  if (headerRow < 0) throw new Error('社保文件缺少“征收品目/征收项目”或“应补（退）费额(元)”表头')
  const itemColumns = findSocialItemColumns(grid[headerRow])
  const amountColumn = findHeaderColumn(grid[headerRow], DECLARATION_AMOUNT_HEADERS)
  const periodOf = rowPeriodReader(sheet, grid, headerRow, DECLARATION_PERIOD_HEADERS)

  const sums = new Map<string, number>()
  const periods: SourcePeriodRange[] = []
  let rowCount = 0
  for (let row = headerRow + 1; row < grid.length; row++) {
    const parts = itemColumns.map((column) => toTrimmedText(grid[row][column]))
    // Several item columns form one key: two filled cells give "A B", one filled cell gives "A". A
    // row with neither is passed over before its period is read or listed.
    const item = parts.filter(Boolean).join(' ')
    if (!item) continue
    const period = periodOf(row)
    const amount = amountCell(sheet, row, amountColumn)
    addPeriodRange(periods, period)
    if (targetMonth) {
      const label = `社保第${row + 1}行「${item}」`
      if (!isOfMonth(label, period, targetMonth)) continue
      if (typeof amount !== 'number') throw new Error(`${label}本期金额无效，请核实原始表格`)
    }
    // Rounding after every addition keeps float noise from building up over many rows. Without a
    // target month a non-numeric amount gets here and is left to parseNumberLoose.
    sums.set(item, roundMoney((sums.get(item) ?? 0) + parseNumberLoose(amount)))
    rowCount += 1
  }
  return { byItem: Object.fromEntries(sums), rowCount, periods }
}

function findSocialSecurityHeaderRow(grid: Grid) {
  // One row must hold both an item header and the amount header, so a title line that has only one
  // of them is not taken for the header row.
  return grid.findIndex(
    (row) =>
      findSocialItemColumns(row).length && findHeaderColumn(row, DECLARATION_AMOUNT_HEADERS) >= 0,
  )
}

function findSocialItemColumns(headers: GridRow) {
  return DECLARATION_ITEM_HEADERS.map((names) => findHeaderColumn(headers, names)).filter(
    (column) => column >= 0,
  )
}

/** Refuses a row of which the month's share can't be told. */
function isOfMonth(label: string, { start, end }: RowPeriod, month: string) {
  if (!start || !end) throw new Error(`${label}缺少有效所属期，无法确认是否属于${month}`)
  // This has to come before the check for equal bounds. For 2025-03, a row of 2025-01 to 2025-02
  // is merely skipped, while 2025-02 to 2025-03 passes here and throws on the next line.
  if (end < month || start > month) return false
  if (start !== end) throw new Error(`${label}跨期${start}至${end}，无法单独分离${month}金额`)
  return true
}
