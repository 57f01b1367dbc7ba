/*
 * Works through the portal's payment list by operating its pages: it ticks the rows of one
 * subject, opens the matching page, checks the quota and saves, or goes back. workThroughList is
 * the loop, and runBatch turns its end or its exception into a status text and an EntryResult. The
 * counts and the set of doubtful subjects belong to runBatch and are filled in by the loop, so
 * what was done before an exception is still reported. A GridPage is a reading of one moment,
 * which is why the list is read anew on each turn.
 */
import { formatMoneyZh, roundMoney, sumMoney } from '../../../../shared/money.ts'
import { messageOf, withoutBlanks } from '../../../../shared/text.ts'
import { findButtonAcross } from '../common/buttons.ts'
import { click, findButton, selectAll } from '../common/elements.ts'
import type { PortalScriptResult } from '../common/status.ts'
import { sleep } from '../common/waiting.ts'
import {
  EXACTLY,
  type GridPage,
  getListPage,
  getListSignature,
  ROUGHLY,
  type RowPair,
  setGovPurchaseNo,
} from './pages.ts'
import { hideLater, status } from './settings.ts'
import { waitForListAfterSave, waitForListPage, waitForMatchPage } from './waits.ts'

const EMPTY_LIST = '直接支付外部数据列表为空，未找到刚导入的保险数据。'

export interface EntryResult extends PortalScriptResult {
  /**
   * Counts saves, not payments: three payments saved together add one.
   */
  savedCount?: number
  /**
   * Counts rows, because a group without a quota is given up one row at a time.
   */
  skippedCount?: number
}

type Outcome = 'saved' | 'unmatched' | 'too-much'

/** Enters the list's payments, those of one subject together. */
export async function runBatch(startIndex: number, requireRows: boolean): Promise<EntryResult> {
  const counts = { savedCount: 0, skippedCount: 0 }
  const doubtful = new Set<string>()
  status(`开始自动录入，从 Index ${startIndex} 开始`)
  try {
    await workThroughList(startIndex, requireRows, counts, doubtful)
  } catch (error) {
    status(`自动录入停止：${messageOf(error)}${describeDoubts(doubtful)}`, 'err')
    return { ok: false, message: messageOf(error), ...counts }
  }
  // Nothing saved and nothing skipped means that the loop met no row to work on, which is a
  // failure when rows were promised.
  if (requireRows && !counts.savedCount && !counts.skippedCount) {
    status(`自动录入停止：${EMPTY_LIST}`, 'err')
    const message = `${EMPTY_LIST}请确认导入日志或刷新直接支付外部数据页面后重试。`
    return { ok: false, message, ...counts }
  }
  const done = `处理完成。成功保存 ${counts.savedCount} 次，跳过 ${counts.skippedCount} 条。`
  status(done + describeDoubts(doubtful), doubtful.size ? 'warn' : 'ok')
  // With doubtful subjects the text stays on the page, since the user has to check them by hand.
  if (!doubtful.size) hideLater(8000)
  return { ok: true, ...counts }
}

/** The portal has refused them, in a box that was confirmed away, or only not redrawn its list. */
function describeDoubts(subjects: Set<string>): string {
  if (!subjects.size) return ''
  return `\n以下科目保存后仍在列表里，可能没有保存成功，请点“查询”核对：\n${[...subjects].join('\n')}`
}

async function workThroughList(
  startIndex: number,
  requireRows: boolean,
  counts: { savedCount: number; skippedCount: number },
  doubtful: Set<string>,
) {
  let position = startIndex
  // True for the one turn after a group of several was too much for its quota; the row at the same
  // position is then tried alone. Payments of 50, 40 and 30 with 60 left make 120, which is too
  // much, but 50 alone fits and is saved.
  let isAlone = false
  for (;;) {
    const isWorkedOn = counts.savedCount + counts.skippedCount > 0
    const found = await waitForListPage({ isWorkedOn, requireRows })
    if (!found) throw new Error('无法进入直接支付列表页')
    if (position >= found.pairs.length) return
    const list = await untickAll(found)
    // The list may have become shorter between the two readings; it is then begun from the top
    // instead of being taken for finished.
    if (position >= list.pairs.length) {
      position = 0
      continue
    }

    const { subject } = list.pairs[position]
    const rest = list.pairs.slice(position, isAlone ? position + 1 : undefined)
    // Rows of the same subject need not be neighbours. A row without a subject gives an empty
    // group and is skipped without opening the matching page.
    const group: RowPair[] = rest.filter((pair) => subject && pair.subject === subject)
    const outcome: Outcome = group.length ? await enterGroup(list, group, requireRows) : 'unmatched'
    isAlone = outcome === 'too-much' && group.length > 1
    if (outcome === 'saved') {
      // A changed list has new positions, so work starts again at 0 and rows skipped earlier get
      // another try, now against what is left of the quotas.
      const hasChanged = await hasListChangedAfterSave(list)
      if (!hasChanged) doubtful.add(subject)
      // A list that has not changed is not begun again: that would save the same rows twice.
      position = hasChanged ? 0 : list.pairs.findLastIndex((pair) => group.includes(pair)) + 1
      counts.savedCount += 1
    } else if (!isAlone) {
      position += 1
      counts.skippedCount += 1
    }
  }
}

async function untickAll(list: GridPage): Promise<GridPage> {
  // The state is read just before each click, because one click may clear other boxes too and a
  // second click would tick them again.
  for (const box of selectAll<HTMLInputElement>(list.page, '.datagrid-view1 input[type=checkbox]'))
    if (box.checked) click(box)
  await sleep(220)
  return getListPage() ?? list
}

async function enterGroup(
  list: GridPage,
  group: RowPair[],
  requireRows: boolean,
): Promise<Outcome> {
  const [{ subject }] = group
  const total = sumMoney(group.map(({ amount }) => amount))
  group.forEach(tick)
  status(`已勾选 ${group.length} 条：${subject}\n金额：${formatMoneyZh(total)}`)
  await sleep(300)
  // The button is looked up again in case the page was redrawn since the list was read. The older
  // element serves only while it is still part of the document.
  const generate = findButton('生成', list.page, EXACTLY) ?? list.button
  if (!generate.isConnected) throw new Error('找不到“生成”按钮')
  click(generate)
  const match = await waitForMatchPage()
  if (!match) throw new Error('生成后没有进入指标匹配页')

  // The leading letters and digits are the code: 30201-办公费 gives 30201. A subject that starts
  // otherwise is compared whole, without its blanks.
  const code = subject.match(/^[a-z\d]+/i)?.[0] ?? withoutBlanks(subject)
  // Only the subject's first quota is ever paid from.
  const quota = match.pairs.find((pair) => pair.subject.startsWith(code))
  // A quota that is used up exactly is enough: 150.50 to pay with 150.50 left is saved.
  if (quota && total <= roundMoney(quota.amount)) return save(match, quota, subject, total)
  status(
    quota
      ? `余额不足：${code}\n需要：${formatMoneyZh(total)}\n可用：${formatMoneyZh(quota.amount)}`
      : `未找到匹配指标：${code}，跳过当前数据。`,
    'warn',
  )
  await returnToList(match, requireRows)
  return quota ? 'too-much' : 'unmatched'
}

/**
 * Expects the matching page with the quota still unticked. A missing button throws, which ends the
 * whole batch and not just this group.
 */
async function save({ page }: GridPage, quota: RowPair, subject: string, total: number) {
  tick(quota)
  await sleep(300)
  await setGovPurchaseNo(page)
  await sleep(450)
  const button = findButtonAcross('保存', page, ROUGHLY)
  if (!button) throw new Error('找不到“保存”按钮')
  status(`保存：${subject}\n金额：${formatMoneyZh(total)}`)
  click(button)
  return 'saved' as const
}

async function hasListChangedAfterSave(before: GridPage): Promise<boolean> {
  // Made from the rows as they were read before the save, so it can still be compared once the
  // page has been redrawn.
  const signature = getListSignature(before)
  const after = await waitForListAfterSave(signature)
  if (!after) throw new Error('保存后没有回到列表页')
  await sleep(350)
  return getListSignature(after) !== signature
}

async function returnToList({ page }: GridPage, requireRows: boolean) {
  const button = findButtonAcross('返回', page, ROUGHLY)
  // Without the button nothing is thrown here; the next turn of the loop waits for the list and
  // reports if it does not come.
  if (!button) return
  click(button)
  await waitForListPage({ requireRows })
}

function tick({ box }: RowPair) {
  // A click toggles, so a box that is already ticked must be left alone.
  if (box && !box.checked) click(box)
}
