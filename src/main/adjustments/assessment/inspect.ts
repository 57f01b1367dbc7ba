/** Finds the table in each sheet of an assessment file, and what is doubtful about its cells. */

import path from 'node:path'
import {
  ASSESSMENT_HEADER_ALIASES,
  ASSESSMENT_HEADER_KEYS,
  type AssessmentSheetInspection,
  type AssessmentSourceRow,
} from '../../../shared/adjustments/assessment/source-rows.ts'
import { toTrimmedText, withoutBlanks } from '../../../shared/text.ts'
import { cellValue, readCapturedWorkbook, type WorkbookSheet } from '../../workbooks/index.ts'

type Columns = AssessmentSheetInspection['columns']

const HEADER_ROWS = 20
const HEADER_COLUMNS = 40

export async function inspectInsuranceAssessmentFile(
  filePath: string,
  bytes: Buffer,
): Promise<AssessmentSheetInspection[]> {
  // Formula cells are requested here because readRows reports them as doubtful.
  const workbook = await readCapturedWorkbook(path.basename(filePath), bytes, { cellFormula: true })
  return workbook.sheets.map(inspectSheet)
}

/**
 * A sheet without a usable table gives an inspection with one issue instead of an error, so the
 * remaining sheets of the workbook are still inspected.
 */
function inspectSheet(sheet: WorkbookSheet): AssessmentSheetInspection {
  const sheetName = sheet.name
  const withoutTable = (issue: string) => ({ sheetName, columns: {}, rows: [], issues: [issue] })
  if (!sheet.rows.length) return withoutTable('空工作表')
  const header = findHeader(sheet)
  if (!header) return withoutTable('前20行40列未找到姓名、证件号码和金额列；未按文件名猜测')

  const { row, columns } = header
  const rows = readRows(sheet, row + 1, columns)
  // Conditions that do not apply leave false or undefined in the list, and the filter keeps just
  // the messages. None of these issues stops the rows from being returned.
  const issues = [
    ...ASSESSMENT_HEADER_KEYS.map((key) => (columns[key]?.length ?? 0) > 1 && `重复列：${key}`),
    !columns.personalAmount && '应缴费额未明确为个人金额，不能直接用于工资扣款',
    columns.personalAmount &&
      columns.unspecifiedAmount &&
      '同时存在个人金额和未明确金额列，保留两列待核查',
    !(columns.periodStart && columns.periodEnd) && '缺少明确所属期起止列',
    !(columns.unitName || columns.unitCode) && '缺少明确单位列；标题信息尚未解析',
    !rows.length && '已识别表头但无数据，不能作为险种完整性证据',
  ].filter((issue) => typeof issue === 'string')
  // Row numbers count from 1 as on the sheet: with firstRow 2 and the header at index 3, headerRow
  // is 6.
  return { sheetName, headerRow: sheet.firstRow + row + 1, columns, rows, issues }
}

/** The limits are the sheet's own, wherever its used range begins. */
function findHeader({ rows, firstRow, firstColumn }: WorkbookSheet) {
  // With firstRow 5 only indexes 0 to 14 are searched, which are the sheet's rows 6 to 20. The
  // first row that qualifies wins.
  for (let row = 0; row < rows.length && firstRow + row < HEADER_ROWS; row++) {
    // The lower bound of 0 matters when the used range begins past column 40: a negative end would
    // make `slice` count from the right and keep cells. Brackets and underscores are dropped, so
    // '金额(元)' is compared as '金额元'.
    const headers = rows[row]
      .slice(0, Math.max(0, HEADER_COLUMNS - firstColumn))
      .map((text) => withoutBlanks(text).replace(/[（）()_]/g, ''))
    const columns: Columns = {}
    for (const key of ASSESSMENT_HEADER_KEYS) {
      // Columns are numbered from 1 on the sheet, and repeated headers are all kept, so a key may
      // have several: firstColumn 1 and index 2 give 4.
      const numbers = headers.flatMap((header, index) =>
        ASSESSMENT_HEADER_ALIASES[key].includes(header) ? firstColumn + index + 1 : [],
      )
      if (numbers.length) columns[key] = numbers
    }
    // Name, identity and at least one amount column are required together, which keeps title rows
    // from passing as a header.
    if (columns.name && columns.identity && (columns.personalAmount || columns.unspecifiedAmount))
      return { row, columns }
  }
}

function readRows(sheet: WorkbookSheet, firstRow: number, columns: Columns) {
  const isFormula = lookupOf(sheet.formulaCells ?? [])
  const isError = lookupOf(sheet.failedCells.filter(({ error }) => error))
  const keys = ASSESSMENT_HEADER_KEYS.filter((key) => columns[key])
  const rows: AssessmentSourceRow[] = []
  for (let row = firstRow; row < sheet.rows.length; row++) {
    const cells: AssessmentSourceRow['cells'] = {}
    const issues: string[] = []
    let holdsValue = false
    for (const key of keys)
      cells[key] = columns[key]?.map((number) => {
        // Turns the sheet's column number back into an index of the row: 4 with firstColumn 1
        // gives 2.
        const column = number - 1 - sheet.firstColumn
        const value = cellValue(sheet, row, column)
        holdsValue ||= value !== null
        if (isFormula(row, column)) issues.push(`公式单元格：${key}`)
        if (isError(row, column)) issues.push(`错误单元格：${key}`)
        // An 18-digit number is beyond the integers that a JavaScript number holds exactly, so its
        // last digits may already be lost.
        if (key === 'identity' && typeof value === 'number')
          issues.push('数值型证件号码可能丢失精度，需原始文本')
        return toTrimmedText(value)
      })
    // A row with nothing in the recognised columns is dropped along with its issues. Reading goes
    // on after it, so a gap does not end the table.
    if (!holdsValue) continue
    // Where a header is repeated, one filled cell among its columns is enough.
    for (const key of ['name', 'identity'] as const)
      if (!cells[key]?.some(Boolean)) issues.push(`缺少：${key}`)
    rows.push({ rowNumber: sheet.firstRow + row + 1, cells, issues })
  }
  return rows
}

/**
 * Grouping by row means that a lookup goes through the marked cells of one row, not those of the
 * whole sheet.
 */
function lookupOf(cells: readonly { row: number; column: number }[]) {
  const byRow = Map.groupBy(cells, ({ row }) => row)
  return (row: number, column: number) => byRow.get(row)?.some((cell) => cell.column === column)
}
