/** What each source file makes a month pay. */

import { roundMoney, sumMoney } from '../../shared/money.ts'
import { applyTaxToParsedSalary } from '../../shared/payroll/month/salary-summary.ts'
import { rangeIsExactlyMonth } from '../../shared/payroll/sources/source-periods.ts'
import {
  type ParsedTaxFile,
  type SourceVersionKind,
  taxAmountsByIdCard,
} from '../../shared/payroll/sources/sources.ts'
import { isListOfFees } from '../../shared/payroll/sources/tax-lines.ts'
import { monthBefore } from '../../shared/periods.ts'
import { parseSalaryWorkbook, parseTaxWorkbook } from '../payroll/sources/index.ts'
import { loadSchoolHireLedger, readSocialDeclarationWorkbook } from '../payroll/split/index.ts'
import { buildActiveIdCardResolver, loadSalaryTablePeople } from '../payroll/tables/index.ts'

/** By person, or by item of the declaration. */
export type Amounts = Map<string, number | string>

/** What the month is paid by; nothing in a list of another month. */
export const READ_AMOUNTS: Record<
  SourceVersionKind,
  (filePath: string, month: string) => Promise<Amounts | undefined>
> = {
  /** Before tax: that follows the tax file, and the program itself writes it into the workbook. */
  async salary(filePath) {
    const workbook = await parseSalaryWorkbook(filePath)
    const beforeTax = applyTaxToParsedSalary(workbook, {}, { clearTaxWhenMissing: true })
    const people = [...beforeTax.activePeople, ...beforeTax.survivorPeople]
    return new Map(
      people.map(({ idCard, values }) => {
        const amounts = Object.values({ ...values, 序号: 0 }).map(roundMoney)
        return [idCard, amounts.join(' ')]
      }),
    )
  },
  /** As it is split and booked, by 应补（退）费额. Arrears stand beside the month's own lines. */
  async social(filePath, month) {
    const { rows } = await readSocialDeclarationWorkbook(filePath)
    const ofMonth = rows.filter((row) => row.periodStart === month && row.periodEnd === month)
    const items = Map.groupBy(ofMonth, (row) => `${row.unitCode} ${row.itemName}`)
    return new Map(
      Array.from(items, ([item, lines]) => [item, sumMoney(lines.map(({ amount }) => amount))]),
    )
  },
  async tax(filePath, month) {
    const tax = await parseTaxWorkbook(filePath)
    const taxedMonth = monthBefore(month)
    const [period, another] = tax.periods
    const isOfMonth = period && !another && rangeIsExactlyMonth(period, taxedMonth)
    return isOfMonth && !isListOfFees(tax) ? taxesOfStaff(tax, taxedMonth) : undefined
  },
}

export function paidIn(amounts: Amounts = new Map()): Amounts {
  return new Map([...amounts].filter(([, amount]) => amount))
}

/** School-hired staff included. The list may be that of others. */
export function taxesOfStaff(tax: ParsedTaxFile, taxedMonth: string): Amounts {
  const resolveIdCard = buildActiveIdCardResolver()
  const schoolHired = loadSchoolHireLedger(taxedMonth)?.rows ?? []
  const people = [...loadSalaryTablePeople('在职工资'), ...schoolHired]
  const staff = new Set(people.map(({ idCard }) => resolveIdCard(idCard)))
  const taxes = Object.entries(taxAmountsByIdCard(tax))
    .map(([idCard, amount]) => [resolveIdCard(idCard), amount] as const)
    .filter(([idCard]) => staff.has(idCard))
  return new Map(taxes)
}
