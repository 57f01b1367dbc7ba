/** What a row must satisfy before it is stored. */

import { normalizeIdCardKey } from '../identity.ts'
import { isRecord } from '../json.ts'
import { roundCents } from '../money.ts'
import { isPositiveInteger } from '../numbers.ts'
import { toTrimmedText } from '../text.ts'
import { blankLedgerRow, isLedgerAmount, TEMPORARY_TEXT_KEYS } from './fields.ts'
import { COVERAGE_KEYS, PAYER_SIDE_LABELS, TEMPORARY_INSURANCE_KINDS } from './insurance-kinds.ts'
import { findDuplicateTemporaryPersons } from './people.ts'
import {
  computeTemporaryPayrollTotals,
  type TemporaryAmountGroup,
  type TemporaryRowContent,
  temporaryInsuranceAmount,
} from './row.ts'

/**
 * One row may have several issues, even with the same code, for instance one for each negative
 * amount.
 */
export interface TemporaryRowIssue {
  /**
   * The row's own identifier, not its position in the list.
   */
  rowIndex: number
  code: string
  message: string
}

/** The totals that a workbook states itself; they are compared, never stored. */
export interface DeclaredTotals {
  /**
   * Left undefined, a total is not compared; a stated 0 is.
   */
  declaredGrossPay?: number
  declaredDeductionTotal?: number
  declaredNetPay?: number
}

/**
 * Half a cent: 0.1 + 0.2 against 0.3 passes as rounding noise, while 100.01 against 100.00 is a
 * difference.
 */
const TEMPORARY_AMOUNT_TOLERANCE = 0.005

/**
 * Pairs each stated total with the computed one. `as const` keeps the names literal, so that they
 * can index the row and the totals with type checks.
 */
export const DECLARED_TOTALS = [
  {
    declared: 'declaredGrossPay',
    total: 'grossPay',
    code: 'gross-pay-mismatch',
    label: '应发合计',
    rule: '六项工资之和 ',
  },
  {
    declared: 'declaredDeductionTotal',
    total: 'deductionTotal',
    code: 'deduction-total-mismatch',
    label: '代扣合计',
    rule: '各项扣款之和 ',
  },
  {
    declared: 'declaredNetPay',
    total: 'netPay',
    code: 'net-pay-mismatch',
    label: '实发工资',
    rule: '「应发 − 代扣」',
  },
] as const

/**
 * Here an empty amount means 0. `bases` is missing because an empty base must stay empty;
 * `parseRow` adds it separately.
 */
const GROUPS = ['earnings', 'personalInsurance', 'employerInsurance', 'otherDeductions'] as const

export function amountsDiffer(a: number, b: number): boolean {
  return Math.abs(a - b) >= TEMPORARY_AMOUNT_TOLERANCE
}

/**
 * Reports and never throws on a fault it finds; an empty list means that the row may be stored.
 * `parseRow` turns the same list into an error.
 */
export function validateTemporaryPayrollRow(
  row: TemporaryRowContent & DeclaredTotals,
): TemporaryRowIssue[] {
  return Array.from(faultsOf(row), ([code, message]) => ({ rowIndex: row.rowIndex, code, message }))
}

/**
 * Yields pairs of code and message, and goes on after a fault so that the user sees all of them at
 * once.
 */
function* faultsOf(row: TemporaryRowContent & DeclaredTotals): Generator<[string, string]> {
  if (!row.name.trim()) yield ['missing-identity', '姓名必填']
  for (const [key, amount] of GROUPS.flatMap((group) => Object.entries(row[group])))
    if (amount && amount < 0) yield ['negative-amount', `「${key}」为负数 ${amount}；扣款填正数`]

  for (const side of ['personal', 'employer'] as const)
    for (const { key, label, sides, scope, coverage } of TEMPORARY_INSURANCE_KINDS) {
      // Each side is looked up on its own, so an insurance can be in order for the employer and
      // wrong for the person. Zero or empty claims nothing and is passed over.
      const amount = temporaryInsuranceAmount(row, key, side)
      if (!amount) continue
      if (!sides.includes(side))
        yield [
          'side-not-applicable',
          `「${label}」没有${PAYER_SIDE_LABELS[side]}缴费侧，却填了 ${amount}`,
        ]
      if (scope === 'active-only')
        yield ['active-only-item', `「${label}」是编制内专属险种，不应出现在临时人员表中`]
      // Only an explicit false conflicts with an amount; null means that the coverage was not
      // stated.
      if (coverage && row.coverage[coverage] === false)
        yield ['coverage-amount-conflict', `「${label}」标记为未参保，却填了金额 ${amount}`]
    }

  // Worked out afresh from the amounts, so a stated total is measured against the sum and not
  // against another stated figure.
  const totals = computeTemporaryPayrollTotals(row)
  for (const { declared, total, code, label, rule } of DECLARED_TOTALS) {
    const stated = row[declared]
    if (stated !== undefined && amountsDiffer(stated, totals[total]))
      yield [code, `${label} ${stated} 与${rule}${totals[total]} 不一致`]
  }
}

/** The door for rows from a page or a merge. An empty amount becomes 0, an empty base stays empty. */
export function parseTemporaryPayrollRows(value: unknown): TemporaryRowContent[] {
  if (!Array.isArray(value)) throw new Error('临时工资明细格式无效')
  const rowIndexes = new Set<number>()
  const rows = value.map((element, position) => {
    const given = isRecord(element) ? element : {}
    // The identifier may be unusable, so the message counts by position instead, starting from 1.
    if (!isPositiveInteger(given.rowIndex) || rowIndexes.has(given.rowIndex))
      throw new Error(`第 ${position + 1} 行的行标识无效或重复`)
    rowIndexes.add(given.rowIndex)
    return parseRow(given, given.rowIndex)
  })
  // Runs after all rows are parsed, since it needs the normalized id numbers. Matches by name
  // alone are let through: two people may share a name.
  const repeated = findDuplicateTemporaryPersons(rows).filter(({ byName }) => !byName)
  if (repeated.length)
    throw new Error(`同月证件号码重复：${repeated.map(({ label }) => label).join('、')}`)
  return rows
}

/**
 * Starts from a blank row and copies only known fields. An unknown field at the top, such as a
 * declared total, is dropped, whereas one inside a group throws.
 */
function parseRow(given: Record<string, unknown>, rowIndex: number): TemporaryRowContent {
  const row = blankLedgerRow(rowIndex)
  for (const key of TEMPORARY_TEXT_KEYS) row[key] = toTrimmedText(given[key])
  row.idCard = normalizeIdCardKey(row.idCard)
  for (const group of [...GROUPS, 'bases'] as const) takeAmounts(row, group, given[group] ?? {})

  // The defaults cover undefined, so that a missing field and a null end up the same.
  const { preTaxNetPay = null, netHousingIncluded = null } = given
  if (preTaxNetPay !== null && !isLedgerAmount(preTaxNetPay))
    throw new Error('扣险后税前金额必须是非负数字')
  if (!isFlag(netHousingIncluded)) throw new Error('公积金扣除口径无效')
  // Null must not be rounded to 0: a stated zero and an empty field differ.
  row.preTaxNetPay = preTaxNetPay === null ? null : roundCents(preTaxNetPay)
  row.netHousingIncluded = netHousingIncluded
  takeCoverage(row, isRecord(given.coverage) ? given.coverage : {})

  // The shape has been checked by now; this applies the rules on name and insurance and puts all
  // faults into one error.
  const messages = validateTemporaryPayrollRow(row).map(({ message }) => message)
  if (messages.length) throw new Error(`第 ${rowIndex} 行不能保存：${messages.join('；')}`)
  return row
}

/**
 * Writes into the row's own group. The keys of the blank row are the list of permitted fields,
 * hence the check against them before anything is taken over.
 */
function takeAmounts(row: TemporaryRowContent, group: TemporaryAmountGroup, given: unknown) {
  const place = `第 ${row.rowIndex} 行`
  if (!isRecord(given)) throw new Error(`${place} ${group} 金额分组格式无效`)
  const amounts: Record<string, number | null> = row[group]
  const stranger = Object.keys(given).find((key) => !Object.hasOwn(amounts, key))
  if (stranger !== undefined) throw new Error(`${place}包含不适用的金额字段：${group}.${stranger}`)
  for (const key of Object.keys(amounts)) {
    // With nothing given, an earning becomes 0, while a base becomes null and the blank row's
    // value stays.
    const amount = given[key] ?? (group === 'bases' ? null : 0)
    if (amount === null) continue
    if (!isLedgerAmount(amount))
      throw new Error(`${place} ${group}.${key} 金额必须是有限的非负数字，空白请留空`)
    amounts[key] = roundCents(amount)
  }
}

/**
 * Changes the row's coverage in place. Missing and null both end as null.
 */
function takeCoverage({ rowIndex, coverage }: TemporaryRowContent, given: Record<string, unknown>) {
  const stranger = Object.keys(given).find((key) => !Object.hasOwn(coverage, key))
  if (stranger !== undefined) throw new Error(`第 ${rowIndex} 行的参保项目无效：${stranger}`)
  for (const key of COVERAGE_KEYS) {
    const flag = given[key] ?? null
    if (!isFlag(flag)) throw new Error(`第 ${rowIndex} 行的参保状态无效：${key}`)
    coverage[key] = flag
  }
}

/**
 * Undefined is refused, so callers replace it with null first; 0, 1 and texts are no flags.
 */
function isFlag(value: unknown): value is boolean | null {
  return value === null || typeof value === 'boolean'
}
