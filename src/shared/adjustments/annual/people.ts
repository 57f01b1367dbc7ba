/** The people of 在职工资 with what is declared for them. */

import { normalizeCodeKey, normalizeIdCardKey } from '../../identity.ts'
import { roundMoney, sumMoney } from '../../money.ts'
import { type SalaryRow, sumOfRows } from '../../payroll/tables/salary-people.ts'
import { toTrimmedText } from '../../text.ts'
import type { ActiveSalaryState } from '../active-changes.ts'
import {
  annualContributionEstimates,
  HOUSING_BASE_FIELDS,
  housingFundMonthlyAmount,
  SOCIAL_BASE_FIELDS,
  socialInsuranceBase,
} from './formulas.ts'
import type { AnnualAdjustmentSalaryRow, PersonalTaxIncomeRow } from './types.ts'

/**
 * One person with all batches taken together: `item` gives the sum over them.
 */
export interface PayItems {
  idCard: string
  name: string
  /** 0 for a field that the source lacks. */
  item(fieldName: string): number
}

/**
 * A plain string comparison would order Chinese names by character code.
 */
const chineseOrder = new Intl.Collator('zh-Hans-CN')

/**
 * Only the five fields of the social base are required. The two further fields of the housing base
 * may be missing.
 */
export function collectActiveInsuranceBaseRows(
  table: ActiveSalaryState,
): AnnualAdjustmentSalaryRow[] {
  return listPayItems(table, SOCIAL_BASE_FIELDS, '在职工资缺少五险基数字段：').map((person) =>
    computeAnnualSalaryRow(person, table.activeFields),
  )
}

/** `fields` are those that the source has; a base is never worked out from only some of its own. */
export function computeAnnualSalaryRow(
  { idCard, name, item }: PayItems,
  fields: readonly string[],
): AnnualAdjustmentSalaryRow {
  // Without all fields of its base, the housing amount is the stored 公积金 instead of a computed
  // one.
  return {
    idCard,
    name,
    socialBase: hasAll(fields, SOCIAL_BASE_FIELDS) ? socialInsuranceBase(item) : 0,
    housing: hasAll(fields, HOUSING_BASE_FIELDS)
      ? housingFundMonthlyAmount(item)
      : roundMoney(item('公积金')),
    ...annualContributionEstimates(item),
  }
}

/**
 * The chosen income fields must exist, or the call fails. A missing deduction field just counts as
 * 0.
 */
export function collectPersonalTaxIncomeRows(
  table: ActiveSalaryState,
  incomeFields: readonly string[],
): PersonalTaxIncomeRow[] {
  const fields = table.activeFields
  // The estimate is used only where 公积金 is not an active field, so an amount kept in the table has
  // precedence.
  const estimatesHousing = !fields.includes('公积金') && hasAll(fields, HOUSING_BASE_FIELDS)
  return listPayItems(table, incomeFields, '在职工资缺少字段：').map(({ idCard, name, item }) => ({
    idCard,
    name,
    income: sumMoney(incomeFields.map(item)),
    pension: item('养老保险缴费'),
    medical: item('医疗保险'),
    unemployment: item('失业保险'),
    housing: estimatesHousing ? housingFundMonthlyAmount(item) : item('公积金'),
    annuity: item('职业年金缴费'),
  }))
}

/** By identity number, the newest row of each batch; 1 and 001 are one batch. */
export function groupNewestBatchRows(rows: readonly SalaryRow[]): Map<string, SalaryRow[]> {
  const people = Map.groupBy(rows, (row) => normalizeIdCardKey(row.证件号码))
  // Rows without an identity number share the empty key and would otherwise pass for one person.
  people.delete('')
  for (const [idCard, own] of people) {
    const batches = Map.groupBy(own, (row) => normalizeCodeKey(row.工资批次编码))
    // Rows 4 and 9 of batch 001 and row 7 of batch 002 leave rows 9 and 7. Setting a key that
    // exists does not disturb the loop over the map.
    people.set(idCard, [...batches.values()].map(newestOf))
  }
  return people
}

/**
 * Returns a new array; the given one keeps its order.
 */
export function sortedByName<Person extends { name: string }>(people: readonly Person[]): Person[] {
  return people.toSorted((a, b) => chineseOrder.compare(a.name, b.name))
}

function listPayItems(
  { activeRows, activeFields }: ActiveSalaryState,
  neededFields: readonly string[],
  refusal: string,
): PayItems[] {
  if (!hasAll(activeFields, ['证件号码', '姓名'])) throw new Error('在职工资缺少姓名或证件号码字段')
  // All lacking fields are collected first, so that one message names them together.
  const lacking = neededFields.filter((field) => !activeFields.includes(field))
  if (lacking.length) throw new Error(refusal + lacking.join('、'))

  // The name comes from the person's newest row in any batch, while the amounts are summed over
  // the batches. People whose name is blank there are dropped below.
  const people = Array.from(groupNewestBatchRows(activeRows), ([idCard, rows]) => ({
    idCard,
    name: toTrimmedText(newestOf(rows).姓名),
    // A deleted field leaves its column, and its amounts, in the table.
    item: (field: string) => (activeFields.includes(field) ? sumOfRows(rows, field) : 0),
  }))
  return sortedByName(people.filter(({ name }) => name))
}

/**
 * Rows must not be empty, since `reduce` has no start value. Groups made by `Map.groupBy` have at
 * least one row.
 */
function newestOf(rows: readonly SalaryRow[]) {
  return rows.reduce((newest, row) => (row.id > newest.id ? row : newest))
}

function hasAll(fields: readonly string[], wanted: readonly string[]) {
  return wanted.every((field) => fields.includes(field))
}
