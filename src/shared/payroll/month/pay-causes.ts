/** Whose row, or which total row, is behind totals that do not agree. */

import { formatMoneyZh as money, parseNumberLoose, roundMoney, sumMoney } from '../../money.ts'
import { ACTIVE_SALARY_INSURANCE_COLUMNS } from '../../worksheets/salary.ts'
import type { ParsedSalaryWorkbook } from '../sources/sources.ts'
import { sumOfPeople } from '../tables/salary-people.ts'
import { describeOneSidedPeople, type PaidPerson } from '../write-back/one-sided.ts'

/** What the vouchers book. The workbook and 在职工资 each have some of these items. */
const BOOKED_EARNINGS = [
  ...['岗位工资', '薪级工资', '基本补发', '补发工资', '教（工）龄补贴', '岗位津贴', '生活补贴'],
  ...['绩效补发', '其他一', '住房补贴', '交通费', '公车补贴'],
]
const BOOKED_DEDUCTIONS = [...ACTIVE_SALARY_INSURANCE_COLUMNS, '补扣工资', '当月个人所得税']

/** Sixteen items of a person, each rounded by half a cent at most. */
const MOST_ROUNDING = 0.08

/** What is wrong with the workbook itself. It stops nothing, but tells why something else does. */
export function listWorkbookFaults({ activePeople, wrongTotals }: ParsedSalaryWorkbook): string[] {
  const repeated = [...Map.groupBy(activePeople, ({ idCard }) => idCard).values()]
    .filter(({ length }) => length > 1)
    .map((rows) => {
      const places = rows.map(({ rowNumber, name }) => `第 ${rowNumber} 行（${name}）`)
      return `工资表中${places.join('、')}的证件号码重复，需先改正或合并为一行`
    })
  return [...repeated, ...(wrongTotals ?? [])]
}

export function whyActualPayDiffers(
  workbook: ParsedSalaryWorkbook,
  tablePeople: readonly PaidPerson[],
  resolveIdCard: (idCard: string) => string,
): string | undefined {
  const { activePeople } = workbook
  const stored = new Set(tablePeople.map(({ idCard }) => idCard))
  const listed = new Set(activePeople.map(({ idCard }) => resolveIdCard(idCard)))
  const oneSided = describeOneSidedPeople(
    '在职工资',
    activePeople.filter((person) => payOf(person) && !stored.has(resolveIdCard(person.idCard))),
    tablePeople.filter((person) => payOf(person) && !listed.has(person.idCard)),
  )
  return oneSided.join('。') || whosePayDiffers(workbook, tablePeople, resolveIdCard)
}

/** Of those who stand in the workbook and in 在职工资. */
export function whosePayDiffers(
  { active, activePeople }: ParsedSalaryWorkbook,
  tablePeople: readonly PaidPerson[],
  resolveIdCard: (idCard: string) => string,
): string | undefined {
  const stored = new Map(tablePeople.map((person) => [person.idCard, payOf(person)]))
  const differing = activePeople.flatMap(({ idCard, name, values }) => {
    const [pay, storedPay] = [payOf({ values }), stored.get(resolveIdCard(idCard))]
    return storedPay !== undefined && Math.abs(pay - storedPay) > MOST_ROUNDING
      ? { name, pay, storedPay, tax: roundMoney(values.当月个人所得税) }
      : []
  })
  // The tax of everybody on the list stands in both.
  const unlisted = differing.filter(
    ({ pay, storedPay, tax }) => Math.abs(storedPay - pay - tax) <= MOST_ROUNDING,
  )
  if (unlisted.length) return explainUnlistedTax(unlisted, '工资表的个税列')
  const [first] = differing
  if (first)
    return `${first.name} 的实发合计在工资表中是 ${money(first.pay)}，在「在职工资」中是 ${money(first.storedPay)}`
  const difference = active.实发工资合计 - sumOfPeople(tablePeople, '实发合计')
  return roundMoney(difference) && Math.abs(difference) <= MOST_ROUNDING * activePeople.length
    ? '工资表的公式算出了不足一分的零头，每人发到分，加起来就和合计不同。请把工资表中计算金额的公式改为 ROUND(…, 2)，保存后重试'
    : undefined
}

/** What an earlier list, last month's workbook or somebody's hand has left there. */
export function explainUnlistedTax(
  people: readonly { name: string; tax: number }[],
  place: '工资表的个税列' | '「在职工资」的补扣工资',
): string {
  const held = people.map(({ name, tax }) => `${name}（${money(tax)} 元）`)
  return `个税文件中没有 ${held.join('、')}，${place}里却有这些金额。该扣个税的，请换用包含所有人的个税文件；没有款项要扣的，请把他们的金额改为 0。然后重新点“工资报账”`
}

/** Such an amount counts in the totals but has no account to go to. */
export function whoseRowDoesNotAddUp(people: readonly PaidPerson[]): string | undefined {
  for (const person of people) {
    const gross = parseNumberLoose(person.values.应发工资)
    const earned = sumOfPeople([person], ...BOOKED_EARNINGS)
    if (Math.abs(gross - earned) > MOST_ROUNDING)
      return `${person.name} 的应发工资是 ${money(gross)}，其中有对应科目的各项合计 ${money(earned)}`
    const withheld = sumMoney([gross, -payOf(person)])
    const booked = sumOfPeople([person], ...BOOKED_DEDUCTIONS)
    if (Math.abs(withheld - booked) > MOST_ROUNDING)
      return `${person.name} 从应发到实发共扣 ${money(withheld)}，其中有对应科目的五险一金和个税合计 ${money(booked)}`
  }
  return undefined
}

function payOf({ values }: Pick<PaidPerson, 'values'>): number {
  return roundMoney(parseNumberLoose(values.实发合计))
}
