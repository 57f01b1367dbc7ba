/** The rows of the portal's back-pay files, from what the salary tables hold. */

import { RETIRED_CATEGORIES } from '../../adjustments/retired-housing.ts'
import type { Period } from '../../periods.ts'
import { toTrimmedText } from '../../text.ts'
import {
  addBackpayAmount,
  addSignedBackpayAmount,
  backpayRowHasAmounts,
  newBackpayRow,
} from '../outputs/backpay.ts'
import type { ReportRow } from '../outputs/report.ts'
import {
  type InsuranceArrearsEntry,
  insuranceSplitTotal,
  splitBackpayTaxAndInsurance,
  sumConfirmedInsuranceForPerson,
} from './insurance-arrears.ts'
import { type SalaryTablePerson, sumOfPeople } from './salary-people.ts'

/**
 * One row per person over all batches, which is why the arrears are summed without a batch code.
 * With 350 in 补扣工资 and 100 of it confirmed, the row gets -250 as tax and -100 as insurance. If the
 * arrears exceed the deduction, the split throws and no rows are returned.
 */
export function activeBackpayRowsOf(
  people: readonly SalaryTablePerson[],
  arrears: readonly InsuranceArrearsEntry[],
  { year, month }: Period,
): ReportRow[] {
  const rows = people.map((person) => {
    const { tax, insurance } = splitBackpayTaxAndInsurance(
      sumOfPeople([person], '补扣工资'),
      insuranceSplitTotal(sumConfirmedInsuranceForPerson(arrears, person.idCard)),
    )
    const row = newBackpayRow(person.idCard, person.name, year, month)
    addSignedBackpayAmount(
      row,
      sumOfPeople([person], '补发工资'),
      'basicIncrease',
      'basicDeduction',
    )
    // Both shares are positive amounts withheld, so they are negated for the file.
    addBackpayAmount(row, 'taxDeduction', -tax)
    addBackpayAmount(row, 'insuranceArrears', -insurance)
    return row
  })
  return rows.filter(backpayRowHasAmounts)
}

export function retiredBackpayRowsOf(
  people: readonly SalaryTablePerson[],
  { year, month }: Period,
): { rows: ReportRow[]; warnings: string[] } {
  const rows: ReportRow[] = []
  const [unrecognised, negative]: string[][] = [[], []]
  for (const person of people) {
    const { idCard, name, values } = person
    const amount = sumOfPeople([person], '补发工资')
    // Tested before the category, so that a retiree without back pay is never reported for an
    // unreadable category.
    if (!amount) continue
    const category = retiredBackpayCategory(values)
    if (!category) {
      unrecognised.push(name || idCard)
      continue
    }
    // Reached only with a known category: a name is in one of the two lists, never in both for the
    // same person.
    if (amount < 0) negative.push(name || idCard)
    rows.push([idCard, month, name, category, year, amount, '', ''])
  }

  const warn = (names: string[], text: string) =>
    names.length ? [`退休补发：${names.join('、')} ${text}`] : []
  const warnings = [
    ...warn(
      unrecognised,
      '的工资类别无法识别为行政/事业退休或离休，未写入退休补发文件，请人工处理',
    ),
    ...warn(
      negative,
      '的补发为负数，已按负数写入住房补贴列；首次导入请在一体化里核对负数是否被正确接受',
    ),
  ]
  return { rows, warnings }
}

/** By the category's name, else by its code; empty when neither is a retired category. */
function retiredBackpayCategory(values: SalaryTablePerson['values']): string {
  const name = toTrimmedText(values.工资类别名称)
  // Among a person's values the code 006 has become the number 6.
  const code = toTrimmedText(values.工资类别编码).replace(/\D/g, '').padStart(3, '0')
  // The name is tried against all categories before the code is. 事业单位退休人员 does not contain 事业退休,
  // so there the code decides: 6 is padded to 006 and finds it.
  const category =
    RETIRED_CATEGORIES.find((category) => name.includes(category.name)) ??
    RETIRED_CATEGORIES.find((category) => category.code === code)
  return category?.name ?? ''
}
