import { recordsIn } from '../../../../shared/json.ts'
import { totalOf } from '../../../../shared/portal/fields.ts'
import { buildGroups, type VoucherGroup } from '../../../../shared/portal/generation/groups.ts'
import {
  filterRefundPaymentRows,
  refundLine,
} from '../../../../shared/portal/generation/refunds.ts'
import {
  applyVoucherMutations,
  completeExpenseEco,
  renderSummary,
} from '../../../../shared/portal/generation/vouchers.ts'
import type {
  AutoVoucherGenerateRuleLibrary,
  ExpenseEco,
} from '../../../../shared/portal/rules/generation-rules.ts'
import { fieldOf } from '../common/answers.ts'
import type { Reporter, StatusKind } from '../common/status.ts'
import { sleep } from '../common/waiting.ts'
import { callLedger } from './interfaces.ts'
import { findBillGrid, isVoucherGeneratedPage, refreshGrid, showAsSelected } from './page.ts'

const MOST_NAMED_FINDINGS = 6

/** Saves group by group and stops at the first failure; what is saved by then stays. */
export async function generateVouchers(
  page: Document,
  library: AutoVoucherGenerateRuleLibrary,
  reporter: Reporter,
) {
  const { bills, counts } = filterRefundPaymentRows(readBills(page))
  const groups = buildGroups(bills, library.rules)
  const status = (text: string, kind?: StatusKind) =>
    reporter.status(`${text}\n${refundLine(counts)}`.trimEnd(), kind)
  if (!groups.length) {
    status('当前列表没有符合规则的待生成单据', 'warn')
    reporter.hideLater(8000)
    return { ok: true, rowCount: 0, voucherCount: 0, savedCount: 0, ...counts, skipped: true }
  }

  const saved = []
  for (const [index, group] of groups.entries()) {
    showAsSelected(page, group.bills)
    status(
      `自动生成凭证：${index + 1}/${groups.length}\n经济分类：${labelOf(group.expenseEco)}\n选择条目：${group.bills.length} 条`,
    )
    saved.push(await saveGroup(page, group, library.generation.summaryTemplate, status))
    await sleep(900)
  }

  const rowCount = totalOf(saved, (group) => group.rowCount)
  const voucherCount = totalOf(saved, (group) => group.voucherCount)
  const savedCount = totalOf(saved, (group) => group.saved.length)
  status(`自动生成凭证完成：处理 ${rowCount} 条，保存 ${savedCount} 张凭证`, 'ok')
  refreshGrid(page)
  reporter.hideLater(12_000)
  const groupCount = groups.length
  return { ok: true, groupCount, rowCount, voucherCount, savedCount, ...counts, saved }
}

function readBills(page: Document) {
  if (!isVoucherGeneratedPage(page))
    throw new Error('请先进入“云衡单位核算 → 凭证管理 → 凭证生成”的待生成列表页。')
  const bills = findBillGrid(page)?.bills
  if (!bills)
    throw new Error('没有从当前页读取到直接支付待生成单据。请确认已停在“凭证生成”的待生成列表页。')
  return bills
}

async function saveGroup(
  page: Document,
  group: VoucherGroup,
  summaryTemplate: string,
  status: (text: string) => void,
) {
  const generated = recordsIn(await callLedger(page, '生成凭证', group.bills))
  if (!generated.length) throw new Error(`${labelOf(group.expenseEco)} 没有返回可保存的凭证。`)

  const expenseEco = completeExpenseEco(group.expenseEco, generated)
  const label = labelOf(expenseEco)
  const summary = renderSummary(summaryTemplate, expenseEco)
  const attachmentCount = group.bills.length
  const vouchers = applyVoucherMutations(generated, { expenseEco, summary, attachmentCount })
  status(`正在审核并保存：${label}\n摘要：${summary}\n附单据：${attachmentCount} 张`)

  const findings = await callLedger(page, '凭证审核', vouchers)
  if (findings.length) throw new Error(`${label} 凭证审核未通过：\n${listFindings(findings)}`)

  // Also after a failure: the save may have arrived, and a new run must not find its bills again.
  const saved = await callLedger(page, '保存凭证', vouchers).finally(() => refreshGrid(page))
  if (!saved.length) throw new Error(`${label} 保存接口没有返回凭证结果，不能确认已成功。`)
  return { expenseEco, rowCount: group.bills.length, voucherCount: vouchers.length, saved }
}

function listFindings(findings: unknown[]): string {
  const lines = findings
    .slice(0, MOST_NAMED_FINDINGS)
    .map((finding) =>
      typeof finding === 'string'
        ? finding
        : fieldOf(finding, 'reason', 'message', 'msg', 'auditMessage') || JSON.stringify(finding),
    )
  if (findings.length > lines.length) lines.push(`... 其余 ${findings.length - lines.length} 条`)
  return lines.join('\n')
}

function labelOf({ code, name }: ExpenseEco): string {
  return `${code} ${name}`
}
