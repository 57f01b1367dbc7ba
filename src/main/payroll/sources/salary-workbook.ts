/*
 * Reads the unit's salary workbook into people and totals, for the active staff and, where there
 * is such a sheet, the survivors. Both public parsers find the sheets and go through parseSheets;
 * the one for paying also refuses misplaced columns before it and survivors without a total after
 * it. Cells are found by fixed column letters, and rows by what they hold: a valid ID card marks a
 * person, 合计 in the name column a total. Row indexes count from 0 throughout, while a person's
 * rowNumber counts from 1 as the user sees it.
 */
import { columnIndex } from '../../../shared/columns.ts'
import { isIdCard18, normalizeIdCardKey } from '../../../shared/identity.ts'
import { formatMoneyZh, parseNumberLoose, roundMoney } from '../../../shared/money.ts'
import {
  ACTIVE_SHEET_NAME,
  type ParsedSalaryWorkbook,
  SALARY_WORKBOOK_FORM,
  type SalaryWorkbookPerson,
} from '../../../shared/payroll/sources/sources.ts'
import { sumOfPeople } from '../../../shared/payroll/tables/salary-people.ts'
import { toTrimmedText, withoutBlanks } from '../../../shared/text.ts'
import { findSheet, type Workbook, type WorkbookSheet } from '../../workbooks/index.ts'
import {
  amountCell,
  findFailedCell,
  type GridRow,
  readAmount,
  readWorkbookForParsing,
  sheetToRowArrays,
} from './grid.ts'
import {
  ACCOUNT,
  ACTIVE_PERSON_COLUMNS,
  ACTIVE_TOTAL_COLUMNS,
  type Columns,
  ID_CARD,
  NAME,
  NUMBER,
  SURVIVOR_PERSON_COLUMNS,
  SURVIVOR_TOTAL_COLUMNS,
} from './salary-columns.ts'
import {
  assertColumnsInPlace,
  assertSurvivorsHaveTotals,
  type SalarySheets,
} from './salary-layout.ts'

export async function parseSalaryWorkbook(filePath: string): Promise<ParsedSalaryWorkbook> {
  return parseSheets(findSalarySheets(await readWorkbookForParsing(filePath)))
}

/** As the month's source: refuses amounts that would be paid as others, or not at all. */
export async function parseSalaryWorkbookToPay(filePath: string): Promise<ParsedSalaryWorkbook> {
  const sheets = findSalarySheets(await readWorkbookForParsing(filePath))
  // Has to precede the parsing: with a column shifted, the amounts would be read from the wrong
  // cells without any error.
  assertColumnsInPlace(sheets)
  const parsed = parseSheets(sheets)
  assertSurvivorsHaveTotals(sheets.survivors?.name, parsed.survivorPeople)
  return parsed
}

function findSalarySheets(workbook: Workbook): SalarySheets {
  const active = findSheet(workbook, ACTIVE_SHEET_NAME)
  if (!active) throw new Error(`工资表缺少“公办在职”工作表。${SALARY_WORKBOOK_FORM}`)
  // 遗补 goes before 遗属补助 when both exist. Without either, survivors is undefined and the workbook
  // still parses.
  return { active, survivors: findSheet(workbook, '遗补') ?? findSheet(workbook, '遗属补助') }
}

function parseSheets({ active, survivors }: SalarySheets): ParsedSalaryWorkbook {
  // A survivor sheet with nothing filled in needs no total row; one with any content but no 合计
  // makes the summary throw.
  const hasSurvivors = survivors?.rows.some((row) => row.some(Boolean))
  const activePeople = readActiveWorkbookPeople(active)
  const survivorPeople = survivors ? readSurvivorWorkbookPeople(survivors) : []
  const parsed = {
    active: readAmounts(active, findActiveTotalRow(active), ACTIVE_TOTAL_COLUMNS),
    survivor: survivors && hasSurvivors ? summarizeSurvivorWorkbookTotals(survivors) : {},
    activePeople,
    survivorPeople,
  }
  // Wrong totals are returned as messages, not thrown, so the caller decides what to do with them.
  const wrongTotals = [
    ...describeWrongTotal(active, activePeople, { 应发: 'S', 实发: 'AC' }),
    ...(survivors ? describeWrongTotal(survivors, survivorPeople, { 合计: 'AC' }) : []),
  ]
  return { ...parsed, ...(wrongTotals.length && { wrongTotals }) }
}

export function findActiveTotalRow(sheet: WorkbookSheet): number {
  const row = findLastTotalRow(sheet)
  if (row < 0) throw new Error(`公办在职表未找到“合计”行。${SALARY_WORKBOOK_FORM}`)
  return row
}

export function readActiveWorkbookPeople(sheet: WorkbookSheet): SalaryWorkbookPerson[] {
  return readPeople(sheet, (row) => {
    const amounts = readAmounts(sheet, row, ACTIVE_PERSON_COLUMNS)
    // 其他一 is no column of the sheet but the sum of O and P: 200 and 150 give 350.
    return {
      序号: parseNumberLoose(amountCell(sheet, row, NUMBER)),
      ...amounts,
      其他一: roundMoney(amounts.乡镇补贴 + amounts.边远补贴),
    }
  })
}

/**
 * The lowest one, for subtotals stand above it; -1 without any. A line below it such as
 * 以上合计人民币… has no amounts.
 */
function findLastTotalRow(sheet: WorkbookSheet) {
  const grid = sheetToRowArrays(sheet)
  // Blanks are removed first, so a spaced 合 计 is found too.
  const isTotal = (cells: GridRow) => withoutBlanks(cells[NAME]).includes('合计')
  const row = grid.findLastIndex((cells, row) => isTotal(cells) && hasAmounts(sheet, row, cells))
  // If no 合计 row has amounts, the lowest one is taken all the same, so a sheet with an empty total
  // row still has one.
  return row < 0 ? grid.findLastIndex(isTotal) : row
}

/**
 * Columns up to the name are ignored, since a number there is no amount. A failed cell counts, or
 * a total row whose formulas all failed would be passed over for a subtotal above it.
 */
function hasAmounts(sheet: WorkbookSheet, row: number, cells: GridRow) {
  return cells.some(
    (_, column) =>
      column > NAME &&
      (typeof amountCell(sheet, row, column) === 'number' || findFailedCell(sheet, row, column)),
  )
}

/** A formula misses rows that were added below its last one, and a row without a number is not read. */
function describeWrongTotal(
  sheet: WorkbookSheet,
  people: readonly SalaryWorkbookPerson[],
  columns: Columns,
): string[] {
  const totalRow = findLastTotalRow(sheet)
  if (totalRow < 0) return []
  const stated = readAmounts(sheet, totalRow, columns)
  const rows = people.map(({ rowNumber }) => ({
    values: readAmounts(sheet, rowNumber - 1, columns),
  }))
  const items = Object.keys(columns)
  // Half a yuan per person is tolerated, as much as rounding each row to whole yuan can add up to:
  // with 10 people a difference of 4 passes and one of 6 is reported.
  const isFarOff = (item: string) =>
    Math.abs(stated[item] - sumOfPeople(rows, item)) > people.length / 2
  if (!items.some(isFarOff)) return []

  const list = (amountOf: (item: string) => number) =>
    items.map((item) => `${item} ${formatMoneyZh(amountOf(item))}`).join('、')
  // Looks above the total for the likely cause: named lines with pay but no valid ID card, which
  // readPeople leaves out.
  const unread = sheetToRowArrays(sheet)
    .slice(0, totalRow)
    .flatMap((cells, row) => {
      const name = toTrimmedText(cells[NAME])
      const isPaid = Object.values(columns).some(
        (letters) => parseNumberLoose(amountCell(sheet, row, columnIndex(letters))) !== 0,
      )
      // Subtotals and lines of bare column numbers are no people and would be false leads.
      const isLine = name && !/[合小总共]计|^\d+$/.test(withoutBlanks(name))
      return isLine && isPaid && !isIdCard18(cells[ID_CARD]) ? `第 ${row + 1} 行（${name}）` : []
    })
  const remark = unread.length
    ? `${unread.join('、')}有工资，但没有有效的身份证号，没有读入；请补上后重试`
    : '请检查合计行的公式是否包括了每一个人'
  return [
    `工资表“${sheet.name}”第 ${totalRow + 1} 行的合计是${list((item) => stated[item])}，而读到的 ${people.length} 人加起来是${list((item) => sumOfPeople(rows, item))}。${remark}`,
  ]
}

function summarizeSurvivorWorkbookTotals(sheet: WorkbookSheet) {
  const row = findLastTotalRow(sheet)
  if (row < 0) throw new Error('遗补表未找到“合计”行')
  const totals = readAmounts(sheet, row, SURVIVOR_TOTAL_COLUMNS)
  // A headcount of 0 in column Q falls back to column A of the same row.
  return { ...totals, 人数: totals.人数 || readAmount(sheet, row, NUMBER) }
}

function readSurvivorWorkbookPeople(sheet: WorkbookSheet): SalaryWorkbookPerson[] {
  return readPeople(sheet, (row) => readAmounts(sheet, row, SURVIVOR_PERSON_COLUMNS))
}

function readPeople(
  sheet: WorkbookSheet,
  readValues: (row: number) => Record<string, number>,
): SalaryWorkbookPerson[] {
  return sheetToRowArrays(sheet).flatMap((cells, row) => {
    const name = toTrimmedText(cells[NAME])
    // Header, blank and total rows drop out here. A person listed twice stays twice, each with a
    // rowNumber of its own.
    if (!name || name.includes('合计') || !isIdCard18(cells[ID_CARD])) return []
    return {
      idCard: normalizeIdCardKey(cells[ID_CARD]),
      name,
      account: toTrimmedText(cells[ACCOUNT]),
      rowNumber: row + 1,
      values: readValues(row),
    }
  })
}

/**
 * Gives one entry per item, with the row counted from 0.
 */
function readAmounts(sheet: WorkbookSheet, row: number, columns: Columns): Record<string, number> {
  return Object.fromEntries(
    Object.entries(columns).map(([item, letters]) => [
      item,
      readAmount(sheet, row, columnIndex(letters)),
    ]),
  )
}
