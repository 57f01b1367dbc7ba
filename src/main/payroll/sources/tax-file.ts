/*
 * Reads income tax workbooks into lines of person, amount, income item and period. A sheet is
 * first searched for its header row and amount column, and the resulting TaxSheet carries the grid
 * and these positions to the later steps. For the file in use, the first sheet must have both, and
 * its amounts are checked before they are read, because reading parses them loosely. Its other
 * sheets, and the sheets of a further file, are listed only where both headers are found.
 */
import path from 'node:path'
import { normalizeIdCardKey } from '../../../shared/identity.ts'
import { distinct } from '../../../shared/lists.ts'
import { parseNumberLoose, roundMoney, sumMoney } from '../../../shared/money.ts'
import {
  TAX_AMOUNT_HEADERS,
  TAX_ITEM_HEADERS,
  TAX_PERIOD_HEADERS,
  TAX_PERSON_HEADERS,
} from '../../../shared/payroll/sources/source-headers.ts'
import type { ParsedTaxFile, SourcePeriodRange } from '../../../shared/payroll/sources/sources.ts'
import {
  addUpTaxLines,
  type FurtherTaxList,
  incomeItemOf,
  rowOfLine,
  type TaxLine,
} from '../../../shared/payroll/sources/tax-lines.ts'
import { isTotalLabel, toTrimmedText } from '../../../shared/text.ts'
import type { WorkbookSheet } from '../../workbooks/index.ts'
import {
  amountCell,
  assertCellHasResult,
  findHeaderColumn,
  findHeaderRowContainingAll,
  type Grid,
  type GridRow,
  mergedCellValue,
  readWorkbookForParsing,
  sheetToRowArrays,
} from './grid.ts'
import { addPeriodRange, type RowPeriod, rowPeriodReader } from './row-periods.ts'

interface TaxSheet {
  sheet: WorkbookSheet
  grid: Grid
  /**
   * Rows and columns count from 0 here, and -1 stands for a header that was not found.
   */
  headerRow: number
  amountColumn: number
}

interface DatedTaxLine extends TaxLine {
  period: RowPeriod
}

export async function parseTaxWorkbook(filePath: string): Promise<ParsedTaxFile> {
  const [sheet, ...others] = (await readWorkbookForParsing(filePath)).sheets
  if (!sheet) throw new Error('个税文件没有可读取的工作表')
  const list = findTaxList(sheet)
  if (list.headerRow < 0) throw new Error('个税文件缺少“姓名”或“证件号码”表头')
  if (list.amountColumn < 0) throw new Error('个税文件缺少“应补(退)税额”列')
  assertAmounts(list)

  const lines = readTaxLines(list)
  const periods: SourcePeriodRange[] = []
  // The filter also fills periods: addPeriodRange adds a line's range to the array, and a false
  // answer puts the line among those reported as invalidPeriodRows.
  const undated = lines.filter(({ period }) => !addPeriodRange(periods, period))
  const rows = addUpTaxLines(lines)
  return {
    totalTax: sumMoney(rows.map(({ taxAmount }) => taxAmount)),
    rows,
    incomeItems: distinct(lines.map(({ incomeItem }) => incomeItem)).filter(Boolean),
    furtherLists: listTaxSheets(others, (name) => `个税文件的工作表“${name}”`),
    missingIdCards: rows.filter(({ idCard }) => !idCard),
    invalidPeriodRows: undated.map(rowOfLine),
    periods,
  }
}

/** The lists of a tax file that is not the one in use. */
export async function readFurtherTaxLists(filePath: string): Promise<FurtherTaxList[]> {
  const { sheets } = await readWorkbookForParsing(filePath)
  return listTaxSheets(sheets, () => `文件“${path.basename(filePath)}”`)
}

function listTaxSheets(
  sheets: readonly WorkbookSheet[],
  placeOf: (sheetName: string) => string,
): FurtherTaxList[] {
  return sheets
    .map(findTaxList)
    .filter(({ headerRow, amountColumn }) => headerRow >= 0 && amountColumn >= 0)
    .map((list) => ({ place: placeOf(list.sheet.name), lines: readTaxLines(list) }))
}

function findTaxList(sheet: WorkbookSheet): TaxSheet {
  const grid = sheetToRowArrays(sheet)
  const headerRow = findHeaderRowContainingAll(grid, TAX_PERSON_HEADERS)
  // Without a header row the index is -1 and grid[-1] is undefined, so an empty row stands in.
  const amountColumn = findHeaderColumn(grid[headerRow] ?? [], TAX_AMOUNT_HEADERS)
  return { sheet, grid, headerRow, amountColumn }
}

/** Typed where nothing is owed. */
const NO_TAX = /^([-—–―/]+|无|零)$/

/** A text such as 12.34元 would count 0, and that person's tax would not be withheld. */
function assertAmounts({ sheet, grid, headerRow, amountColumn }: TaxSheet) {
  const idCardColumn = findHeaderColumn(grid[headerRow], ['证件号码'])
  for (let row = headerRow + 1; row < grid.length; row++) {
    if (isTotalRow(grid[row], idCardColumn)) continue
    assertCellHasResult(sheet, row, amountColumn)
    const amount = amountCell(sheet, row, amountColumn)
    // Numbers, blanks and signs for nothing pass. NFKC folds full-width signs first, so that －－
    // becomes -- and matches NO_TAX.
    if (typeof amount === 'number' || !amount || NO_TAX.test(amount.normalize('NFKC'))) continue
    // A text with no identity number in its row, such as a note below the table, stops nothing.
    if (normalizeIdCardKey(grid[row][idCardColumn]))
      throw new Error(`个税文件第${row + 1}行税额“${amount}”不是有效金额，请改为数字后重试`)
  }
}

function isTotalRow(cells: GridRow, idCardColumn: number) {
  // A digit in the identity cell makes the row a person's, whatever the other cells say.
  return !/\d/.test(cells[idCardColumn] ?? '') && cells.some(isTotalLabel)
}

function readTaxLines({ sheet, grid, headerRow, amountColumn }: TaxSheet): DatedTaxLine[] {
  const columnOf = (names: readonly string[]) => findHeaderColumn(grid[headerRow], names)
  // Relies on TAX_PERSON_HEADERS holding the name first and the identity number second.
  const [nameColumn, idCardColumn] = TAX_PERSON_HEADERS.map((name) => columnOf([name]))
  const itemColumn = columnOf(TAX_ITEM_HEADERS)
  const periodOf = rowPeriodReader(sheet, grid, headerRow, TAX_PERIOD_HEADERS)
  const lines: DatedTaxLine[] = []
  for (let row = headerRow + 1; row < grid.length; row++) {
    const amount = amountCell(sheet, row, amountColumn)
    // A blank amount gives no line, whereas a typed 0 does.
    if (amount === '' || isTotalRow(grid[row], idCardColumn)) continue
    const period = periodOf(row)
    // The month is set only where the period starts and ends in the same one; a range over several
    // leaves it undefined. The row number counts from 1, as Excel shows it.
    lines.push({
      idCard: normalizeIdCardKey(grid[row][idCardColumn]),
      name: toTrimmedText(grid[row][nameColumn]),
      taxAmount: roundMoney(parseNumberLoose(amount)),
      rowNumber: row + 1,
      incomeItem: incomeItemOf(mergedCellValue(sheet, grid, row, itemColumn)),
      month: period.start === period.end ? period.start : undefined,
      period,
    })
  }
  return lines
}
