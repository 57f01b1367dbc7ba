/** What the staff pay themselves: as declared, in the salary workbook and in 在职工资. */

import { formatMoneyZh, roundMoney, sumMoney } from '../../money.ts'
import { type InsuranceCategory, sumSocialItemCategory } from '../outputs/insurance-items.ts'
import type { ParsedSalaryWorkbook, ParsedSocialSecurityFile } from '../sources/sources.ts'
import { type InsuranceSplit, insuranceSplitTotal } from '../tables/insurance-arrears.ts'
import type { InsuranceTotals } from '../tables/salary-aggregates.ts'

/**
 * Ties each part of the split to its name in the declaration and in the workbook; the comparison
 * reports differences in this order.
 */
const ITEMS: [part: keyof InsuranceSplit, declared: InsuranceCategory, inWorkbook: string][] = [
  ['pension', '养老保险个人', '养老保险'],
  ['annuity', '职业年金个人', '职业年金'],
  ['medical', '医保个人', '医保大病统筹'],
  ['unemployment', '失业保险个人', '失业保险'],
]

export function checkPersonalInsuranceAgainstSources(
  declaration: ParsedSocialSecurityFile | undefined,
  salary: Pick<ParsedSalaryWorkbook, 'active'> | undefined,
  local: InsuranceTotals,
): { messages: string[]; warnings: string[] } {
  // Without a declaration nothing is checked, not even the housing fund, which does not need it.
  if (!declaration) return { messages: [], warnings: [] }
  // Where the declaration separates school-hired staff, only its regular share is comparable with
  // the other sides.
  const regular = { byItem: declaration.schoolHire?.regularByItem ?? declaration.byItem }
  const declared = splitOf(([, category]) => sumSocialItemCategory(regular, category))
  // An absent workbook adds no side, so the declaration is then held against 在职工资 alone.
  const sides = Object.entries<InsuranceSplit>({
    ...(salary && { 工资表: splitOf(([, , total]) => salary.active[total]) }),
    在职工资: local,
  })

  const totals = sides.map(([label, side]) => `，${label} ${formatTotal(side)}`)
  const messages = [`个人四险核对：社保文件四项合计 ${formatTotal(declared)}${totals.join('')}`]
  const warnings = sides.flatMap(([label, side]) => {
    const differences = diffPersonalInsuranceTotals(declared, side, label)
    return differences.length ? `社保个人四险与${label}不一致：${differences.join('；')}` : []
  })
  if (salary) {
    const housing = salary.active.住房公积金
    // Workbook minus table: 5000 against 4800 gives 200, and a negative result means that the
    // table has more.
    const difference = sumMoney([housing, -local.housing])
    const finding = difference ? `，差额 ${formatMoneyZh(difference)}` : '（一致）'
    messages.push(
      `公积金个人核对：工资表 ${formatMoneyZh(housing)}，在职工资 ${formatMoneyZh(local.housing)}${finding}`,
    )
    if (difference) warnings.push(`公积金个人与在职工资不一致：差额 ${formatMoneyZh(difference)}`)
  }
  // Has to follow all checks, since it reads the absence of warnings as agreement.
  if (!warnings.length)
    messages.push(
      salary
        ? '个人五险一金核对：社保文件、工资表、在职工资金额一致'
        : '个人四险核对：社保文件与在职工资金额一致',
    )
  return { messages, warnings }
}

function diffPersonalInsuranceTotals(
  declared: InsuranceSplit,
  other: InsuranceSplit,
  label: string,
) {
  // The total is compared besides the items because differences can cancel out: pension 10 over
  // and medical 10 under give two findings but none for the total.
  const pairs = [
    ...ITEMS.map(([part, item]) => [item, declared[part], other[part]] as const),
    ['四项合计', insuranceSplitTotal(declared), insuranceSplitTotal(other)] as const,
  ]
  return pairs.flatMap(([item, a, b]) =>
    roundMoney(a - b)
      ? `${item} 社保=${formatMoneyZh(a)} / ${label}=${formatMoneyZh(b)} / 差额=${formatMoneyZh(a - b)}`
      : [],
  )
}

function splitOf(amountOf: (item: (typeof ITEMS)[number]) => number) {
  // The cast holds only while `ITEMS` names every part of `InsuranceSplit`; a part added to the
  // type alone would be undefined here.
  return Object.fromEntries(ITEMS.map((item) => [item[0], amountOf(item)])) as InsuranceSplit
}

function formatTotal(split: InsuranceSplit) {
  return formatMoneyZh(insuranceSplitTotal(split))
}
