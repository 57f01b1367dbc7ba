/** The ledger in the user's words. */

import { formatMoneyZh } from '../../shared/money.ts'
import { sixDigitMonth } from '../../shared/periods.ts'
import {
  COVERAGE_LABELS,
  fieldPath,
  TEMPORARY_AMOUNT_AND_BASE_FIELDS,
  TEMPORARY_PROFILE_FIELDS,
} from '../../shared/temp-payroll/fields.ts'
import type { PersonFieldValue, TemporaryImportPreview } from '../../shared/temp-payroll/import.ts'
import { TEMPORARY_INSURANCE_KINDS } from '../../shared/temp-payroll/insurance-kinds.ts'

/**
 * Both tables share the keys unknown, yes and no. formatDifferenceValue below indexes them with
 * yes or no for a boolean; a missing value takes another branch there and reads 未填.
 */
export const HOUSING_CHOICES = { unknown: '待核查', yes: '已扣，不再扣', no: '未扣，本次另扣' }
export const COVERAGE_CHOICES = { unknown: '未注明', yes: '参保', no: '未参保' }

const KINDS = { added: '新增', changed: '修改', removed: '移除' }
/**
 * Paths inside these groups are amounts, whose blanks are shown as 0.00. An amount at the top
 * level, such as preTaxNetPay, does not match and reads 未填 when blank.
 */
const AMOUNT_PATH = /^(earnings|personalInsurance|employerInsurance|otherDeductions|totals)\./

/**
 * Keyed by the same paths that differences and messages carry. The entries written out below the
 * spread win over entries of the same key from the shared field lists, so their order matters.
 */
const FIELD_LABELS: Record<string, string> = {
  ...Object.fromEntries([
    ...TEMPORARY_PROFILE_FIELDS.map(({ key, label }) => [key, label]),
    ...TEMPORARY_AMOUNT_AND_BASE_FIELDS.map((field) => [fieldPath(field), field.label]),
    ...Object.entries(COVERAGE_LABELS).map(([key, label]) => [
      `coverage.${key}`,
      `${label}参保状态`,
    ]),
  ]),
  remark: '备注',
  rowIndex: '行号',
  preTaxNetPay: '扣五险后个税前金额',
  netHousingIncluded: '本月金额已扣公积金',
  'totals.grossPay': '应发合计',
  'totals.deductionTotal': '本次扣款合计',
  'totals.netPay': '实发合计',
  'totals.employerTotal': '单位承担合计',
  'totals.personalTax': '个税合计',
}

/**
 * Null means that no amount was given and must stay distinguishable from zero, which is formatted
 * as money.
 */
export function formatLedgerAmount(amount: number | null): string {
  return amount === null ? '未填' : formatMoneyZh(amount)
}

/** The core names a field by its path, "earnings.backPay", or by its key in corner brackets. */
export function withFieldLabels(message: string): string {
  // Dotted paths are replaced first through FIELD_LABELS, then bare keys inside 「」. A bare key
  // lacks its group, so it is searched in these lists instead; insurance kinds come first and win
  // if a key is in both. Unknown names stay as they are, and so do the brackets.
  const labelled = [...TEMPORARY_INSURANCE_KINDS, ...TEMPORARY_AMOUNT_AND_BASE_FIELDS]
  return message
    .replace(/[a-z]+\.[a-z-]+/gi, personFieldLabel)
    .replace(
      /(?<=「)[a-z-]+(?=」)/gi,
      (key) => labelled.find((one) => one.key === key)?.label ?? key,
    )
}

/**
 * Blockers and issues go through withFieldLabels because they may name fields by path or key;
 * warnings are shown as they arrive. The caller gets plain lines and headed sections and has
 * nothing left to format.
 */
export function describeImportPreview(preview: TemporaryImportPreview) {
  const { grossPay, deductionTotal, netPay, employerTotal, personalTax } = preview
  const issues = preview.issues.map(({ rowIndex, message }) => `源表第 ${rowIndex} 行：${message}`)
  const summary = [
    `${sixDigitMonth(preview.period)} 校聘工资：${preview.peopleCount} 人，${preview.rowCount} 行`,
    `工资金额 ${formatLedgerAmount(grossPay)}；本次扣款 ${formatLedgerAmount(deductionTotal)}；实发 ${formatLedgerAmount(netPay)}`,
    `单位承担 ${formatLedgerAmount(employerTotal)}；个税 ${formatLedgerAmount(personalTax)}`,
    ...(preview.hasManualEdits ? ['本月已有人工修改，请核对全部旧值与新值。'] : []),
    '本次按文件所属月份保存，空白金额按0；未提供的字段和未出现人员保留，旧版本保留。',
    `新增人员：${peopleText(preview.addedPeople)}`,
    `被移除人员：${peopleText(preview.removedPeople)}`,
  ]
  const people = preview.personDifferences.map(({ kind, name, changes }) => ({
    heading: `${KINDS[kind]}：${name}`,
    lines: changes.flatMap(({ field, before, after }) => {
      // The formatted texts are compared, not the raw values, so null and an empty string count as
      // equal. For changed and removed people each listed change is kept, even if both sides read
      // the same.
      const [from, to] = [before, after].map((value) => formatDifferenceValue(field, value))
      // A new person's empty fields would fill the box with “未填 → 未填”.
      return kind === 'added' && from === to ? [] : `${personFieldLabel(field)}：${from} → ${to}`
    }),
  }))
  // A finding without lines loses its heading, whereas a person keeps the heading even if no line
  // is left.
  const findings = [
    { heading: '尚不能导入：', lines: [...preview.blockers, ...issues].map(withFieldLabels) },
    { heading: '请核对：', lines: preview.warnings },
  ]
  // First, because the changes may fill many screens.
  return { summary, sections: [...findings.filter(({ lines }) => lines.length), ...people] }
}

/** The core names a person as "name|identity number". */
function peopleText(people: readonly string[]): string {
  // Only the part after the last bar is taken as the number: "张三|123" becomes "张三（123）" and "张三|"
  // becomes "张三". An empty list reads 无.
  const named = people.map((key) => key.replace(/\|([^|]*)$/, (_, id) => id && `（${id}）`))
  return named.join('、') || '无'
}

function personFieldLabel(path: string): string {
  return FIELD_LABELS[path] ?? path
}

function formatDifferenceValue(path: string, value: PersonFieldValue): string {
  // Numbers go first, because a zero would fall through the || below and look like a blank.
  if (typeof value === 'number') return formatLedgerAmount(value)
  // What is left is text or no value. A blank amount reads 0.00, in line with the summary's
  // statement that blank amounts are saved as 0.
  if (typeof value !== 'boolean') return value || (AMOUNT_PATH.test(path) ? '0.00' : '未填')
  return (path === 'netHousingIncluded' ? HOUSING_CHOICES : COVERAGE_CHOICES)[value ? 'yes' : 'no']
}
