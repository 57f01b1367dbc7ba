/** A month's amounts in the shape of a salary workbook, whichever source they come from. */

import { roundMoney, sumMoney } from '../../money.ts'
import type { ParsedSalaryWorkbook, TaxAmounts } from '../sources/sources.ts'
import { insuranceSplitTotal } from '../tables/insurance-arrears.ts'
import type { ActiveSalaryAggregates, SalaryTableTotals } from '../tables/salary-aggregates.ts'
import { sumOfPeople } from '../tables/salary-people.ts'

export interface SalaryTableAggregates {
  active: ActiveSalaryAggregates
  retired: SalaryTableTotals
  other: SalaryTableTotals
}

/** The workbook as it will be once the month's tax stands in it. */
export function applyTaxToParsedSalary(
  salary: ParsedSalaryWorkbook,
  taxes: TaxAmounts,
  { clearTaxWhenMissing = false } = {},
): ParsedSalaryWorkbook {
  // An empty tax list still goes through when missing taxes are to be cleared, because then
  // everybody's tax has to become 0.
  if (!Object.keys(taxes).length && !clearTaxWhenMissing) return salary
  const activePeople = salary.activePeople.map((person) => {
    const { idCard, values } = person
    const old = roundMoney(values.当月个人所得税)
    // A listed tax of 0 counts as an amount. Only a person absent from the list keeps the old tax,
    // or gets 0 when clearing.
    const tax = roundMoney(taxes[idCard] ?? (clearTaxWhenMissing ? 0 : old))
    if (tax === old) return person
    // Tax moves money between the two totals: from 33 to 25, 代扣合计 falls by 8 and 实发合计 rises by 8.
    const 代扣合计 = sumMoney([values.代扣合计, tax, -old])
    const 实发合计 = sumMoney([values.实发合计, -tax, old])
    return { ...person, values: { ...values, 当月个人所得税: tax, 代扣合计, 实发合计 } }
  })
  // The totals are shifted by the change in tax, not added up anew, so a difference they already
  // had from the rows survives. 五险一金 includes the tax and moves with it, while net pay moves the
  // other way.
  const delta =
    sumOfPeople(activePeople, '当月个人所得税') - sumOfPeople(salary.activePeople, '当月个人所得税')
  const active = {
    ...salary.active,
    个税: sumMoney([salary.active.个税, delta]),
    五险一金: sumMoney([salary.active.五险一金, delta]),
    实发工资合计: sumMoney([salary.active.实发工资合计, -delta]),
  }
  return { ...salary, active, activePeople }
}

/** Back pay counts inside the basic salary, as in a workbook: no voucher has a line of its own for it. */
export function integratedAggregatesToSalarySummary(
  active: ActiveSalaryAggregates,
  other: SalaryTableTotals,
): ParsedSalaryWorkbook {
  const arrears = active.insuranceArrears
  const 保险补缴 = insuranceSplitTotal(arrears)
  // 岗位津贴 and 基础性绩效 hold the same amount, so adding both counts it twice. The basic salary is not
  // split, hence 薪级工资 is 0. The lists of people stay empty, as only totals come in.
  return {
    active: {
      人数: active.count,
      岗位工资: active.基本工资,
      薪级工资: 0,
      基本补发: active.补发工资,
      应发基础工资: sumMoney([active.基本工资, active.补发工资]),
      教龄津贴: active.教龄津贴,
      岗位津贴: active.基础性绩效,
      生活补贴: 0,
      绩效补发: 0,
      基础性绩效: active.基础性绩效,
      乡镇补贴: active.其他一,
      边远乡镇补贴: 0,
      住房补贴: active.住房补贴,
      交通补贴: active.交通补贴,
      应发工资合计: active.应发工资,
      养老保险: active.养老保险,
      职业年金: active.职业年金,
      医保大病统筹: active.医疗保险,
      失业保险: active.失业保险,
      住房公积金: active.公积金,
      个税: active.个税,
      扣款补发: 0,
      保险补缴,
      保险补缴养老: arrears.pension,
      保险补缴年金: arrears.annuity,
      保险补缴医疗: arrears.medical,
      保险补缴失业: arrears.unemployment,
      补扣工资: sumMoney([active.个税, 保险补缴]),
      五险一金: active.五险一金合计,
      实发工资合计: active.实发合计,
    },
    survivor: {
      人数: other.count,
      遗属补助: other.住房补贴,
      补发数: other.补发工资,
      合计: other.应发工资小计,
    },
    activePeople: [],
    survivorPeople: [],
  }
}
