import { parseNumberLoose, roundMoney } from '../../../shared/money.ts'
import type {
  ParsedSocialSecurityFile,
  SourcePeriodRange,
} from '../../../shared/payroll/sources.ts'
import { toTrimmedText } from '../../../shared/text.ts'
import {
  amountCell,
  findHeaderColumn,
  type Grid,
  type GridRow,
  readFirstSheet,
  sheetToRowArrays,
} from './grid.ts'
import {
  addPeriodRange,
  type PeriodHeaders,
  type RowPeriod,
  rowPeriodReader,
} from './row-periods.ts'

/** An item's text has two parts. */
const ITEM_HEADERS = [
  ['征收品目', '征收品目名称'],
  ['征收项目', '征收项目名称', '征收子目', '征收子目名称'],
]
const AMOUNT_HEADERS = ['应补（退）费额(元)', '应补（退）费额', '应缴费额(元)', '应缴费额']
const PERIOD_HEADERS: PeriodHeaders = {
  start: [
    '费款所属期起',
    '费款所属期开始',
    '费款所属期起始',
    '所属期起',
    '所属期开始',
    '所属期起始',
  ],
  end: ['费款所属期止', '费款所属期终', '费款所属期结束', '所属期止', '所属期结束'],
  single: ['费款所属期', '所属期'],
}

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
  const amountColumn = findHeaderColumn(grid[headerRow], AMOUNT_HEADERS)
  const periodOf = rowPeriodReader(sheet, grid, headerRow, PERIOD_HEADERS)

  const sums = new Map<string, number>()
  const periods: SourcePeriodRange[] = []
  let rowCount = 0
  for (let row = headerRow + 1; row < grid.length; row++) {
    const parts = itemColumns.map((column) => toTrimmedText(grid[row][column]))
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
    sums.set(item, roundMoney((sums.get(item) ?? 0) + parseNumberLoose(amount)))
    rowCount += 1
  }
  return { byItem: Object.fromEntries(sums), rowCount, periods }
}

function findSocialSecurityHeaderRow(grid: Grid) {
  return grid.findIndex(
    (row) => findSocialItemColumns(row).length && findHeaderColumn(row, AMOUNT_HEADERS) >= 0,
  )
}

function findSocialItemColumns(headers: GridRow) {
  return ITEM_HEADERS.map((names) => findHeaderColumn(headers, names)).filter(
    (column) => column >= 0,
  )
}

/** Refuses a row of which the month's share can't be told. */
function isOfMonth(label: string, { start, end }: RowPeriod, month: string) {
  if (!start || !end) throw new Error(`${label}缺少有效所属期，无法确认是否属于${month}`)
  if (end < month || start > month) return false
  if (start !== end) throw new Error(`${label}跨期${start}至${end}，无法单独分离${month}金额`)
  return true
}
