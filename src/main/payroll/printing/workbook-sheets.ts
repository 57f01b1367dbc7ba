/*
 * Turns one sheet of a workbook into the texts, column widths and merges of a print model. The
 * last cell with text sets the size, the tax column may widen it, and rows, columns and merges are
 * all cut to that one range. On the active sheet, amounts from the tax file replace the texts of
 * the tax column; taxByIdCardForWorkbook prepares them beforehand from both files. The workbook
 * itself is not changed, so the tax appears in the model only.
 */
import { normalizeIdCardKey } from '../../../shared/identity.ts'
import { roundMoney } from '../../../shared/money.ts'
import { ACTIVE_SHEET_NAME, taxAmountsByIdCard } from '../../../shared/payroll/sources/sources.ts'
import type { Paper } from '../../../shared/print/kinds.ts'
import { findIdentityColumns, type PrintSheetModel, salarySheetLook } from '../../print/index.ts'
import {
  assertRangeFits,
  findSheet,
  type Workbook,
  type WorkbookSheet,
} from '../../workbooks/index.ts'
import { parseSalaryWorkbook, parseTaxWorkbook } from '../sources/index.ts'

/**
 * Keys must have the form that normalizeIdCardKey gives, because taxColumn looks them up that way.
 */
export type TaxByIdCard = ReadonlyMap<string, number>

/** Of each group, the first sheet that the workbook has is printed. */
export const WORKBOOK_SHEET_GROUPS = [[ACTIVE_SHEET_NAME], ['遗属补助', '遗补']]

/** C, X and Y of 公办在职. */
const COLUMNS = { idCard: 2, housingFund: 23, tax: 24 }
/**
 * 公积金 is searched for in this many rows from the top, so the word further down is not taken for a
 * header.
 */
const HEADER_ROWS = 8
/** No paper holds so many, and the browser would need minutes to find that out. */
const MOST_COLUMNS = 256

/** Nothing when the sheet is missing or empty. */
export function workbookSheetToPrintModel(
  workbook: Workbook,
  sheetName: string,
  { paper, taxByIdCard }: { paper: Paper; taxByIdCard?: TaxByIdCard },
): PrintSheetModel | undefined {
  const sheet = findSheet(workbook, sheetName)
  if (!sheet) return undefined
  const tax = sheetName === ACTIVE_SHEET_NAME ? taxColumn(sheet, taxByIdCard) : undefined
  const last = lastUsedCell(sheet)
  // The tax column may lie to the right of the last text: with text up to 23 and the tax at 24,
  // the length is 25. Without text and tax it is -1 + 1 = 0, and nothing is printed.
  const length = Math.max(last.column, tax?.column ?? -1) + 1
  if (!length) return undefined
  // This has to come before the grid is built: a single stray text in XFD65000 would otherwise ask
  // for 65,000 × 16,384 cells.
  assertRangeFits(sheet, last.row + 1, length, MOST_COLUMNS)

  const eachColumn = <Value>(read: (column: number) => Value) =>
    Array.from({ length }, (_, column) => read(column))
  const cells = sheet.rows
    .slice(0, last.row + 1)
    .map((texts, row) =>
      eachColumn((column) => (column === tax?.column ? tax.texts[row] : (texts[column] ?? ''))),
    )
  // Merges that start outside the printed range are dropped and the others cut at its edge: with a
  // last row of 3, a merge down to row 10 ends at 3. A missing or zero column width becomes 50.
  return {
    ...salarySheetLook(paper),
    cells,
    colWidths: eachColumn((column) => Math.round(sheet.columns?.[column]?.pixelWidth || 50)),
    hiddenCols: eachColumn((column) => sheet.columns?.[column]?.isHidden ?? false),
    merges: sheet.merges
      .filter(({ firstRow, firstColumn }) => firstRow >= 0 && firstColumn >= 0)
      .filter(({ firstRow, firstColumn }) => firstRow <= last.row && firstColumn < length)
      .map((merge) => ({
        ...merge,
        lastRow: Math.min(merge.lastRow, last.row),
        lastColumn: Math.min(merge.lastColumn, length - 1),
      })),
    identityCols: findIdentityColumns(cells),
  }
}

/** The tax of the people in service. */
export async function taxByIdCardForWorkbook(
  salaryWorkbookPath: string,
  taxWorkbookPath: string,
): Promise<TaxByIdCard> {
  const [salary, tax] = await Promise.all([
    parseSalaryWorkbook(salaryWorkbookPath),
    parseTaxWorkbook(taxWorkbookPath),
  ])
  // The tax file may list people who are not in service; their amounts are left out.
  const active = new Set(salary.activePeople.map(({ idCard }) => idCard))
  return new Map(Object.entries(taxAmountsByIdCard(tax)).filter(([idCard]) => active.has(idCard)))
}

/** Cells that are only formatted are not printed; -1 where there is no text at all. */
function lastUsedCell({ rows, merges }: WorkbookSheet): { row: number; column: number } {
  const isFilled = (text?: string | null) => Boolean(text?.trim())
  const ends = [
    ...rows.map((texts, row) => {
      const column = texts.findLastIndex(isFilled)
      // A row without text gives -1 for both, so it cannot extend the sheet. A merge counts up to
      // its far corner, but only if its first cell has text.
      return { row: column < 0 ? -1 : row, column }
    }),
    ...merges
      .filter(({ firstRow, firstColumn }) => isFilled(rows[firstRow]?.[firstColumn]))
      .map(({ lastRow, lastColumn }) => ({ row: lastRow, column: lastColumn })),
  ]
  const furthest = (side: 'row' | 'column') =>
    ends.reduce((last, end) => Math.max(last, end[side]), -1)
  return { row: furthest('row'), column: furthest('column') }
}

/** Column Y with the amounts of the tax file and its header; nothing when it is not for the tax. */
function taxColumn(sheet: WorkbookSheet, taxByIdCard?: TaxByIdCard) {
  // The rows begin at the sheet's first used column, so positions shift: if that is 1, column Y is
  // found at 23.
  const column = COLUMNS.tax - sheet.firstColumn
  if (column < 0 || column >= (sheet.columnCount ?? 0)) return undefined
  // Takes the column as counted in the workbook, not in the rows, and gives one text per row, so
  // that the lists below share their row numbers.
  const textsOf = (own: number) => sheet.rows.map((row) => row[own - sheet.firstColumn] ?? '')
  const amounts = textsOf(COLUMNS.idCard).map((text) => taxByIdCard?.get(normalizeIdCardKey(text)))
  const isFundHeader = textsOf(COLUMNS.housingFund)
    .slice(0, HEADER_ROWS)
    .map((text) => text.includes('公积金'))
  // Without a 公积金 header in X and without a single matching person, column Y may hold something
  // else and is printed as it stands.
  if (!isFundHeader.includes(true) && amounts.every((amount) => amount === undefined))
    return undefined

  // An amount of 15 becomes 15.00. Rows without an amount, such as titles and totals, keep their
  // own text.
  const texts = textsOf(COLUMNS.tax).map((text, row) =>
    amounts[row] === undefined ? text : roundMoney(amounts[row]).toFixed(2),
  )
  // Only a blank cell beside a 公积金 header is filled, so a header already written in Y is kept.
  const header = isFundHeader.findIndex((isHeader, row) => isHeader && !texts[row].trim())
  if (header >= 0) texts[header] = '个税'
  return { column, texts }
}
