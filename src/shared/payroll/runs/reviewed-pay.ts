/** Holds a run against the pay with which its month's salary last went to review in the portal. */

import { distinct } from '../../lists.ts'
import { formatMoneyZh, parseNumberLoose, sameCents, sumMoney } from '../../money.ts'
import { formatPeriodZh } from '../../periods.ts'
import type { NetPay } from '../outputs/report.ts'
import { groupCurrentRowsByPerson, type SalaryTableRowsCache } from '../tables/salary-people.ts'
import type { MonthlyPayrollRun } from './runs.ts'

type PaidRun = Pick<MonthlyPayrollRun, 'year' | 'month' | 'actualPay' | 'reportSnapshot'>

export function listNetPays(tables: SalaryTableRowsCache): NetPay[] {
  const people = [...tables.values()].flatMap(groupCurrentRowsByPerson)
  return Array.from(
    Map.groupBy(people, ({ idCard }) => idCard),
    ([idCard, own]) => ({
      idCard,
      name: own[0].name,
      amount: sumMoney(
        own.flatMap(({ rows }) => rows.map((row) => parseNumberLoose(row.实发合计))),
      ),
    }),
  )
}

/** Empty when everybody is paid what has been reviewed. */
export function describeReviewedPay(run: PaidRun, reviewed: PaidRun): string {
  const change = describeChange(run, reviewed)
  if (!change) return ''
  return `${formatPeriodZh(run)}工资${change}。请先到一体化撤回该月工资，再推送并送审；不撤回，一体化仍按原来送审的金额发放。`
}

function describeChange(run: PaidRun, reviewed: PaidRun) {
  const [now, then] = [run, reviewed].map(({ actualPay }) => formatMoneyZh(actualPay))
  if (!sameCents(run.actualPay, reviewed.actualPay))
    return `上次送审的实发合计是 ${then} 元，现在是 ${now} 元`
  // A raise that was entered for the wrong person leaves the total as it was.
  const names = namesWithOtherPay(run.reportSnapshot?.netPays, reviewed.reportSnapshot?.netPays)
  return names.length && `送审后，${names.join('、')} 的实发金额改过（实发合计仍是 ${now} 元）`
}

function namesWithOtherPay(now?: readonly NetPay[], then?: readonly NetPay[]): string[] {
  if (!now || !then) return []
  const [paidNow, paidThen] = [now, then].map(
    (pays) => new Map(pays.map(({ idCard, amount }) => [idCard, amount])),
  )
  const hasOtherPay = ({ idCard }: NetPay) =>
    !sameCents(paidNow.get(idCard) ?? 0, paidThen.get(idCard) ?? 0)
  return distinct([...now, ...then].filter(hasOtherPay).map(({ name }) => name))
}
