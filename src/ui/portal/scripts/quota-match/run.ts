/*
 * Matches the salary items of batch 001 with their quotas, one after another, and then asks the
 * portal for the payment. The batch and the total are checked before the first item is touched.
 * After that the page is read afresh for each item, which is planned as a whole before its
 * allocations are carried out. An item without a plan ends the run, and what was saved before it
 * stays saved. Errors from any of these steps end up in matchQuotas, which reports them and
 * returns a failed result.
 */
import { formatMoneyZh as money } from '../../../../shared/money.ts'
import type { LocalSalarySummary } from '../../../../shared/portal/local-summary.ts'
import { messageOf } from '../../../../shared/text.ts'
import { findButtonAcross } from '../common/buttons.ts'
import { watchComplaints } from '../common/complaints.ts'
import { rowIndexOf } from '../common/drawn-rows.ts'
import { click, findButton } from '../common/elements.ts'
import type { PortalScriptResult } from '../common/status.ts'
import { sleep, waitFor } from '../common/waiting.ts'
import { executeAllocation, notSaved, REREAD_MS } from './allocation.ts'
import {
  clickWindowConfirm,
  ensureSalaryBatch001,
  findPaymentPage,
  type ItemRow,
  ROUGHLY,
  readItems,
  selectItemRow,
  waitForItemRows,
  waitForQuotaRows,
} from './page.ts'
import { mergeAllocations } from './pickers.ts'
import { status, VERSION } from './report.ts'
import { buildAllocations, isAlike } from './rules.ts'
import { checkTotalBeforeMatch } from './total-check.ts'

const LONGEST_WAIT_MS = 30_000
/**
 * Bounds the loop should the page keep offering items.
 */
const MOST_ITEMS = 80

/**
 * `skipped` is redefined here as a list of texts, each naming an item, its amount and the reason.
 */
export interface MatchResult extends Omit<PortalScriptResult, 'skipped'> {
  code?: 'not-page' | 'total-mismatch'
  matchedCount?: number
  skipped?: string[]
}

/** `local` is asked each time: a later installation brings newer figures. */
export async function matchQuotas(local: () => LocalSalarySummary): Promise<MatchResult> {
  status(`自动额度匹配开始运行（脚本版本 ${VERSION}）...`)
  try {
    const page = await waitFor(findPaymentPage, { timeoutMs: LONGEST_WAIT_MS, everyMs: 400 })
    if (!page) {
      const message = '请先进入“工资发放/生成支付”的额度匹配页面'
      status(message, 'warn')
      return { ok: false, code: 'not-page', message }
    }
    // Has to come before buildDetails, which already clicks on the page.
    ensureSalaryBatch001(page)
    const items = await buildDetails(page)
    const { ok, message } = checkTotalBeforeMatch(items, local())
    status(message, ok ? 'ok' : 'err')
    // The await keeps a rejection of matchItems inside this try; without it, the error would pass
    // the catch below.
    return ok ? await matchItems(page, items, local) : { ok, code: 'total-mismatch', message }
  } catch (error) {
    status(`额度匹配停止：${messageOf(error)}`, 'err')
    return { ok: false, message: messageOf(error) }
  }
}

async function buildDetails(page: Document): Promise<ItemRow[]> {
  const button = findButton('额度匹配', page, ROUGHLY)
  // A missing button is no error, as the details may already be drawn; the wait below decides.
  if (button) {
    status('已找到“额度匹配”，开始生成发放明细...')
    click(button)
    await sleep(1200)
  }
  const found = await waitForItemRows(LONGEST_WAIT_MS)
  if (!found) throw new Error('没有找到可匹配的工资项目明细')
  return found.items
}

async function matchItems(
  firstPage: Document,
  checked: readonly ItemRow[],
  local: () => LocalSalarySummary,
): Promise<MatchResult> {
  // The amount is part of the key, so an item that was matched only in part looks new by its key.
  // The count below catches that case.
  const keyOf = ({ name, amount, row }: ItemRow) => `${name}|${amount}|${rowIndexOf(row)}`
  const processed = new Map<string, ItemRow>()
  const countAlike = (items: Iterable<ItemRow>, item: ItemRow) =>
    [...items].filter((each) => isAlike(each, item)).length
  // What a plan has left of its item is not planned again.
  const isNew = (item: ItemRow) =>
    !processed.has(keyOf(item)) && countAlike(processed.values(), item) < countAlike(checked, item)
  let page = firstPage
  while (processed.size < MOST_ITEMS) {
    // Rows from an earlier reading may have been replaced by the page, so each round reads them
    // again.
    const found = await waitForItemRows(REREAD_MS)
    // Once everything is matched no rows are found, and the last known page is kept for `finish`.
    page = found?.page ?? page
    const item = found?.items.find(isNew)
    if (!item) break
    const reason = await matchItem(page, item, [...processed.values()], local)
    // The first item without a plan stops the run, and no payment is created.
    if (reason) {
      const skipped = [`${item.name} ${money(item.amount)}：${reason}`]
      status(`额度匹配停止，以下项目未处理：\n${skipped.join('\n')}`, 'warn')
      return { ok: false, matchedCount: processed.size, skipped, message: '有项目未找到足够额度' }
    }
    processed.set(keyOf(item), item)
    status(`已完成第 ${processed.size} 项：${item.name}，正在检查是否还有未匹配工资项...`, 'ok')
    await sleep(1200)
  }
  if (processed.size) return finish(page, processed.size)
  status('没有找到需要处理的额度匹配项目。', 'warn')
  return { ok: false, matchedCount: 0, message: '没有找到需要处理的额度匹配项目' }
}

/** Answers why the item has no plan. */
async function matchItem(
  page: Document,
  item: ItemRow,
  earlier: readonly ItemRow[],
  local: () => LocalSalarySummary,
) {
  status(`处理：${item.name}\n金额：${money(item.amount)}`)
  await selectItemRow(item)
  const quotas = await waitForQuotaRows(page, LONGEST_WAIT_MS)
  status(`处理：${item.name}\n工资项金额：${money(item.amount)}\n读取到额度行：${quotas.length} 行`)
  const plan = buildAllocations(item, quotas, local(), earlier)
  // Up to here nothing has been filled in, so an item without a plan leaves the quotas as they
  // were.
  if (plan.reason !== undefined) return plan.reason

  const allocations = mergeAllocations(plan.allocations)
  const lines = allocations.map(({ label, amount }) => `${label}：${money(amount)}`)
  status([`准备填写额度：${item.name}`, ...lines].join('\n'))
  // Each allocation is given the item with what the one before has left of it: 10,000, then 6000
  // after a share of 4000.
  let left = item.amount
  for (const allocation of allocations)
    left = await executeAllocation({ ...item, amount: left }, allocation)
  return undefined
}

async function finish(page: Document, matchedCount: number): Promise<MatchResult> {
  // Only rows with an unmatched column count. A whole amount is shown even when everything is
  // matched and would raise a false alarm.
  const unsaved = readItems(page).find(({ showsUnmatched }) => showsUnmatched)
  if (unsaved) throw notSaved(unsaved)
  const done = `额度匹配完成：已保存 ${matchedCount} 项。`
  status(`${done}正在生成支付申请...`, 'ok')
  const problem = await createPayment(page)
  status(done + (problem ?? '已生成支付申请，请核对。'), problem ? 'warn' : 'ok')
  // A problem with the payment only changes the message: the quotas are saved, so the matching
  // itself counts as done.
  return { ok: true, matchedCount }
}

/** Answers what is left for the user to do. */
async function createPayment(page: Document): Promise<string | undefined> {
  const create = findButtonAcross('生成支付', page, ROUGHLY)
  if (!create) return '额度已保存，但没有找到“生成支付”按钮，请手工生成支付申请。'
  // Watching starts before the first click, so that a complaint it causes can be noticed.
  const findComplaint = watchComplaints()
  let complaint: string | undefined
  async function pressAndConfirm(button: HTMLElement, waitMs: number) {
    click(button)
    await sleep(waitMs)
    // Looked up before the confirming click, which may close the dialog with the complaint, and
    // once more afterwards. The first complaint found is kept.
    complaint ??= findComplaint()
    clickWindowConfirm()
    await sleep(900)
    complaint ??= findComplaint()
  }

  status('额度已处理，准备生成支付申请...')
  await pressAndConfirm(create, 1200)
  const apply = findButtonAcross('生成支付申请', page, ROUGHLY)
  // On a page that has only this button, it has just been pressed as 生成支付.
  if (apply && apply !== create) await pressAndConfirm(apply, 900)
  // Undefined when there was no complaint, which `finish` takes as success.
  return complaint && `\n${complaint}。支付申请可能没有生成，请核对后再手工生成。`
}
