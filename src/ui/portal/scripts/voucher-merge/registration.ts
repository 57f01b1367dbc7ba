/*
 * Finishes a pending run on the portal: closes the preview, returns to the notice list, selects
 * the merged notices again, then clicks 登记 and confirms. If the list shows no others, everything
 * is selected; otherwise exactly the merged ones must be found, or nothing is registered. Each
 * step that fails throws, and adviseByHand then words the manual way, judging the list afresh.
 */
import { confirmDialog } from '../common/buttons.ts'
import { watchComplaints } from '../common/complaints.ts'
import { click, findButton, findByText } from '../common/elements.ts'
import { sleep, waitFor } from '../common/waiting.ts'
import {
  findNoticeListDoc,
  type SelectedNotices,
  selectAgain,
  selectAllRows,
  showsOthers,
  waitForNoticeRows,
} from './notice-list.ts'
import { status, trace } from './report.ts'
import { diagnoseDocuments } from './voucher-list.ts'

/**
 * Registers the notices that were merged, or all that the list shows when these are not known.
 * Answers those that have come since. Throws the reason when it gets no further.
 */
export async function completeRegistration(merged?: SelectedNotices): Promise<string[]> {
  step('正在关闭凭证预览...')
  const closer = findByText('关闭', { selector: 'span.top-btn' })
  if (closer) click(closer)
  await sleep(1800)

  const page = findNoticeListDoc()
  if (!page) throw new Error('未回到入账通知书列表')
  step('正在等待列表并重新全选...')
  const others = await selectMerged(page, merged)
  await sleep(600)

  step('正在点击“登记”...')
  // The button bar is searched before the whole page, where the same word may stand elsewhere.
  const button =
    findButton('登记', page.getElementById('north-btn') ?? page) ?? findButton('登记', page)
  if (!button) {
    trace('页面诊断', diagnoseDocuments())
    throw new Error('未找到“登记”按钮')
  }
  // Starts before the click, so that a complaint the click brings up at once is not missed.
  const findComplaint = watchComplaints()
  click(button)

  step('正在确认登记...')
  if (!(await waitFor(confirmRegistration, { timeoutMs: 12_000, everyMs: 400 })))
    throw new Error('未能确认登记（确认框未出现）')
  // A refusal by the portal may appear only after the confirmation, hence the pause before asking
  // for it.
  await sleep(1500)
  const complaint = findComplaint()
  if (complaint) throw new Error(complaint)
  return others
}

/** Never to select all where the list shows others than were merged. */
export function adviseByHand(merged?: SelectedNotices): string {
  const page = findNoticeListDoc()
  const hasOthers = page && merged?.count && showsOthers(page, merged)
  const selecting = hasOthers ? '只勾选已合并的通知书' : '全选'
  return `请手工完成收尾：关闭预览 → 回列表${selecting} → 点“登记” → 点“确定”。`
}

async function selectMerged(page: Document, merged?: SelectedNotices): Promise<string[]> {
  await waitForNoticeRows(page)
  if (!merged?.count || !showsOthers(page, merged)) {
    // Having nothing selected is an error here, as 登记 would have nothing to work on.
    if ((await selectAllRows(page)) !== 'selected') throw new Error('回到列表后未能全选待登记记录')
    return []
  }
  const others = selectAgain(page, merged)
  if (!others)
    throw new Error(`列表里出现了未合并的通知书，已合并的 ${merged.count} 条没有全部认出`)
  return others
}

/**
 * Looks for the box with the question first, then for any bottom bar of that class with the same
 * button.
 */
function confirmRegistration(): boolean {
  const labels = ['确定']
  return (
    confirmDialog({ labels, boxes: 'div', question: '确定登记吗' }) ||
    confirmDialog({ labels, boxes: '.windowContentBot' })
  )
}

function step(text: string) {
  status(text, 'closing')
  trace(text)
}
