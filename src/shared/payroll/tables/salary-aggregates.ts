/** The totals of the salary tables that every report, voucher and check is built from. */

import { parseNumberLoose, roundMoney } from '../../money.ts'
import { toTrimmedText } from '../../text.ts'
import {
  ACTIVE_SALARY_EARNING_COLUMNS,
  ACTIVE_SALARY_EXPENSE_COLUMNS,
  ACTIVE_SALARY_INSURANCE_COLUMNS,
  RETIRED_SALARY_EARNING_COLUMNS,
} from '../../worksheets/salary.ts'
import {
  addInsuranceSplit,
  emptyInsuranceSplit,
  type InsuranceArrearsEntry,
  type InsuranceSplit,
  insuranceSplitTotal,
  splitBackpayTaxAndInsurance,
  sumConfirmedInsuranceForPerson,
} from './insurance-arrears.ts'
import {
  batchCodeOfRow,
  groupCurrentRowsByPerson,
  hasField,
  listSalaryTablePeople,
  type SalaryTable,
  type SalaryTablePerson,
  sumOfPeople,
} from './salary-people.ts'

/** The categories of the reports, each with the fields of 在职工资 that it sums. */
const ACTIVE_CATEGORIES = {
  基本工资: ['岗位工资', '薪级工资'],
  教龄津贴: ['教（工）龄补贴'],
  其他一: ['其他一'],
  住房补贴: ['住房补贴'],
  基础性绩效: ['岗位津贴', '生活补贴'],
  交通补贴: ['交通费', '公车补贴'],
  绩效工资: ['绩效工资'],
  工作性津贴: ['工作性津贴'],
  特岗性津补贴: ['特岗性津补贴'],
  补发工资: ['补发工资'],
  其他二: ['其他二'],
  其他三: ['其他三'],
  应发工资: ACTIVE_SALARY_EARNING_COLUMNS,
  实发合计: ['实发合计'],
  养老保险: ['养老保险缴费'],
  职业年金: ['职业年金缴费'],
  医疗保险: ['医疗保险'],
  失业保险: ['失业保险'],
  公积金: ['公积金'],
  五险一金合计: ACTIVE_SALARY_INSURANCE_COLUMNS,
  支出合计: ACTIVE_SALARY_EXPENSE_COLUMNS,
} as const

/**
 * Derived from the keys, so a category added above becomes a required sum here without further
 * change.
 */
type ActiveCategorySums = Record<keyof typeof ACTIVE_CATEGORIES, number>

export interface ActiveSalaryAggregates extends ActiveCategorySums {
  count: number
  /** What 补扣工资 holds beside the confirmed arrears. */
  个税: number
  insuranceArrears: InsuranceSplit
  /**
   * The list as it was passed in, not narrowed to the batch that the sums are for.
   */
  deductionClassifications: InsuranceArrearsEntry[]
}

export interface InsuranceTotals extends InsuranceSplit {
  housing: number
  total: number
}

export interface RetiredHousingTotals {
  count: number
  housing: number
  payable: number
  actualPay: number
}

export interface RetiredHousingListRow {
  name: string
  idCard: string
  unitName: string
  housing: number
  backpay: number
  payable: number
  actualPay: number
}

export interface SalaryTableTotals {
  count: number
  住房补贴: number
  补发工资: number
  应发工资小计: number
  实发合计: number
}

/**
 * A batch code narrows people and arrears alike; narrowing only one would set the arrears of one
 * batch against the deductions of another. Someone with two batches is counted in each, so the
 * counts of the batches may add up to more than the count without a code.
 */
export function activeAggregatesOf(
  active: SalaryTable,
  arrears: InsuranceArrearsEntry[],
  batchCode?: string,
): ActiveSalaryAggregates {
  const people = listSalaryTablePeople(active, batchCode)
  // The categories overlap: 应发工资 takes in columns that others sum as well, so the results must not
  // be added together.
  const sums = Object.fromEntries(
    Object.entries(ACTIVE_CATEGORIES).map(([name, fields]) => [
      name,
      sumOfPeople(people, ...fields),
    ]),
  ) as ActiveCategorySums
  // Going by the people of the table leaves out arrears of anyone not in it. reduce also hands
  // over index and array, so addInsuranceSplit must not gain a third parameter.
  const insuranceArrears = people
    .map(({ idCard }) => sumConfirmedInsuranceForPerson(arrears, idCard, batchCode))
    .reduce(addInsuranceSplit, emptyInsuranceSplit())
  // Compares the sums of all these people; the check for each person and batch is made in
  // selectConfirmedInsuranceArrears.
  const { tax } = splitBackpayTaxAndInsurance(
    sumOfPeople(people, '补扣工资'),
    insuranceSplitTotal(insuranceArrears),
  )
  return {
    count: people.length,
    ...sums,
    个税: tax,
    insuranceArrears,
    deductionClassifications: arrears,
  }
}

export function insuranceTotalsOf(active: SalaryTable): InsuranceTotals {
  const people = listSalaryTablePeople(active)
  return {
    pension: sumOfPeople(people, '养老保险缴费'),
    annuity: sumOfPeople(people, '职业年金缴费'),
    medical: sumOfPeople(people, '医疗保险'),
    unemployment: sumOfPeople(people, '失业保险'),
    housing: sumOfPeople(people, '公积金'),
    total: sumOfPeople(people, ...ACTIVE_SALARY_INSURANCE_COLUMNS),
  }
}

export function actualPayByBatchOf(active: SalaryTable): Map<string, number> {
  const totals = new Map<string, number>()
  // A table without these fields gives an empty map, whereas listSalaryTablePeople would throw
  // without 证件号码.
  if (!hasField(active, '证件号码') || !hasField(active, '实发合计')) return totals
  // The codes are unified before grouping, so that 批次001 and 001 of one person compete as one
  // batch and only the newest row is paid. The rows are copied, since the cached ones are shared.
  const rows = active.rows.map((row) => ({
    ...row,
    工资批次编码: normalizeBatchCodeForTotals(batchCodeOfRow(row)),
  }))
  for (const row of groupCurrentRowsByPerson(rows).flatMap((person) => person.rows)) {
    const batchCode = batchCodeOfRow(row)
    totals.set(batchCode, roundMoney((totals.get(batchCode) ?? 0) + parseNumberLoose(row.实发合计)))
  }
  return totals
}

export function retiredHousingTotalsOf(retired: SalaryTable): RetiredHousingTotals {
  // With neither field there is nothing to report, and the count is 0 even if the table has rows.
  const hasAmounts = hasField(retired, '住房补贴') || hasField(retired, '应发工资小计')
  const people = hasAmounts ? listSalaryTablePeople(retired) : []
  return { count: people.length, ...retiredPayOf(retired, people) }
}

export function retiredHousingRowsOf(retired: SalaryTable): RetiredHousingListRow[] {
  if (!hasField(retired, '住房补贴')) return []
  // Each person goes through retiredPayOf alone, so the list follows the same rules as the totals
  // of retiredHousingTotalsOf.
  return listSalaryTablePeople(retired).map((person) => ({
    name: person.name,
    idCard: person.idCard,
    unitName: toTrimmedText(person.values.单位名称),
    backpay: sumOfPeople([person], '补发工资'),
    ...retiredPayOf(retired, [person]),
  }))
}

/**
 * Takes the fields as stored: one that the table lacks counts 0 and is not worked out from its
 * parts, unlike in retiredPayOf.
 */
export function salaryTableTotalsOf(table: SalaryTable): SalaryTableTotals {
  const people = listSalaryTablePeople(table)
  return {
    count: people.length,
    住房补贴: sumOfPeople(people, '住房补贴'),
    补发工资: sumOfPeople(people, '补发工资'),
    应发工资小计: sumOfPeople(people, '应发工资小计'),
    实发合计: sumOfPeople(people, '实发合计'),
  }
}

/**
 * The first three digits in a row are the code, so 批次001 gives 001. Text without them stays as it
 * is, and an empty code counts as 001.
 */
function normalizeBatchCodeForTotals(batchCode: string) {
  return batchCode.match(/\d{3}/)?.[0] ?? (batchCode || '001')
}

/** Totals that the table has no field for are worked out from their parts. */
function retiredPayOf(retired: SalaryTable, people: SalaryTablePerson[]) {
  // The two fields are looked for separately. If only 实发合计 is lacking, 代扣工资 is taken off the
  // stored 应发工资小计; if both are, off the sum of the earning columns.
  const payable = hasField(retired, '应发工资小计')
    ? sumOfPeople(people, '应发工资小计')
    : sumOfPeople(people, ...RETIRED_SALARY_EARNING_COLUMNS)
  const actualPay = hasField(retired, '实发合计')
    ? sumOfPeople(people, '实发合计')
    : roundMoney(payable - sumOfPeople(people, '代扣工资'))
  return { housing: sumOfPeople(people, '住房补贴'), payable, actualPay }
}
