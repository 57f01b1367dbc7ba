/*
 * Leads the portal from the notice list to the open voucher list and hands back the selected
 * notices with the voucher rows. The tab is checked first, then a pending run narrows the list to
 * the unit, and the whole list is selected unless a registered run finds rows ticked by hand. The
 * selection is noted before 凭证 is clicked, because registration later has to recognise the same
 * notices. Failures on the way are thrown with a text for the user; a page without a notice list
 * just answers nothing.
 */
import type { TargetUnit } from '../../../../shared/portal/units.ts'
import { click, selectAll, textOf } from '../common/elements.ts'
import { reachableDocuments } from '../common/frames.ts'
import { sleep, waitFor } from '../common/waiting.ts'
import {
  addressValue,
  countSelected,
  findNoticeListDoc,
  readSelected,
  selectAllRows,
  setPageSize,
  waitForNoticeRows,
} from './notice-list.ts'
import { status, trace } from './report.ts'
import { CONFIG, type MergeMode, RECOVERY_HINT } from './settings.ts'
import { selectAgencyIfNeeded } from './unit-filter.ts'
import { diagnoseDocuments, findVoucherRowsRecursively } from './voucher-list.ts'

const TEXTS = {
  pending: {
    waiting: '正在等待本单位记录加载...',
    empty: '当前单位没有待登记记录，或记录加载超时。',
    selecting: '正在全选当前单位的全部记录...',
    noBox: '未找到全选框，无法全选待登记记录。',
  },
  registered: {
    waiting: '正在等待筛选结果加载...',
    empty: '当前筛选结果为空，或记录加载超时。请先在页面上筛选出要合并的已登记记录。',
    selecting: '正在全选筛选结果的全部记录...',
    noBox: '未找到全选框，无法全选筛选结果。',
  },
}

/** Selects the notices and opens their vouchers; nothing without a notice list. */
export async function prepareNoticeListAndOpenVoucher(mode: MergeMode, unit: TargetUnit) {
  const page = findNoticeListDoc()
  if (!page) return undefined
  assertNoticeTab(page, mode)
  if (mode === 'pending') await selectAgencyIfNeeded(page, unit)

  // Rows ticked by hand are kept in a registered run alone; a pending run selects the whole list
  // regardless.
  const tickedByHand = mode === 'registered' ? countSelected(page) : 0
  if (tickedByHand) status(`沿用手工勾选的 ${tickedByHand} 条记录...`)
  else await selectWholeList(page, TEXTS[mode])
  await sleep(tickedByHand ? 400 : 600)
  const notices = readSelected(page)
  return { notices, rows: await openVouchers(page) }
}

/**
 * Compares the address's viewCode with the ids of the two tabs, found by their labels. Without a
 * viewCode nothing can be told and the run goes on.
 */
function assertNoticeTab(page: Document, mode: MergeMode) {
  const current = addressValue(page, 'viewCode')
  if (!current) return
  const tabs = reachableDocuments().flatMap((each) => selectAll(each, 'span[id]'))
  const [pending, registered] = ['待登记', '已登记'].map(
    (label) => tabs.find((tab) => textOf(tab) === label)?.id,
  )
  trace('页签检查', { mode, current, pending, registered })
  if (mode === 'pending' && current === registered)
    throw new Error('当前是“已登记”页签，这些记录已登记过。要合并已登记凭证请点“已登记合并”。')
  // Applies only if the registered tab was found. If it was not, the check below can still
  // recognise the pending tab.
  if (mode === 'registered' && registered && current !== registered)
    throw new Error(
      '当前不是“已登记”页签，请先点顶部“已登记”，筛选出要合并的记录后再点“已登记合并”。',
    )
  if (mode === 'registered' && current === pending)
    throw new Error('当前是“待登记”页签，请先切到“已登记”再点“已登记合并”。')
}

async function selectWholeList(page: Document, texts: (typeof TEXTS)[MergeMode]) {
  // Comes before the waiting, since a new page size makes the list load again and would undo a
  // selection.
  await setPageSize(page)
  status(texts.waiting)
  if (!(await waitForNoticeRows(page))) throw new Error(texts.empty)
  status(texts.selecting)
  if ((await selectAllRows(page)) === 'no-way') throw new Error(texts.noBox)
}

async function openVouchers(page: Document): Promise<HTMLElement[]> {
  status('正在打开凭证...')
  const label = selectAll(page, 'a, button, span, div, td, li').find(
    (each) => textOf(each) === '凭证',
  )
  // The element with the known id goes first. Otherwise the label's nearest clickable ancestor is
  // taken, or the label itself.
  const button =
    page.getElementById('voucher') ?? label?.closest<HTMLElement>('li, a, button, td') ?? label
  trace('凭证按钮', { isFound: Boolean(button) })
  if (!button) throw new Error('未找到“凭证”按钮')
  click(button)

  const rows = await waitFor(findVoucherRowsRecursively, { timeoutMs: CONFIG.voucherDialogTimeout })
  trace(rows ? '找到凭证列表' : '未找到凭证列表', rows?.length ?? diagnoseDocuments())
  if (!rows) throw new Error(`点击“凭证”后未找到可下载的凭证列表。${RECOVERY_HINT}`)
  return rows
}
