/*
 * Builds the printable sheets of one month's salaries, from the live salary tables while the month
 * is open and from the history otherwise. Both sources are brought to the same form, a list of
 * rows for each name in SALARY_WORKSHEET_NAMES and in that order, and salarySheet then picks the
 * columns, fills the cells and adds the totals. A month that is absent, mixed or incomplete raises
 * an error instead of giving a partial printout.
 */
import { parseNumberLoose, roundMoney } from '../../../shared/money.ts'
import {
  type HistorySalaryRecord,
  LOCAL_SALARY_TYPE_IDS,
  TEMPORARY_SALARY_TYPE_ID,
} from '../../../shared/payroll/history/history.ts'
import { historySalaryCategoryName } from '../../../shared/payroll/history/history-categories.ts'
import { columnLetters, type ReportSheet } from '../../../shared/payroll/outputs/report.ts'
import { formatPeriodZh, type Period, readExactPeriod } from '../../../shared/periods.ts'
import { toTrimmedText } from '../../../shared/text.ts'
import { SALARY_WORKSHEET_NAMES } from '../../../shared/worksheets/salary.ts'
import {
  getWorksheetLocalColumns,
  type WorksheetColumn,
  worksheetColumnType,
} from '../../../shared/worksheets/worksheets.ts'
import { type Connection, readAllRows } from '../../app/database/index.ts'
import { readUnitSettings } from '../../app/settings/index.ts'
import { getWorksheetByName } from '../../worksheets/definitions/index.ts'
import {
  findHistoryPeriod,
  listHistorySalaryRecordsForPeriod,
  readHistoryPeriodRecords,
} from '../history/index.ts'

type SalaryRow = Record<string, unknown>

/**
 * Numeric columns that are no amounts; isPrinted leaves them out even when they are filled.
 */
const NO_AMOUNTS = ['业务年度', '年度', '月份', '部门内序号']
/** These are printed even when nobody has an amount in them; the deductions in 在职工资 only. */
const TOTALS = ['应发工资', '应发工资小计', '代扣合计', '实发合计']
const DEDUCTIONS = [
  ...[
    '补扣工资',
    '当月个人所得税',
    '公积金',
    '养老保险缴费',
    '职业年金缴费',
    '医疗保险',
    '失业保险',
  ],
  ...['支出一', '支出二', '支出三', '代扣工资'],
]
const COLUMN_WIDTH = 70

/** One sheet for each salary table that has rows in the month. */
export function buildMonthlySalaryPrintSheets(db: Connection, asked: Period): ReportSheet[] {
  const period = readExactPeriod(asked?.year, asked?.month)
  if (!period) throw new Error('请选择有效的工资打印月份')
  const heading = `${readUnitSettings(db).unitFullName} ${formatPeriodZh(period)}`
  const tables = readMonth(db, period)
  // Tables are matched to names by index, so both branches of readMonth must keep the order of
  // SALARY_WORKSHEET_NAMES.
  const sheets = SALARY_WORKSHEET_NAMES.flatMap((name, index) =>
    tables[index].length ? salarySheet(name, heading + name, tables[index]) : [],
  )
  if (!sheets.length) throw new Error(`${formatPeriodZh(period)}没有可打印的工资数据`)
  return sheets
}

/** The records that belong to one salary table, as rows keyed by field name. */
export function historyRowsForSalaryTable(
  records: readonly HistorySalaryRecord[],
  table: string,
): SalaryRow[] {
  return records.flatMap((record) => {
    const { salaryTypeId, values, rawValues, fieldColumns } = record
    if (salaryTypeId === TEMPORARY_SALARY_TYPE_ID) return []
    const row: SalaryRow = { ...values }
    // The value under the code wins, then the raw value, then what already stood under the name.
    // Only null and undefined fall through: a value of 0 with a raw value of "5" stays 0.
    for (const { code, name } of fieldColumns)
      row[name] = values[code] ?? rawValues[code] ?? row[name]
    // Must follow the loop, as the category and the remark are looked up by field name.
    if (tableOfRecord(record, row) !== table) return []
    return { ...row, 姓名: record.name, 证件号码: record.idCard }
  })
}

/** The rows of the three tables. A sealed month is printed as it was sealed. */
function readMonth(db: Connection, period: Period): SalaryRow[][] {
  const stored = findHistoryPeriod(db, period)
  // A sealed month skips the live tables, which may have been edited since. An open month prefers
  // them and turns to the history only when they hold no row of the month.
  const current = stored?.sealed ? undefined : readCurrentTables(db, period)
  if (current) return current

  // The close also seals rows without name or number, and their amounts were paid like all others.
  const records = stored?.sealed
    ? readHistoryPeriodRecords(db, stored)
    : listHistorySalaryRecordsForPeriod(db, period)
  // Without a stored period row_count is undefined, which equals no length, so an unknown month
  // ends here too.
  if (records.length !== stored?.row_count)
    throw new Error(
      `${formatPeriodZh(period)}没有完整的历史工资数据，无法打印；不会改用其他月份工资。`,
    )
  return SALARY_WORKSHEET_NAMES.map((name) => historyRowsForSalaryTable(records, name))
}

/** Nothing when the tables hold no row of the month. */
function readCurrentTables(db: Connection, { year, month }: Period): SalaryRow[][] | undefined {
  const tables = SALARY_WORKSHEET_NAMES.map((name) => readAllRows(db, name))
  // The year falls back to 年度 only when 业务年度 is null or undefined. Number() lets a month stored as
  // text, such as "3", match as well.
  const isOfMonth = (row: SalaryRow) =>
    Number(row.业务年度 ?? row.年度) === year && Number(row.月份) === month
  const rows = tables.flat()
  // The order matters: no matching row means the history is tried, while some but not all matching
  // is an error. Three empty tables count as no match.
  if (!rows.some(isOfMonth)) return undefined
  if (!rows.every(isOfMonth)) throw new Error('三张工资表包含多个期间，请先统一工资月份后打印。')
  return tables
}

function tableOfRecord(record: HistorySalaryRecord, row: SalaryRow): string {
  // A local type id names its table directly; the category texts are consulted only for other ids.
  const local = Object.entries(LOCAL_SALARY_TYPE_IDS).find(([, id]) => id === record.salaryTypeId)
  if (local) return local[0]
  const category =
    toTrimmedText(row.工资类别名称) ||
    historySalaryCategoryName(record.salaryCategory, record.rawValues)
  // Tested before the retired, so a category such as "退休遗属" goes to 其他工资 and not to 退休工资.
  if (/其他|遗属|遗补/.test(category)) return '其他工资'
  if (!/退休|离休/.test(category)) return '在职工资'
  // The portal keeps survivors among the retired, with a remark.
  return toTrimmedText(row.备注一) ? '其他工资' : '退休工资'
}

function salarySheet(name: string, title: string, rows: SalaryRow[]): ReportSheet {
  // Rows may be keyed by column name or by field name. The test is for the key, not the value: a
  // null under the column name prints as blank and does not fall back to the field name.
  const fields = getWorksheetLocalColumns(getWorksheetByName(name))
    .map((field) => ({
      name: field.name,
      isNumeric: isNumeric(field),
      values: rows.map((row) => row[field.columnName in row ? field.columnName : field.name] ?? ''),
    }))
    .filter((field) => isPrinted(name, field))
  // Cells are held by column here and turned into rows when the sheet is put together.
  const cells = fields.map(({ isNumeric, values }) =>
    values.map((value) => {
      // Blank amounts become 0 in 在职工资 only; the other tables leave the cell empty.
      if (value === '' && isNumeric && name === '在职工资') return 0
      return typeof value === 'number' ? value : String(value)
    }),
  )
  // Summed first and rounded once at the end, so 0.1 + 0.2 gives 0.3. Text columns get an empty
  // total, which keeps the totals row as long as the others.
  const totals = fields.map(({ isNumeric, values }) =>
    isNumeric ? roundMoney(values.map(parseNumberLoose).reduce((a, b) => a + b, 0)) : '',
  )
  // One column more than the fields, for 序号: seven fields give A to H and the title merge A1:H1.
  const columns = columnLetters(fields.length + 1)
  return {
    name,
    columns,
    showColumnHeader: false,
    rows: [
      [title],
      ['序号', ...fields.map((field) => field.name)],
      ...rows.map((_, row) => [row + 1, ...cells.map((column) => column[row])]),
      ['合计', ...totals],
    ],
    merges: [`A1:${columns.at(-1)}1`],
    columnWidths: columns.map(() => COLUMN_WIDTH),
  }
}

function isNumeric(field: WorksheetColumn): boolean {
  return field.type === '数值' || worksheetColumnType(field) === 'REAL'
}

function isPrinted(table: string, field: { name: string; isNumeric: boolean; values: unknown[] }) {
  const { name, values } = field
  if (name === '姓名') return true
  // Of the text columns other than 姓名, only remarks are printed, and only when someone has one.
  if (!field.isNumeric) return name.startsWith('备注') && values.some(toTrimmedText)
  if (NO_AMOUNTS.includes(name)) return false
  const isAlwaysPrinted =
    TOTALS.includes(name) || (table === '在职工资' && DEDUCTIONS.includes(name))
  // Number('') is 0, so blanks count as nothing. Each value is tested, not the sum: 50 and -50
  // keep their column although its total is 0.
  return isAlwaysPrinted || values.some((value) => Number(value) !== 0)
}
