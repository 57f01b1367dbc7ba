/** Pay in the salary tables that would reach nobody, or somebody twice. */

import { normalizeCodeKey, normalizeIdCardKey } from '../../identity.ts'
import { formatMoneyZh, parseNumberLoose, sameCents } from '../../money.ts'
import { toTrimmedText } from '../../text.ts'
import { computeSalaryTotals, isRetiree, namesRetireeAllowance } from '../../worksheets/salary.ts'
import {
  idCardBatchKey,
  listSalaryTablePeople,
  type SalaryRow,
  type SalaryTable,
  type SalaryTablePerson,
  sumOfPeople,
} from './salary-people.ts'

/** Vouchers and files go by the number: the printed table would count pay that they leave out. */
export function assertPaidPeopleHaveNumbers(tables: readonly SalaryTable[]) {
  const lines = tables.flatMap((table) => {
    const people = table.rows
      .filter((row) => !normalizeIdCardKey(row.证件号码))
      .map((row) => ({ name: toTrimmedText(row.姓名) || '未填姓名', pay: payOf(table, row) }))
      .filter(({ pay }) => pay)
      .map(({ name, pay }) => `${name}（${formatMoneyZh(pay)} 元）`)
    return people.length ? `「${table.worksheet.name}」：${people.join('、')}` : []
  })
  if (lines.length)
    throw new Error(
      [
        '以下人员有工资，但没有证件号码，不会计入凭证，也发不到本人：',
        ...lines,
        '请在「工资数据」中补上证件号码后重试。',
      ].join('\n'),
    )
}

/**
 * Back pay for the time in service may stand alone in 在职工资. Whether wages are due beside it, as in the
 * month of the retirement, the tables do not tell. Where the wages come from the unit's workbook, the next
 * preprocess would undo a change that is not made there too.
 */
export function describeWagesOfRetirees(
  active: SalaryTable,
  retired: SalaryTable,
  hasWorkbook: boolean,
): string[] {
  const retirees = new Map(
    listSalaryTablePeople(retired).map((person) => [
      person.idCard,
      sumOfPeople([person], '实发合计'),
    ]),
  )
  const people = listSalaryTablePeople(active).flatMap((person) => {
    const [gross, backpay, pay] = ['应发工资', '补发工资', '实发合计'].map((field) =>
      sumOfPeople([person], field),
    )
    const retiredPay = retirees.get(person.idCard)
    return retiredPay === undefined || sameCents(gross, backpay)
      ? []
      : `${person.name || person.idCard}（「在职工资」${formatMoneyZh(pay)} 元，「退休工资」${formatMoneyZh(retiredPay)} 元）`
  })
  return people.length
    ? [
        `既在职又退休：${people.join('、')}。请核对：还没有退休的，从「退休工资」中删去；已退休的，把「在职工资」${hasWorkbook ? '和工资表文件' : ''}中不该发的金额改为 0，再重新生成`,
      ]
    : []
}

/**
 * Imports once copied a retiree who got an allowance into 其他工资. An office may pay the allowance
 * there on purpose, but the housing subsidy of one batch is owed only once.
 */
export function describeSubsidyPaidTwice(retired: SalaryTable, other: SalaryTable): string[] {
  const placeOf = (row: SalaryRow) =>
    idCardBatchKey(row.证件号码, normalizeCodeKey(row.工资批次编码))
  const subsidies = new Map(
    retired.rows.map((row) => [placeOf(row), parseNumberLoose(row.住房补贴)]),
  )
  const people = other.rows
    .filter((row) => isRetiree(row) && namesRetireeAllowance(row.备注一))
    .flatMap((row) => {
      const [own, copied] = [subsidies.get(placeOf(row)), parseNumberLoose(row.住房补贴)]
      return own && copied
        ? `${toTrimmedText(row.姓名)}（「退休工资」${formatMoneyZh(own)} 元，「其他工资」${formatMoneyZh(copied)} 元）`
        : []
    })
  return people.length
    ? [
        `同一批次的住房补贴在两张工资表里都会发放：${people.join('、')}。请把「其他工资」里他们的住房补贴改为 0，再重新生成`,
      ]
    : []
}

/** Such a month must go through: whoever is on unpaid leave stays insured. */
export function describeNegativePay(
  activePeople: readonly SalaryTablePerson[],
  hasWorkbook: boolean,
): string[] {
  const people = activePeople.flatMap((person) => {
    const pay = sumOfPeople([person], '实发合计')
    return pay < 0 ? `${person.name || person.idCard}（${formatMoneyZh(pay)} 元）` : []
  })
  return people.length
    ? [
        `本月实发合计为负数：${people.join('、')}。银行发不出负数，本月实发总额会比其他人应得的少这些钱。请核对：金额无误的，向本人收取差额；有误的，在${hasWorkbook ? '工资表文件' : '「在职工资」'}中改正，再重新生成`,
      ]
    : []
}

function payOf({ worksheet }: SalaryTable, row: SalaryRow): number {
  const totals = computeSalaryTotals(worksheet.name, (field) => parseNumberLoose(row[field]))
  // A survivor's amount from the workbook stands only in the stored totals.
  return totals.应发工资 || totals.应发工资小计 || parseNumberLoose(row.实发合计)
}
