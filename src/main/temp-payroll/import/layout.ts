/** The head of a school-hired workbook: its columns, and what is written above them. */

import {
  COVERAGE_LABELS,
  TEMPORARY_AMOUNT_FIELDS,
  TEMPORARY_BASE_FIELDS,
  type TemporaryAmountField,
} from '../../../shared/temp-payroll/fields.ts'
import { COVERAGE_KEYS } from '../../../shared/temp-payroll/insurance-kinds.ts'
import { parseYearMonth } from '../../../shared/temp-payroll/year-month.ts'
import { normalizeHeaderText, toTrimmedText } from '../../../shared/text.ts'
import {
  cellNumber,
  findHeaderColumn,
  findHeaderRowContainingAll,
  type Grid,
} from '../../payroll/sources/index.ts'
import type { WorkbookSheet } from '../../workbooks/index.ts'

const HEADERS = {
  name: ['姓名'],
  idCard: ['证件号码'],
  month: ['月份'],
  preTaxNetPay: ['本月实发数', '扣五险后个税前金额'],
  netHousingIncluded: ['本月实发数已扣公积金'],
  declaredGrossPay: ['应发合计'],
  declaredDeductionTotal: ['代扣合计'],
  declaredNetPay: ['实发工资', '实发合计'],
  remark: ['备注及扣款说明', '备注'],
  department: ['部门', '部门或年级'],
  sequence: ['序号'],
  bankAccount: ['银行账号'],
  jobTitle: ['岗位', '职务', '岗位名称'],
  businessType: ['业务类别', '人员类别'],
  bankName: ['开户银行', '银行名称'],
  taxIncomeCategory: ['所得项目', '个税所得类别'],
}

const COMPACT_LAYOUT_HEADERS = ['月份', '实发合计', '基本工资', '其他工资']

export type SheetLayout = ReturnType<typeof findLayout>

/** A column that the sheet lacks is -1; the lists hold only columns that it has. */
export function findLayout(grid: Grid) {
  const headerRow = findHeaderRowContainingAll(grid, ['姓名', '证件号码'])
  if (headerRow < 0) throw new Error('临时人员工资表缺少「姓名」或「证件号码」列名行')
  const headers = mergeTwoRowHeader(grid, headerRow)
  const columnOf = (...names: string[]) => findHeaderColumn(headers, names)
  const exists = ({ column }: { column: number }) => column >= 0
  const located = (fields: readonly TemporaryAmountField[], ...endings: string[]) =>
    fields
      .map((field) => ({ field, column: columnOf(...endings.map((end) => field.label + end)) }))
      .filter(exists)

  const columns = Object.fromEntries(
    Object.entries(HEADERS).map(([key, names]) => [key, columnOf(...names)]),
  ) as Record<keyof typeof HEADERS, number>
  const amounts = located(TEMPORARY_AMOUNT_FIELDS, '')
  const isEarning = ({ group }: TemporaryAmountField) => group === 'earnings'
  if (columns.preTaxNetPay < 0 && !amounts.some(({ field }) => isEarning(field))) {
    const labels = TEMPORARY_AMOUNT_FIELDS.filter(isEarning).map(({ label }) => label)
    throw new Error(`临时人员工资表没有任何工资收入列（应至少有 ${labels.join(' / ')} 之一）`)
  }
  return {
    headerRow,
    columns,
    amounts,
    bases: located(TEMPORARY_BASE_FIELDS, '（选填）', ''),
    coverage: COVERAGE_KEYS.map((key) => ({
      key,
      column: columnOf(`是否参加${COVERAGE_LABELS[key]}${key === 'housing' ? '' : '保险'}`),
    })).filter(exists),
    compactNetBasis: COMPACT_LAYOUT_HEADERS.every((name) => columnOf(name) >= 0),
  }
}

/** `above` is the rows above the header. */
export function readHeading(above: Grid) {
  const texts = above.flat().map(toTrimmedText)
  const title = texts.find((text) => text.length > 4) ?? ''
  const month = Number(title.match(/(\d{1,2})\s*月/)?.[1])
  return {
    unitName: findLabelledCellValue(above, '单位名称'),
    preparedBy: findLabelledCellValue(above, '填表人'),
    reviewedBy: findLabelledCellValue(above, '复核人'),
    title,
    titleMonth: month >= 1 && month <= 12 ? month : 0,
  }
}

export function detectTemporaryPayrollHeaderMonth(sheet: WorkbookSheet, above: Grid): string {
  const labelled = ['所属月份', '月份'].map((label) => findLabelledCellValue(above, label))
  const dates = above.flatMap((cells, row) =>
    cells.flatMap((cell, column) => {
      const [text, held] = [toTrimmedText(cell), cellNumber(sheet, row, column)]
      // A number that is shown as itself is no date.
      return [/[-/年.]/.test(text) ? text : '', String(held) === text ? '' : held]
    }),
  )
  return [...labelled, ...dates].map(parseYearMonth).find(Boolean) ?? ''
}

/** An upper cell with nothing to its right is the title of a group, not of one column. */
function mergeTwoRowHeader(grid: Grid, headerRow: number): string[] {
  const [upper, lower] = [grid[headerRow - 1] ?? [], grid[headerRow]].map((row) =>
    row.map(toTrimmedText),
  )
  const width = Math.max(upper.length, lower.length)
  return Array.from({ length: width }, (_, column) => {
    const isGroupTitle = column + 1 < width && !upper[column + 1]
    return lower[column] || (isGroupTitle ? '' : (upper[column] ?? ''))
  })
}

function findLabelledCellValue(above: Grid, label: string): string {
  for (const row of above) {
    const texts = row.map(toTrimmedText)
    const column = texts.findIndex((text) => normalizeHeaderText(text).replace(/\*$/, '') === label)
    const value = column < 0 ? undefined : texts.slice(column + 1).find(Boolean)
    // What ends in a star is the next label.
    if (value) return /[*＊]$/.test(value) ? '' : value
  }
  return ''
}
