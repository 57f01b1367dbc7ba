/*
 * Decides whether the pending amounts agree with the unit's own pay run before anything is sent.
 * Pending 001 must equal the run's actual pay less the 002 amount. A match returns text for the
 * status line; a mismatch or an unusable summary throws, which stops the caller before its first
 * sending call.
 */
import { formatMoneyZh, roundCents, sumMoney, toCents } from '../../../../shared/money.ts'
import type { LocalSalarySummary } from '../../../../shared/portal/local-summary.ts'

type Figures = Pick<
  LocalSalarySummary,
  'ok' | 'message' | 'actualPayTotal' | 'traffic002Total' | 'restoreAdvice'
>

/**
 * Holds what is pending in batch 001 against the month's run; one cent may be missing or over.
 * Answers the words for a pass, and fails otherwise. No `pending002`: that batch is not sent.
 */
export function preflightReview(summary: Figures, pending001: number, pending002?: number): string {
  if (!summary.ok)
    throw new Error(
      `自动送审前置校验失败：本地工资汇总读取失败，已停止自动送审。${summary.message ?? ''}`,
    )
  const total = roundCents(summary.actualPayTotal)
  // Written as a negation so that NaN is caught along with zero and negative totals.
  if (!(total > 0))
    throw new Error(
      '自动送审前置校验失败：未读取到当月历史报表“实发合计”。请先在“工资业务 → 月度工资”生成当月报账。',
    )

  const isAlone = pending002 === undefined
  // A pending amount of 0 is still used; only undefined switches to the local figure.
  const other = pending002 ?? summary.traffic002Total
  const otherName = isAlone ? '本地002数币交通费' : '002数币'
  const expected = sumMoney([total, -other])
  // Compared in whole cents to keep rounding out of it. With a total of 1000.00 and 200.00 for
  // 002, 800.00 is expected: 800.01 differs by 1 and passes, 799.98 differs by -2 and fails.
  const differenceCents = toCents(pending001) - toCents(expected)
  if (Math.abs(differenceCents) <= 1)
    return [
      isAlone ? '自动送审前置校验通过（只送审001工资）：' : '自动送审前置校验通过：',
      `001工资页面实发合计 ${formatMoneyZh(pending001)} = 历史实发合计 ${formatMoneyZh(total)} − ${otherName} ${formatMoneyZh(other)}`,
    ].join('\n')

  const lines = [
    '自动送审前置校验未通过，已停止自动送审：',
    `001工资页面实发合计：${formatMoneyZh(pending001)}`,
    `历史报表当月实发合计：${formatMoneyZh(total)}`,
    `${isAlone ? otherName : '002数币批次金额'}：${formatMoneyZh(other)}`,
    `${isAlone ? '只送审工资时' : ''}应满足：001工资 = 历史实发合计 − ${otherName} = ${formatMoneyZh(expected)}`,
    `差额：${formatMoneyZh(differenceCents / 100)}`,
    ...(summary.restoreAdvice ? ['', summary.restoreAdvice] : []),
  ]
  throw new Error(lines.join('\n'))
}
