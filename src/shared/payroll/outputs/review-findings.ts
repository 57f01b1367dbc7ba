/** What the checks of the automatic review are given, and what they answer. */

import { formatMoneyZh, roundMoney } from '../../money.ts'
import type { DataSourceMode } from '../month/input.ts'
import type { SalaryTableAggregates } from '../month/salary-summary.ts'
import type { ParsedMonthlySources } from '../sources/sources.ts'
import type { SalaryTablePerson } from '../tables/salary-people.ts'
import type { ReportSheet, ReviewIssue } from './report.ts'

export interface ReviewInput extends ParsedMonthlySources {
  dataSourceMode: DataSourceMode
  allowIdentityFallback?: boolean
  sheets: ReportSheet[]
  tables: SalaryTableAggregates
  /** The people of 在职工资. */
  activePeople: readonly SalaryTablePerson[]
  /** Gives the number under which 在职工资 has a person of the source files. */
  resolveIdCard(idCard: string): string
}

export type Finding = Omit<ReviewIssue, 'checkKey' | 'checkName' | 'category'>

export interface CheckOutcome {
  checkedCount: number
  summary: string
  findings: Finding[]
}

type Comparison = Pick<
  ReviewIssue,
  'name' | 'idCard' | 'sourceValue' | 'databaseValue' | 'reportValue'
>

const ORIGINS = [
  ['sourceValue', '源表'],
  ['databaseValue', '本地库'],
  ['reportValue', '报表'],
] as const

/** One error when the given amounts differ in their cents; the first of them is the reference. */
export function amountMismatch(fieldName: string, comparison: Comparison): Finding[] {
  const amounts = ORIGINS.flatMap(([member, origin]) => {
    const value = comparison[member]
    return value === undefined ? [] : { origin, amount: roundMoney(value) }
  })
  const other = amounts.find(({ amount }) => amount !== amounts[0].amount)
  if (!other) return []
  const difference = roundMoney(amounts[0].amount - other.amount)
  const subject = comparison.name ? `${comparison.name} ${fieldName}` : fieldName
  const values = amounts.map(({ origin, amount }) => `${origin} ${formatMoneyZh(amount)}`)
  return [
    {
      severity: 'error',
      message: `${subject} 金额不一致：${values.join('，')}，差额 ${formatMoneyZh(difference)}`,
      fieldName,
      ...comparison,
      difference,
      suggestion: '请先修正源表或本地工资数据，再重新生成报表。',
    },
  ]
}

/** Puts in front whose row a total differs by, or what else is behind it. */
export function causedBy<Told extends { message: string }>(
  cause: string | undefined,
  findings: Told[],
): Told[] {
  const [first, ...others] = findings
  return first && cause
    ? [{ ...first, message: `${cause}。${first.message}` }, ...others]
    : findings
}

export function skipped(summary: string): CheckOutcome {
  return { checkedCount: 0, summary, findings: [] }
}
