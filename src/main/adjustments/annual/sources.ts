/** The pay items from which the bases are worked out, and the housing fund's list of accounts. */

import type { ActiveSalaryState } from '../../../shared/adjustments/active-changes.ts'
import {
  collectActiveInsuranceBaseRows,
  computeAnnualSalaryRow,
} from '../../../shared/adjustments/annual/people.ts'
import type {
  AnnualAdjustmentRequest,
  AnnualAdjustmentSource,
  HousingFundAccount,
} from '../../../shared/adjustments/annual/types.ts'
import { columnIndex } from '../../../shared/columns.ts'
import { isIdCard, normalizeIdCardKey } from '../../../shared/identity.ts'
import { toTrimmedText, withoutBlanks } from '../../../shared/text.ts'
import {
  cellNumber,
  type Grid,
  readAmount,
  readFirstSheet,
  readWorkbookForParsing,
  sheetToRowArrays,
} from '../../payroll/sources/index.ts'
import { findSheet, type WorkbookSheet } from '../../workbooks/index.ts'

interface SalaryColumns {
  /**
   * Index into the grid, counted from 0; rows above it are not read as people.
   */
  firstRow: number
  idCard: number
  name: number
  /** By field name; only those that the sheet has. */
  items: Map<string, number>
}

const HEADER_SEARCH_ROWS = 30
const ID_CARD_HEADERS = ['证件号码', '身份证号', '身份证']

/** Each item with its headers, and its column in the unit's standard layout. */
const PAY_ITEMS: [field: string, headers: string[], standardColumn?: string][] = [
  ['岗位工资', ['岗位工资'], 'F'],
  ['薪级工资', ['薪级工资'], 'G'],
  ['教（工）龄补贴', ['教龄津贴', '教工龄补贴'], 'J'],
  ['岗位津贴', ['岗位津贴'], 'K'],
  ['生活补贴', ['生活补贴'], 'L'],
  ['住房补贴', ['住房补贴'], 'Q'],
  ['交通费', ['交通补贴', '交通费'], 'R'],
  ['公积金', ['住房公积金', '公积金']],
]

/**
 * For a sheet without usable headers. `firstRow` is 0 because no header marks the start; title
 * rows fall out in `readSalaryRows` for want of a name or identity number. 公积金 has no standard
 * column and so is left out.
 */
const STANDARD_COLUMNS: SalaryColumns = {
  firstRow: 0,
  idCard: columnIndex('C'),
  name: columnIndex('E'),
  items: new Map(
    PAY_ITEMS.flatMap(([field, , letters]) => (letters ? [[field, columnIndex(letters)]] : [])),
  ),
}

export async function loadAnnualAdjustmentSource(
  { dataSourceMode, salaryWorkbookPath, housingAccountWorkbookPath }: AnnualAdjustmentRequest,
  table: ActiveSalaryState,
  unitFullName: string,
): Promise<AnnualAdjustmentSource> {
  const { salaryRows, unitName } =
    dataSourceMode === 'integrated'
      ? { salaryRows: collectActiveInsuranceBaseRows(table), unitName: '' }
      : await readSalaryWorkbookForAdjustment(salaryWorkbookPath)
  const housingByIdCard = housingAccountWorkbookPath
    ? await readHousingFundAccountWorkbook(housingAccountWorkbookPath)
    : new Map()
  // The name from the unit's settings wins; the workbook's own serves only when that one is empty.
  return { salaryRows, housingByIdCard, unitName: unitFullName || unitName }
}

export async function readSalaryWorkbookForAdjustment(filePath: string | undefined) {
  if (!filePath) throw new Error('数据源为工资表，但未检测到工资表文件，请确认导入文件夹后刷新重试')
  const workbook = await readWorkbookForParsing(filePath)
  const sheet = findSheet(workbook, '公办在职') ?? workbook.sheets[0]
  if (!sheet) throw new Error('工资表没有可读取的工作表')

  const grid = sheetToRowArrays(sheet)
  const headed = findSalaryColumns(grid)
  const byHeaders = headed ? readSalaryRows(sheet, grid, headed) : []
  // Headers that were found but lead to no person count as none, and the sheet is read a second
  // time by the standard columns.
  const salaryRows = byHeaders.length ? byHeaders : readSalaryRows(sheet, grid, STANDARD_COLUMNS)
  if (!salaryRows.length) throw new Error('工资表未读取到公办在职人员')
  const summary = findSheet(workbook, '汇总')
  return { salaryRows, unitName: toTrimmedText(summary && sheetToRowArrays(summary)[3]?.[0]) }
}

/** By identity number; of two rows for one person the later counts. */
export async function readHousingFundAccountWorkbook(filePath: string) {
  const sheet = await readFirstSheet(filePath, '公积金账号表')
  const grid = sheetToRowArrays(sheet)
  const headers = [ID_CARD_HEADERS, ['姓名'], ['个人账号'], ['个人缴存基数', '缴存基数']]
  const header = findHeaderRowWithAll(grid, headers)
  if (!header) throw new Error('公积金账号表找不到证件号码、姓名、个人账号、个人缴存基数表头')

  const [idCardColumn, nameColumn, accountColumn, baseColumn] = header.columns
  const accounts = new Map<string, HousingFundAccount>()
  for (let row = header.row + 1; row < grid.length; row++) {
    const digitsIn = (column: number, what: string) =>
      readDigits(sheet, grid, { row, column }, '公积金账号表', what)
    const idCard = normalizeIdCardKey(digitsIn(idCardColumn, '证件号码'))
    // Stands before the account is read, so that a line without an identity number cannot get the
    // file refused for its account.
    if (!idCard) continue
    accounts.set(idCard, {
      idCard,
      name: toTrimmedText(grid[row][nameColumn]),
      account: digitsIn(accountColumn, '个人账号'),
      base: readAmount(sheet, row, baseColumn),
    })
  }
  return accounts
}

/** The header of a pay item may stand up to two rows below that of the names. */
function findSalaryColumns(grid: Grid): SalaryColumns | undefined {
  const header = findHeaderRowWithAll(grid, [ID_CARD_HEADERS, ['姓名']])
  if (!header) return undefined
  const headerRows = grid.slice(header.row, header.row + 3)
  const items = new Map<string, number>()
  for (const [field, names] of PAY_ITEMS) {
    // Of several rows with a match the uppermost counts. An item found in none is left out of the
    // map instead of standing there with -1.
    const column = headerRows.map((cells) => findColumn(cells, names)).find((index) => index >= 0)
    if (column !== undefined) items.set(field, column)
  }
  const [idCard, name] = header.columns
  // A second header row still lies within the range read; it drops out because it holds no name or
  // no identity number.
  return { firstRow: header.row + 1, idCard, name, items }
}

function readSalaryRows(sheet: WorkbookSheet, grid: Grid, columns: SalaryColumns) {
  const fields = [...columns.items.keys()]
  return grid.flatMap((cells, row) => {
    const name = toTrimmedText(cells[columns.name])
    // Total lines and rows without a name leave before `readDigits`, which would otherwise refuse
    // the whole file for a large number in that column.
    if (row < columns.firstRow || !name || name.includes('合计')) return []
    const idCard = readDigits(sheet, grid, { row, column: columns.idCard }, '工资表', '证件号码')
    if (!isIdCard(idCard)) return []
    const item = (field: string) => {
      const column = columns.items.get(field)
      // An item that the sheet lacks gives 0, while `fields` tells the calculation which ones were
      // really there.
      return column === undefined ? 0 : readAmount(sheet, row, column)
    }
    return computeAnnualSalaryRow({ idCard: normalizeIdCardKey(idCard), name, item }, fields)
  })
}

/** Excel keeps 15 digits of a number; a longer one has lost its end for good. */
function readDigits(
  sheet: WorkbookSheet,
  grid: Grid,
  { row, column }: { row: number; column: number },
  fileLabel: string,
  what: string,
) {
  const text = toTrimmedText(grid[row][column])
  // The limit lets 999999500101001 through, which has 15 digits, and refuses 9.9999919900101e17.
  // The pattern catches the same loss in text such as 1.23457E+17. The text is returned as
  // displayed, so zeros filled in by a number format are kept.
  if ((cellNumber(sheet, row, column) ?? 0) < 1e15 && !/^\d(\.\d+)?E\+\d+$/i.test(text)) return text
  throw new Error(
    `${fileLabel}第 ${row + 1} 行的${what}存成了数字，第 15 位以后已经丢失。请把该列设为文本，重新填写并保存后重试`,
  )
}

/**
 * All groups must be found in the same row, so a title line that happens to hold one of them is
 * not taken for the header.
 */
function findHeaderRowWithAll(grid: Grid, groups: readonly string[][]) {
  return grid
    .slice(0, HEADER_SEARCH_ROWS)
    .map((cells, row) => ({ row, columns: groups.map((names) => findColumn(cells, names)) }))
    .find(({ columns }) => !columns.includes(-1))
}

function findColumn(cells: Grid[number], names: readonly string[]) {
  // Compares whole headers after dropping blanks and brackets, though not what the brackets hold:
  // 教（工）龄补贴 becomes 教工龄补贴, which is listed, while 岗位工资合计 does not match 岗位工资.
  return cells.findIndex((cell) => names.includes(withoutBlanks(cell).replace(/[（）()]/g, '')))
}
