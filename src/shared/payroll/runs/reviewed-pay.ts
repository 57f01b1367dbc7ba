/** Holds a run against the pay with which its month's salary last went to review in the portal. */

import { distinct } from '../../lists.ts'
import { formatMoneyZh, parseNumberLoose, sameCents, sumMoney } from '../../money.ts'
import { formatPeriodZh, type Period } from '../../periods.ts'
import type { NetPay } from '../outputs/report.ts'
import { groupCurrentRowsByPerson, type SalaryTableRowsCache } from '../tables/salary-people.ts'
import type { MonthlyPayrollRun } from './runs.ts'

/** Of a month that the program does not send there itself. */
export const REVIEW_BY_HAND =
  '还没有送审的，请在各项推送都成功后到一体化手工送审；已送审而有人的金额与现在不同的，请先撤回，重新推送工资，再手工送审。'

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

/** What was pushed between the making of a backup and its restore is known nowhere here. */
export function describeForgottenPushes(restoredPc: string): string {
  return `${restoredPc}恢复过备份：恢复时误丢的工资变动和单位信息，请先在程序里补录。在备份之后、恢复之前推送的工资和住房补贴，本机没有记录，再次推送也不会更正。请到一体化逐人核对，已不在工资表中的人员也要核对；工资已送审而需要更正的，请先撤回`
}

/** Where the portal has no salary left to review, and nobody here knows of a review. */
export function describeUnknownReview(month: Period): string {
  return `${formatPeriodZh(month)}工资可能已经送审。请到一体化查看：已送审且金额都对的，无需再送审；有人的金额与现在不同的，请先撤回该月工资，再推送工资并送审，否则仍按原来送审的金额发放。`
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
