/** Works the month's figures out, once for all its sheets and vouchers. */

import type { UnitSettings } from '../../app/settings.ts'
import { parseNumberLoose, roundMoney, roundTogether, sumMoney } from '../../money.ts'
import {
  integratedAggregatesToSalarySummary,
  type SalaryTableAggregates,
} from '../month/salary-summary.ts'
import type { ParsedMonthlySources, ParsedSalaryWorkbook } from '../sources/sources.ts'
import type { RetiredHousingTotals } from '../tables/salary-aggregates.ts'
import { sumOfPeople } from '../tables/salary-people.ts'
import type { VoucherSheetInput } from './voucher-figures.ts'

export interface MonthFigureSources extends Omit<ParsedMonthlySources, 'salary'> {
  unit: UnitSettings
  today: Date
  /** With its tax applied. Without it the salary tables give the amounts. */
  workbook?: ParsedSalaryWorkbook
  tables: SalaryTableAggregates
  /** Of 退休工资, which counts beside a workbook. */
  retiredHousing: RetiredHousingTotals
}

export interface MonthFigures extends VoucherSheetInput {
  activeCount: number
  survivorCount: number
  /** The tax file's tax without that of the school-hired staff. */
  regularTax: number
  insuranceTax: number
  /**
   * The footer of 工资汇总 comes to the vouchers' gross pay and withholding by another way, so that
   * the review can hold the two against each other.
   */
  monthPayable: number
  withheld: number
}

const GROSS_PARTS = [
  '应发基础工资',
  '教龄津贴',
  '乡镇补贴',
  '边远乡镇补贴',
  '住房补贴',
  '基础性绩效',
  '交通补贴',
]
const INSURANCE_PARTS = ['养老保险', '职业年金', '医保大病统筹', '失业保险']

/**
 * Takes the amounts from the salary workbook if there is one, else from the salary tables, and
 * brings both to the same set of figures. Housing fund and withholding are settled first, because
 * the later amounts are derived from them.
 */
export function computeMonthFigures(sources: MonthFigureSources): MonthFigures {
  const { unit, today, workbook, tables, socialSecurity, tax } = sources
  const stated = workbook ?? integratedAggregatesToSalarySummary(tables.active, tables.other)
  // A sum of 0 counts as not given and passes on to the next source. The amount found replaces the
  // stated one everywhere below, so the sheets and vouchers share one housing fund.
  const housingFund =
    sumOfPeople(stated.activePeople, '公积金') || stated.active.住房公积金 || tables.active.公积金
  const active = workbook ? inWholeCents(workbook.active, housingFund) : stated.active
  const summary = { ...stated, active }
  const insuranceTax = tax?.totalTax ?? 0
  const regularTax = sumMoney([insuranceTax, -(tax?.schoolHireTax ?? 0)])
  // Taken from gross and net after rounding: 10000.00 and 7850.00 give 2150.00, whatever the
  // single deductions add up to.
  const withheld = sumMoney([active.应发工资合计, -active.实发工资合计])
  const pay = workbook
    ? payOfWorkbook(summary, sources.retiredHousing, withheld, regularTax)
    : payOfTables(summary, tables)
  // All withholding is taken off the basic pay and the other parts stay gross: 6000 of basic pay
  // less 2150 leaves a basicActual of 3850. The insurance voucher counts the housing fund twice,
  // for both shares: 3000 declared, 100 tax and a fund of 500 come to 4100.
  return {
    unit,
    today,
    socialSecurity,
    active: { ...active, 住房公积金: housingFund },
    survivorCount: summary.survivor.人数 || summary.survivorPeople.length,
    ...pay,
    withheld,
    basicActual: sumMoney([active.应发基础工资, -pay.salaryVoucherInsurance]),
    teachingAge: active.教龄津贴,
    ruralTotal: sumMoney([active.乡镇补贴, active.边远乡镇补贴]),
    housing: active.住房补贴,
    performance: active.基础性绩效,
    traffic: active.交通补贴,
    regularTax,
    insuranceTax,
    insuranceVoucherTotal: sumMoney([declaredTotal(socialSecurity), insuranceTax, 2 * housingFund]),
  }
}

/**
 * Adds up every declared item, also those whose names fit no category. Without a declaration the
 * total is 0.
 */
export function declaredTotal(declaration?: { byItem: Record<string, number> }): number {
  return sumMoney(Object.values(declaration?.byItem ?? {}))
}

/** Cells without a format hold fractions of a cent, the vouchers whole ones, and they must balance. */
function inWholeCents(active: ParsedSalaryWorkbook['active'], housingFund: number) {
  // Rounds each field by itself. Parts rounded this way can miss their total by a cent, so the two
  // groups settled below replace these values; their spread has to stay last.
  const rounded = Object.fromEntries(
    Object.entries(active).map(([name, amount]) => [name, roundMoney(amount)]),
  )
  const { 应发工资合计: gross, 实发工资合计: net, 个税: tax } = rounded
  // Starts from the unrounded amounts and hands them over with the total they have to meet. The
  // keys of the result are positions as text, which +at turns back into an index into the names.
  const settle = (names: readonly string[], total: number) => {
    const amounts = names.map((name) => parseNumberLoose(active[name]))
    return Object.entries(roundTogether(amounts, total)).map(([at, amount]) => [names[+at], amount])
  }
  return {
    ...rounded,
    ...Object.fromEntries([
      ...settle(GROSS_PARTS, gross),
      ...settle(INSURANCE_PARTS, sumMoney([gross, -net, -tax, -housingFund])),
    ]),
  }
}

/**
 * Expects the active figures already in whole cents. The payable total uses the stated gross pay
 * while monthPayable adds up its parts, and the net pay is the stated one, not payable less
 * withholding.
 */
function payOfWorkbook(
  { active, survivor, activePeople }: ParsedSalaryWorkbook,
  retired: RetiredHousingTotals,
  withheld: number,
  regularTax: number,
) {
  const survivorTotal = roundMoney(parseNumberLoose(survivor.合计))
  const retiredHousing = retired.actualPay
  const lines = sumOfPeople([{ values: active }], ...GROSS_PARTS)
  return {
    activeCount: activePeople.length,
    survivorTotal,
    retiredHousing,
    totalPayable: sumMoney([active.应发工资合计, survivorTotal, retiredHousing]),
    monthPayable: sumMoney([lines, survivorTotal, retiredHousing]),
    salaryVoucherInsurance: withheld,
    activeTax: regularTax,
    actualPay: sumMoney([active.实发工资合计, survivorTotal, retiredHousing]),
  }
}

/**
 * The tables state no separate total to compare, so monthPayable is the payable total itself. The
 * withholding is added up from its fields, and the net pay follows from it: 10000 payable less
 * 2150 withheld is 7850.
 */
function payOfTables(
  summary: ParsedSalaryWorkbook,
  { active, retired, other }: SalaryTableAggregates,
) {
  const totalPayable = sumMoney([active.应发工资, other.实发合计, retired.实发合计])
  const salaryVoucherInsurance = sumOfPeople(
    [{ values: summary.active }],
    ...['养老保险', '职业年金', '医保大病统筹', '失业保险', '住房公积金', '个税', '保险补缴'],
  )
  return {
    activeCount: active.count,
    survivorTotal: other.实发合计,
    retiredHousing: retired.实发合计,
    totalPayable,
    monthPayable: totalPayable,
    salaryVoucherInsurance,
    activeTax: active.个税,
    actualPay: sumMoney([totalPayable, -salaryVoucherInsurance]),
  }
}
