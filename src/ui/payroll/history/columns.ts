/*
 * Turns history records into table columns and cell texts, for a plain view with chosen display
 * fields and for a portal view built from the field columns. Each column carries its own `textOf`,
 * which a table can call with a record. Both views try several places for a value and take the
 * first that is filled, then format it if it is an amount. `rawFieldRows` instead lists the raw
 * fields of a single record without that formatting.
 */
import { formatMoneyZh } from '../../../shared/money.ts'
import { readNumber } from '../../../shared/numbers.ts'
import type {
  HistoryFieldColumn,
  HistorySalaryRecord,
} from '../../../shared/payroll/history/history.ts'
import { compareHistoryColumns } from '../../../shared/payroll/history/history-categories.ts'
import { toTrimmedText } from '../../../shared/text.ts'
import { isSalaryAmountField } from '../../../shared/worksheets/salary.ts'

export interface TableColumn {
  title: string
  /** In pixels, at least. */
  width: number
  align?: 'center' | 'right'
  /** Stays in sight at the left; only the first columns can. */
  isFixed?: boolean
  textOf(record: HistorySalaryRecord): string
}

export const NO_VALUE = '—'
export const INITIAL_DISPLAY_FIELDS = [
  '岗位工资',
  '薪级工资',
  '岗位津贴',
  '生活补贴',
  '绩效工资',
  '应发工资',
]

/** The portal's display types. */
const AMOUNT = '002'
const WIDE_TEXT = '004'
const CODE = '005'

/** Other salary tables have these amounts under other names. */
const FIELD_FALLBACKS = new Map([
  ['绩效工资', ['基础绩效奖']],
  ['应发工资', ['应发工资小计', '实发工资合计', '实发合计']],
])

/**
 * Portal codes whose value the record also holds as a member. `formatHistoryCellText` looks here
 * last.
 */
const RECORD_FACTS = new Map<string, keyof HistorySalaryRecord>([
  ['agency_id', 'unitName'],
  ['name', 'name'],
  ['ic_id', 'idCard'],
  ['saltype_id', 'salaryCategory'],
  ['month', 'month'],
])

export function plainColumns(displayFields: readonly string[]): TableColumn[] {
  return [
    { title: '工资类别', width: 88, isFixed: true, textOf: (record) => record.salaryCategory },
    { title: '姓名', width: 80, isFixed: true, textOf: ({ name }) => name || NO_VALUE },
    { title: '证件号码', width: 160, textOf: ({ idCard }) => idCard || NO_VALUE },
    { title: '单位', width: 120, textOf: ({ unitName }) => unitName },
    ...displayFields.map(
      (field): TableColumn => ({
        title: field,
        width: 76,
        align: 'right',
        textOf: (record) => displayFieldText(record, field),
      }),
    ),
  ]
}

export function portalColumns(fieldColumns: readonly HistoryFieldColumn[]): TableColumn[] {
  return visibleHistoryColumns(fieldColumns).map((column) => ({
    title: column.name,
    width: widthOf(column),
    align: 'center',
    textOf: (record) => formatHistoryCellText(record, column),
  }))
}

export function displayFieldText({ values }: HistorySalaryRecord, field: string): string {
  const names = [field, ...(FIELD_FALLBACKS.get(field) ?? [])]
  const text = asText(names.map((name) => values[name]).find(isFilled))
  // The field that was asked for decides on the money format, not the fallback name under which
  // the value was found.
  return isSalaryAmountField(field) ? amountText(text) : text
}

export function formatHistoryCellText(
  record: HistorySalaryRecord,
  column: HistoryFieldColumn,
): string {
  const fact = RECORD_FACTS.get(column.code)
  // The order is the rule: raw values first, then the value under the column's title, then the
  // record's own member. For `bdep_id` with a raw `bdep_id` of B-1 and a `bdep_name` of 语文组, the
  // name is met first and shown.
  const value = [
    ...rawCodesOf(column).map((code) => record.rawValues[code]),
    record.values[column.name],
    fact && record[fact],
  ].find(isFilled)
  const text = asText(value)
  return displayTypeOf(column) === AMOUNT ? amountText(text) : text
}

export function visibleHistoryColumns(
  columns: readonly HistoryFieldColumn[],
): HistoryFieldColumn[] {
  // As soon as one column states its visibility, those that state none are hidden. If no column
  // does, all of them are shown.
  const isStated = columns.some((column) => visibilityOf(column) !== undefined)
  const displayOrder = ({ raw, order }: HistoryFieldColumn) => readNumber(raw.disp_order) ?? order
  // Hidden columns go before repeats are dropped, so a hidden one cannot displace a visible one
  // with the same code. The filter makes a new array, so sorting leaves the caller's in its order.
  return (isStated ? columns.filter(visibilityOf) : columns)
    .filter((column, index, all) => all.findIndex(({ code }) => code === column.code) === index)
    .sort((a, b) => displayOrder(a) - displayOrder(b) || compareHistoryColumns(a, b))
}

/** Those without a column come last, as they stand. */
export function rawFieldRows({ rawValues, fieldColumns }: HistorySalaryRecord) {
  // One past the highest order: orders 0 and 4 give 5. The leading 0 keeps `Math.max` from
  // answering -Infinity when there are no columns. Adding the index below keeps fields without a
  // column in their order in `rawValues`.
  const afterColumns = Math.max(0, ...fieldColumns.map(({ order }) => order + 1))
  return Object.entries(rawValues)
    .map(([code, value], index) => {
      const column = fieldColumns.find((candidate) => candidate.code === code)
      const order = column?.order ?? afterColumns + index
      return { code, name: column?.name ?? code, order, text: asText(value) }
    })
    .sort(compareHistoryColumns)
}

/** A code is shown by its name, which the portal sends beside it. */
function rawCodesOf(column: HistoryFieldColumn): string[] {
  const { code } = column
  const base = code.replace(/_id$/i, '')
  // A plain field, neither of type 005 nor ending in `_id`, has no name beside it and is read by
  // its code alone.
  if (displayTypeOf(column) !== CODE && base === code) return [code]
  // `bdep_id` gives bdep_id_codename, bdep_codename, bdep_id_name, bdep_name and bdep_id. The code
  // stands last, so it is still shown when no name was sent. Without an `_id` to cut, the names
  // repeat, which does not change the first match.
  return [`${code}_codename`, `${base}_codename`, `${code}_name`, `${base}_name`, code]
}

/**
 * A boolean or numeric `visible` outweighs `visible_name`, which is read only when `visible` is
 * neither. `undefined` means that nothing is stated, which `visibleHistoryColumns` must tell apart
 * from false.
 */
function visibilityOf({ raw }: HistoryFieldColumn): boolean | undefined {
  if (typeof raw.visible === 'boolean') return raw.visible
  const number = readNumber(raw.visible)
  if (number !== undefined) return number !== 0
  const word = toTrimmedText(raw.visible_name)
  return word === '是' || word === '否' ? word === '是' : undefined
}

function widthOf(column: HistoryFieldColumn): number {
  const width = readNumber(column.raw.column_width) ?? 0
  // A stated width is raised to 100 at least: 60 gives 100, and 240 stays. Zero, negative and
  // unreadable widths fall through to the defaults below.
  if (width > 0) return Math.max(width, 100)
  if (column.code === 'ic_id') return 180
  const isWide =
    ['agency_id', 'bdep_id'].includes(column.code) || displayTypeOf(column) === WIDE_TEXT
  return isWide ? 170 : 120
}

function displayTypeOf({ raw }: HistoryFieldColumn): string {
  return toTrimmedText(raw.field_disptype)
}

/** What is no number stays as it is. */
function amountText(text: string): string {
  // Separators are taken out before reading, so "1,234.5" is read as 1234.5 and shown as 1,234.50.
  const amount = readNumber(text.replaceAll(',', ''))
  return amount === undefined ? text : formatMoneyZh(amount)
}

/**
 * Tested as text, so that 0 and false count as filled, while null, undefined and mere spaces do
 * not.
 */
function isFilled(value: unknown): boolean {
  return asText(value).trim() !== ''
}

function asText(value: unknown): string {
  return value && typeof value === 'object' ? JSON.stringify(value) : String(value ?? '')
}
