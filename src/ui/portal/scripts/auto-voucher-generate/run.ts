/*
 * Turns the waiting bills of the portal's list page into saved vouchers, one group of bills at a
 * time. The list is renewed and read once at the start, its bills pass the refund filter and are
 * grouped by the library's rules. Each group then goes through three ledger calls in a fixed
 * order: generate, audit, save. Bills that were saved, or may have been, are remembered on the
 * page through `savedFrom`; a later run leaves them out if it can't get the list renewed.
 */
import { recordsIn } from '../../../../shared/json.ts'
import { type PortalRow, totalOf } from '../../../../shared/portal/fields.ts'
import { nameOfBill, rowKeyOf } from '../../../../shared/portal/generation/bills.ts'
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
import { UnknownOutcomeError } from '../common/sending.ts'
import { listFirst, type Reporter, type StatusKind } from '../common/status.ts'
import { sleep, waitFor } from '../common/waiting.ts'
import { callLedger } from './interfaces.ts'
import {
  findBillGrid,
  isVoucherGeneratedPage,
  renewList,
  savedFrom,
  showAsSelected,
} from './page.ts'

/** Saves group by group and stops at the first failure; what is saved by then stays. */
export async function generateVouchers(
  page: Document,
  library: AutoVoucherGenerateRuleLibrary,
  reporter: Reporter,
) {
  const { renew, listed, leftOut } = await readBills(page, reporter)
  const { bills, counts } = filterRefundPaymentRows(listed)
  const groups = buildGroups(bills, library.rules)
  const notes = [refundLine(counts), leftOutLine(leftOut)].filter(Boolean)
  const status = (text: string, kind?: StatusKind) =>
    reporter.status([text, ...notes].join('\n'), kind)
  // When bills were left out, `||` stops before the timer is set, so the note telling the clerk
  // what to do with them stays on the screen.
  const hideLater = (ms: number) => leftOut.length || reporter.hideLater(ms)
  if (!groups.length) {
    status('当前列表没有符合规则的待生成单据', 'warn')
    hideLater(8000)
    return { ok: true, rowCount: 0, voucherCount: 0, savedCount: 0, ...counts, skipped: true }
  }

  const saved = []
  for (const [index, group] of groups.entries()) {
    showAsSelected(page, group.bills)
    status(
      `自动生成凭证：${index + 1}/${groups.length}\n经济分类：${labelOf(group.expenseEco)}\n选择条目：${group.bills.length} 条`,
    )
    // Groups never overlap: the renewal and the 900 ms pause both end before the next group
    // starts, and a failure ends the loop only after them. When no way of renewing worked at the
    // start, just the pause remains.
    const saving = saveGroup(page, group, library.generation.summaryTemplate, status)
    // Waited for, also after a failure: a later run must not take this answer for its own.
    saved.push(await saving.finally(() => Promise.all([renew?.(), sleep(900)])))
  }

  const rowCount = totalOf(saved, (group) => group.rowCount)
  const voucherCount = totalOf(saved, (group) => group.voucherCount)
  const savedCount = totalOf(saved, (group) => group.saved.length)
  status(`自动生成凭证完成：处理 ${rowCount} 条，保存 ${savedCount} 张凭证`, 'ok')
  hideLater(12_000)
  const groupCount = groups.length
  return { ok: true, groupCount, rowCount, voucherCount, savedCount, ...counts, saved }
}

/** An old list still holds what this page has saved from it: that is left out. */
async function readBills(page: Document, reporter: Reporter) {
  if (!isVoucherGeneratedPage(page))
    throw new Error('请先进入“云衡单位核算 → 凭证管理 → 凭证生成”的待生成列表页。')
  reporter.status('正在刷新待生成列表...')
  const renew = await renewList(page)
  // Some pages empty their list before they fill it.
  const found = await waitFor(() => findBillGrid(page), { timeoutMs: 3000, everyMs: 200 })
  const bills = found?.bills ?? []
  // An empty list is an error only if the renewal failed too. After one that worked it means that
  // nothing is waiting, and the caller ends with `skipped`.
  if (!bills.length && !renew)
    throw new Error('没有从当前页读取到直接支付待生成单据。请确认已停在“凭证生成”的待生成列表页。')
  // A renewed list is believed over the marks, so a marked bill that is still listed gets
  // processed again. Without a renewal, a list of 5 bills with 2 of them marked gives 3 in
  // `listed` and 2 in `leftOut`.
  const mayBeSaved = (bill: PortalRow) => !renew && savedFrom(page).has(rowKeyOf(bill))
  return {
    renew,
    listed: bills.filter((bill) => !mayBeSaved(bill)),
    leftOut: bills.filter(mayBeSaved),
  }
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
  // Counts the bills of the group, not the vouchers made from them: 3 bills that yield one voucher
  // still give 3.
  const attachmentCount = group.bills.length
  const vouchers = applyVoucherMutations(generated, { expenseEco, summary, attachmentCount })
  status(`正在审核并保存：${label}\n摘要：${summary}\n附单据：${attachmentCount} 张`)

  // A single finding stops the group before anything is saved. Its bills are not marked yet, so a
  // later run can take them up again.
  const findings = await callLedger(page, '凭证审核', vouchers)
  if (findings.length)
    throw new Error(`${label} 凭证审核未通过：\n${listFirst(findings.map(textOfFinding))}`)

  // The promise is kept because it is awaited twice: first only to learn whether the bills may be
  // saved, then for its result or its error.
  const saving = callLedger(page, '保存凭证', vouchers)
  const mayBeSaved = await saving.then(
    () => true,
    (error) => error instanceof UnknownOutcomeError,
  )
  // Marked before the second `await`, which throws on a failure and would skip this step. An
  // unknown outcome counts as saved here; any other error leaves the bills unmarked.
  for (const bill of mayBeSaved ? group.bills : []) savedFrom(page).add(rowKeyOf(bill))
  const saved = await saving
  // The bills are already marked at this point, so a run on a list that was not renewed will not
  // save them a second time.
  if (!saved.length) throw new Error(`${label} 保存接口没有返回凭证结果，不能确认已成功。`)
  return { expenseEco, rowCount: group.bills.length, voucherCount: vouchers.length, saved }
}

function textOfFinding(finding: unknown): string {
  if (typeof finding === 'string') return finding
  return fieldOf(finding, 'reason', 'message', 'msg', 'auditMessage') || JSON.stringify(finding)
}

function leftOutLine(bills: PortalRow[]): string {
  if (!bills.length) return ''
  return `待生成列表没有刷新。本页已保存或可能已保存的 ${bills.length} 条单据没有再处理：
${listFirst(bills.map(nameOfBill))}
请重新打开“凭证生成”页，仍在列表中的再点一次“自动生成凭证”。`
}

function labelOf({ code, name }: ExpenseEco): string {
  return `${code} ${name}`
}
