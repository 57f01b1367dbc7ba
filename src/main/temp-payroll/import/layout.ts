/** Which column of a school-hired workbook holds what. */

import {
  COVERAGE_LABELS,
  TEMPORARY_AMOUNT_FIELDS,
  TEMPORARY_BASE_FIELDS,
  type TemporaryAmountField,
} from '../../../shared/temp-payroll/fields.ts'
import { COVERAGE_KEYS } from '../../../shared/temp-payroll/insurance-kinds.ts'
import { normalizeHeaderText, withoutBlanks } from '../../../shared/text.ts'
import { findHeaderColumn, type Grid } from '../../payroll/sources/index.ts'
import type { WorkbookSheet } from '../../workbooks/index.ts'
import { isPayByName, isShareOfEmployer, statesNetPay } from './column-names.ts'
import { type ColumnHeader, readColumnHeaders } from './header.ts'

/**
 * The keys here become the keys of the layout's columns, and each list holds the titles accepted
 * for that column.
 */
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
/** What an amount's column is called too, besides its label and an added （元）. */
const OTHER_LABELS: Record<string, string[]> = { 个税: ['个人所得税'] }
/**
 * Consulted only where 银行账号 is missing. hasAccountHeader is read before this fallback fills the
 * column in, so it still tells which of the two was found.
 */
const OTHER_ACCOUNT_HEADERS = ['银行卡号', '工资卡号', '卡号', '账号']
/**
 * Only a sheet with all four gets compactNetBasis, which lets the review warn about an
 * unverifiable 实发 instead of blocking the import.
 */
const COMPACT_LAYOUT_HEADERS = ['月份', '实发合计', '基本工资', '其他工资']

export type SheetLayout = ReturnType<typeof findLayout>

/** A column that the sheet lacks is -1; the lists hold only columns that it has. */
export function findLayout(sheet: WorkbookSheet, grid: Grid) {
  const { row, lastRow, headers } = readColumnHeaders(sheet, grid)
  const names = headers.map(({ name }) => name)
  // Amount titles may carry their unit: 基本工资（元） is compared as 基本工资. Only a unit at the very end
  // is cut off.
  const namesWithoutUnit = names.map((name) => normalizeHeaderText(name).replace(/（元）$/, ''))
  const columnOf = (...wanted: string[]) => findHeaderColumn(names, wanted)
  const amountColumnOf = (...wanted: string[]) => findHeaderColumn(namesWithoutUnit, wanted)

  const columns = Object.fromEntries(
    Object.entries(HEADERS).map(([key, wanted]) => [key, columnOf(...wanted)]),
  ) as Record<keyof typeof HEADERS, number>
  const hasAccountHeader = columns.bankAccount >= 0
  if (!hasAccountHeader) columns.bankAccount = columnOf(...OTHER_ACCOUNT_HEADERS)
  // Replaces the lookup made above with one that also accepts the title with （元） behind it.
  columns.preTaxNetPay = amountColumnOf(...HEADERS.preTaxNetPay)
  const amounts = TEMPORARY_AMOUNT_FIELDS.map((field) => ({
    field,
    column: amountColumnOf(field.label, ...(OTHER_LABELS[field.label] ?? [])),
  })).filter(exists)
  // Stops here with an error, so a sheet without any pay column never yields a layout.
  assertStatesPay(columns.preTaxNetPay, amounts)
  const bases = TEMPORARY_BASE_FIELDS.map((field) => ({
    field,
    column: columnOf(`${field.label}（选填）`, field.label),
  })).filter(exists)
  // Each title is built from its label with 保险 behind it, except that of housing, which goes
  // without.
  const coverage = COVERAGE_KEYS.map((key) => ({
    key,
    column: columnOf(`是否参加${COVERAGE_LABELS[key]}${key === 'housing' ? '' : '保险'}`),
  })).filter(exists)

  // Columns that were not found add -1 to this list, which is harmless, as real columns count from
  // 0.
  const known = [...Object.values(columns), ...[...amounts, ...bases, ...coverage].map(columnIn)]
  return {
    firstRow: row,
    lastRow,
    columns,
    hasAccountHeader,
    amounts,
    bases,
    coverage,
    compactNetBasis: COMPACT_LAYOUT_HEADERS.every((name) => columnOf(name) >= 0),
    ...findUnknownColumns(headers, new Set(known), columns.declaredNetPay < 0),
  }
}

function findUnknownColumns(
  headers: readonly ColumnHeader[],
  known: ReadonlySet<number>,
  lacksNetPay: boolean,
) {
  // A column without a name of its own is judged by the title it shares with its neighbours. The
  // column numbers are attached before filtering, so they remain those of the sheet.
  const unknown = headers
    .map(({ name, group }, column) => ({ name: withoutBlanks(name || group), group, column }))
    .filter(({ column }) => !known.has(column))
  // A column that states net pay is kept out of unread even when 实发工资 or 实发合计 exists and
  // statedNetPay is therefore undefined.
  return {
    /** States the net pay where neither 实发工资 nor 实发合计 does. */
    statedNetPay: lacksNetPay ? unknown.find(({ name }) => statesNetPay(name)) : undefined,
    /** Pay and deductions that the ledger has no field for. */
    unread: unknown.filter(
      ({ name, group }) =>
        isPayByName(name) && !statesNetPay(name) && !isShareOfEmployer([name, group]),
    ),
  }
}

/**
 * Either the pre-tax net pay or one earnings column is enough; deductions or employer insurance
 * alone are not.
 */
function assertStatesPay(
  preTaxNetPay: number,
  amounts: readonly { field: TemporaryAmountField }[],
) {
  const isEarning = ({ group }: TemporaryAmountField) => group === 'earnings'
  if (preTaxNetPay >= 0 || amounts.some(({ field }) => isEarning(field))) return
  const labels = TEMPORARY_AMOUNT_FIELDS.filter(isEarning).map(({ label }) => label)
  throw new Error(`临时人员工资表没有任何工资收入列（应至少有 ${labels.join(' / ')} 之一）`)
}

function exists({ column }: { column: number }) {
  // Column 0 is a real column, so the test cannot be for a truthy number.
  return column >= 0
}

function columnIn({ column }: { column: number }) {
  return column
}
