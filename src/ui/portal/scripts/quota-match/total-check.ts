import { formatMoneyZh as money, sumMoney } from '../../../../shared/money.ts'
import type { LocalSalarySummary } from '../../../../shared/portal/local-summary.ts'
import { amountsAgree, minus } from './amounts.ts'

/** Batch 001 must hold the month's whole net pay, less the 交通费 that batch 002 pays. */
export function checkTotalBeforeMatch(
  items: readonly { amount: number }[],
  local: LocalSalarySummary,
) {
  const fail = (...lines: string[]) => ({ ok: false, message: lines.join('\n') })
  const {
    actualPayTotal = 0,
    traffic002Total: traffic = 0,
    activeBatchActualPayTotals: batches,
  } = local
  if (!local.ok)
    return fail(`前置校验失败：本地工资汇总读取失败，已停止自动匹配。${local.message ?? ''}`)
  if (!(actualPayTotal > 0))
    return fail(
      '前置校验失败：未读取到当月报账“实发合计”。请先在“工资业务 → 月度工资”生成当月报账，再做额度匹配。',
    )

  const batch002 = batches?.['002'] ?? 0
  if (batches && !amountsAgree(batch002, traffic))
    return fail(
      '前置批次校验未通过，已停止自动匹配：',
      `002 批次实发合计：${money(batch002)}`,
      `002 批次交通费合计：${money(traffic)}`,
      '两者不一致，说明 002 数币批次包含交通费以外的项目，请人工核对本月工资数据后再匹配。',
    )

  const shown = sumMoney(items.map(({ amount }) => Math.max(amount, 0)))
  const expected = minus(actualPayTotal, traffic)
  if (!amountsAgree(shown, expected))
    return fail(
      '前置总额校验未通过，已停止自动匹配：',
      `网页工资项总额：${money(shown)}`,
      `本地应匹配（实发合计 ${money(actualPayTotal)} − 002交通费 ${money(traffic)}）：${money(expected)}`,
      `差额：${money(minus(shown, expected))}`,
    )
  return {
    ok: true,
    message: `前置校验通过：网页工资项总额 ${money(shown)} = 实发合计 − 002交通费 = ${money(expected)}`,
  }
}
