/** The fields of a ledger row, with the words that sheets, pages and messages use for them. */

import { COVERAGE_KEYS, type CoverageKey } from './insurance-kinds.ts'
import {
  TEMPORARY_AMOUNT_COLUMNS,
  type TemporaryAmountGroup,
  type TemporaryAmountSource,
  type TemporaryAmounts,
  type TemporaryRowContent,
} from './row.ts'

/**
 * Group and key together address one amount in a row. The key alone is not enough: "unemployment"
 * occurs in personalInsurance, employerInsurance and bases.
 */
export interface TemporaryAmountField {
  group: TemporaryAmountGroup
  key: string
  label: string
}

/**
 * The order is the column order of the personnel sheet. A field added here also moves that sheet's
 * base columns, whose start is a fixed number there.
 */
export const TEMPORARY_PROFILE_FIELDS = [
  { key: 'name', label: '姓名' },
  { key: 'idCard', label: '证件号码' },
  { key: 'department', label: '部门或年级' },
  { key: 'jobTitle', label: '工作岗位' },
  { key: 'businessType', label: '业务类型' },
  { key: 'bankName', label: '开户银行' },
  { key: 'bankAccount', label: '银行账号' },
  { key: 'taxIncomeCategory', label: '个税所得项目' },
] as const

export const TEMPORARY_TEXT_KEYS = [
  ...TEMPORARY_PROFILE_FIELDS.map(({ key }) => key),
  'remark',
] as const

export const COVERAGE_LABELS: Record<CoverageKey, string> = {
  pension: '养老',
  medical: '医疗',
  unemployment: '失业',
  injury: '工伤',
  maternity: '生育',
  housing: '公积金',
}

/**
 * Order within a group is the column order of the detail sheet, which picks the fields group by
 * group. Bases have their own list, so a loop over this one, as in zeroFilledLedgerRow, leaves
 * them alone.
 */
export const TEMPORARY_AMOUNT_FIELDS: readonly TemporaryAmountField[] = [
  ...fieldsOf('earnings', {
    basicSalary: '基本工资',
    allowance: '津贴补贴',
    performance: '绩效工资',
    overtime: '加班延时补助',
    otherSalary: '其他工资',
    backPay: '补发工资',
  }),
  ...fieldsOf('personalInsurance', {
    'pension-enterprise': '养老个人',
    'medical-basic': '基本医疗个人',
    'medical-large': '大额医疗个人',
    unemployment: '失业个人',
    housing: '公积金个人',
  }),
  ...fieldsOf('otherDeductions', {
    personalTax: '个税',
    attendanceDeduction: '考勤扣款',
    backDeduction: '补扣工资',
    otherDeduction: '其他扣款',
  }),
  ...fieldsOf('employerInsurance', {
    'pension-enterprise': '养老单位',
    'medical-basic': '基本医疗单位',
    'medical-large': '大额医疗单位',
    unemployment: '失业单位',
    injury: '工伤单位',
    maternity: '生育单位',
    housing: '公积金单位',
  }),
]

export const TEMPORARY_BASE_FIELDS: readonly TemporaryAmountField[] = COVERAGE_KEYS.map((key) => ({
  group: 'bases',
  key,
  label: `${COVERAGE_LABELS[key]}基数`,
}))

export const TEMPORARY_AMOUNT_AND_BASE_FIELDS = [
  ...TEMPORARY_AMOUNT_FIELDS,
  ...TEMPORARY_BASE_FIELDS,
]

export const TEMPORARY_FIELD_GROUP_LABELS = {
  identity: '人员',
  earnings: '工资收入',
  personalInsurance: '个人保险代扣',
  otherDeductions: '其他个人代扣',
  employerInsurance: '单位承担',
  totals: '工资合计',
  remark: '说明',
} as const

export const TEMPORARY_AMOUNT_SOURCE_LABELS: Record<TemporaryAmountSource, string> = {
  imported: '导入值',
  manual: '人工填写',
  missing: '待补',
  legacy: '旧数据未确认',
}

/** Above this, cents are no longer exact. */
export const LARGEST_AMOUNT = Number.MAX_SAFE_INTEGER / 100

/**
 * NaN fails the comparisons and Infinity exceeds the limit, so both are refused, as are null and
 * numbers held as text. Zero passes; fractions of a cent are not checked.
 */
export function isLedgerAmount(value: unknown): value is number {
  return typeof value === 'number' && value >= 0 && value <= LARGEST_AMOUNT
}

/** The key of `amountSources`, such as "earnings.backPay". */
export function fieldPath({ group, key }: TemporaryAmountField): string {
  return `${group}.${key}`
}

/**
 * Null means not known, also for a key that the group lacks; a stored 0 comes back as 0.
 */
export function amountOf(row: TemporaryAmounts, { group, key }: TemporaryAmountField) {
  return (row[group] as Record<string, number | null>)[key] ?? null
}

export function setAmount(
  row: TemporaryAmounts,
  { group, key }: TemporaryAmountField,
  amount: number | null,
) {
  Object.assign(row[group], { [key]: amount })
}

/** A row of which nothing is known yet. */
export function blankLedgerRow(rowIndex: number): TemporaryRowContent {
  const unknown = (keys: readonly string[]) => Object.fromEntries(keys.map((key) => [key, null]))
  // Every group must exist before setAmount can be used on the row, as Object.assign throws on an
  // undefined target.
  const groups = Object.entries(TEMPORARY_AMOUNT_COLUMNS).map(([group, columns]) => [
    group,
    unknown(Object.keys(columns)),
  ])
  return {
    rowIndex,
    ...Object.fromEntries(TEMPORARY_TEXT_KEYS.map((key) => [key, ''])),
    ...Object.fromEntries(groups),
    coverage: unknown(COVERAGE_KEYS),
    preTaxNetPay: null,
    netHousingIncluded: null,
  }
}

/** What was entered, without sources and totals; shares nothing with the row. */
export function copyLedgerRow(row: TemporaryRowContent): TemporaryRowContent {
  // Filling the known keys of a blank row leaves out whatever else the given row carries, such as
  // amountSources and totals.
  const copy = blankLedgerRow(row.rowIndex)
  for (const key of TEMPORARY_TEXT_KEYS) copy[key] = row[key]
  for (const field of TEMPORARY_AMOUNT_AND_BASE_FIELDS) setAmount(copy, field, amountOf(row, field))
  const { coverage, preTaxNetPay, netHousingIncluded } = row
  return { ...copy, coverage: { ...coverage }, preTaxNetPay, netHousingIncluded }
}

/**
 * Only unknown amounts become 0: bases, coverage flags, preTaxNetPay and netHousingIncluded stay
 * null where they were null.
 */
export function zeroFilledLedgerRow(row: TemporaryRowContent): TemporaryRowContent {
  const copy = copyLedgerRow(row)
  for (const field of TEMPORARY_AMOUNT_FIELDS) setAmount(copy, field, amountOf(row, field) ?? 0)
  return copy
}

/**
 * Gives 0 for no rows, so numbering that adds one starts at 1; indexes 2 and 5 give 5.
 */
export function highestRowIndex(rows: readonly { rowIndex: number }[]): number {
  return rows.reduce((highest, { rowIndex }) => Math.max(highest, rowIndex), 0)
}

/**
 * The Record type demands a label for each key of the group, so an amount added to the row type
 * without one does not compile. The declaration is hoisted, which lets the constants above call it
 * while the module loads.
 */
function fieldsOf<Group extends TemporaryAmountGroup>(
  group: Group,
  labels: Record<keyof TemporaryAmounts[Group], string>,
): TemporaryAmountField[] {
  return Object.entries<string>(labels).map(([key, label]) => ({ group, key, label }))
}
