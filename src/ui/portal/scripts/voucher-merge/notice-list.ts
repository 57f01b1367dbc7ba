/** The list of payment notices (直接支付入账通知书). */

import { rowKeyOf } from '../../../../shared/portal/generation/bills.ts'
import { withSingleBlanks } from '../../../../shared/text.ts'
import type { PortalAnswer } from '../common/answers.ts'
import { succeeds } from '../common/attempts.ts'
import { fire, isVisible, readableTextOf, selectAll, shownTextOf } from '../common/elements.ts'
import { reachableDocuments } from '../common/frames.ts'
import { gridOf, isLoading, tickRows } from '../common/grids.ts'
import { shortened } from '../common/sending.ts'
import { sleep, waitFor } from '../common/waiting.ts'
import { status, trace } from './report.ts'
import { CONFIG } from './settings.ts'

/**
 * Shared with the unit filter, which looks up and clicks these nodes; here they are one more sign
 * of the notice page.
 */
export const TREE_NODES = '[id^=agencytree_easyui_tree_]:has(.tree-title)'
const LIST_PATH = 'pay-voucher-web/record/templateslist.html'
const SELECT_ALL_BOXES = '.datagrid-header-check input, table.datagrid-htable input[type=checkbox]'
const MARKED_ROWS = 'tr.datagrid-row-selected, tr.datagrid-row-checked'

/** The menu and the frame around it name the notices too, so the likeliest page is taken. */
const SIGNS: [points: number, holds: (page: Document) => unknown][] = [
  [4, (page) => page.URL.includes(LIST_PATH)],
  [4, (page) => addressValue(page, 'viewCode')],
  [2, (page) => addressValue(page, 'menuid')],
  [6, (page) => page.querySelector('table.datagrid-btable, table.datagrid-htable')],
  [3, (page) => page.querySelector(`${TREE_NODES}, .panel.layout-expand`)],
  [3, (page) => page.querySelector(`${SELECT_ALL_BOXES}, #north-btn`)],
  [10, countRows],
]

/**
 * Adds up the points of the signs that hold and takes the page with the highest sum. A page with
 * the list address, a viewCode, a grid and drawn rows gets at least 4 + 4 + 6 + 10 = 24, while a
 * frame that merely names the notices may stay at 0. Equal sums keep the order of
 * reachableDocuments, as the sort is stable. Undefined when no page qualifies.
 */
export function findNoticeListDoc(): Document | undefined {
  const candidates = reachableDocuments()
    .filter(isNoticeDocument)
    .map((page) => {
      const score = SIGNS.reduce((sum, [points, holds]) => sum + (holds(page) ? points : 0), 0)
      trace('候选列表页', { address: page.URL, score })
      return { page, score }
    })
  const best = candidates.sort((a, b) => b.score - a.score).at(0)?.page
  trace('选定列表页', best?.URL ?? '无')
  return best
}

/**
 * The address alone is enough; otherwise all three words must stand in the page's text. Voucher
 * diagnosis asks this too, so a change here also alters the trace.
 */
export function isNoticeDocument(page: Document): boolean {
  if (page.URL.includes(LIST_PATH)) return true
  const text = readableTextOf(page.body)
  return ['直接支付入账通知书', '凭证', '登记'].every((word) => text.includes(word))
}

/**
 * Answers an empty string for a missing parameter, so callers can test the result as a plain yes
 * or no.
 */
export function addressValue(page: Document, name: string): string {
  return new URL(page.URL).searchParams.get(name) ?? ''
}

export async function setPageSize(page: Document) {
  const size = String(CONFIG.pageSize)
  const choice = page.querySelector<HTMLSelectElement>('select.pagination-page-list')
  if (!choice || choice.value === size) return
  // Setting a value that no option has would leave the choice blank, so the page keeps its own
  // size when ours is not offered.
  if (![...choice.options].some(({ value }) => value === size)) return
  status(`正在切换显示记录条数：${size}`)
  choice.value = size
  // A value set by script raises no events of its own; without these the pager would not learn of
  // the change.
  fire(choice, 'input', 'change')
  await sleep(CONFIG.pageReloadDelay)
}

/** How many there are, once their number stands still. */
export async function waitForNoticeRows(page: Document): Promise<number> {
  let before = 0
  // Answers a count once two looks in a row agree, and 0 for "not yet". Looks that see 0, 40, 40
  // answer 0, 0, 40: the first agrees with the starting 0 but is still no count, the second
  // differs from the one before.
  function look() {
    const count = isLoading(page) ? 0 : countRows(page)
    const isSteady = count === before
    before = count
    return isSteady ? count : 0
  }
  const patience = { timeoutMs: CONFIG.noticeRowsTimeout, everyMs: 300 }
  // Out of time, the rows shown at that moment count, steady or not. 0 then means an empty list.
  return (await waitFor(look, patience)) ?? countRows(page)
}

/** A grid that is still drawing its rows selects nothing at first. */
export async function selectAllRows(page: Document): Promise<'selected' | 'nothing' | 'no-way'> {
  // The answer tells whether there was a way to select, not whether a row was selected; that is
  // why the rows are counted as well.
  const hasWay = selectAllOnce(page)
  if (hasWay && countSelected(page)) return 'selected'
  await sleep(800)
  if (!selectAllOnce(page)) return 'no-way'
  return countSelected(page) ? 'selected' : 'nothing'
}

/**
 * The grid's own selection goes first. Without a grid the marked rows are counted by their index,
 * because a row drawn in two halves is marked twice: 3 selected rows give 6 elements but 3
 * indexes. A row without an index counts as itself.
 */
export function countSelected(page: Document): number {
  const marked = selectAll(page, MARKED_ROWS).map(
    (row) => row.getAttribute('datagrid-row-index') ?? row,
  )
  return noticeGrid(page)?.selections().length ?? new Set(marked).size
}

/**
 * A note of the selection that outlives the list's reloading. With a readable grid there is one
 * key for each selected row; otherwise the keys are empty while the count may still be above 0.
 */
export interface SelectedNotices {
  count: number
  /** None where the list's rows can't be read. */
  keys: string[]
}

export function readSelected(page: Document): SelectedNotices {
  return { count: countSelected(page), keys: noticeGrid(page)?.selections().map(keyOf) ?? [] }
}

/**
 * Whether the list shows others than these: more rows, or new ones in the place of some that a
 * colleague has registered or that have moved to the next page. Where none is known, the keys are
 * taken to have changed, not the notices.
 */
export function showsOthers(page: Document, { count, keys }: SelectedNotices): boolean {
  const shown = noticeGrid(page)?.rows().map(rowKeyOf).filter(Boolean)
  // Holds true, false or both. With keys a and b, rows a and c give both, hence others; rows x and
  // y give just false, which is not enough. Without a grid it is empty and the number of rows
  // decides alone.
  const isKnown = new Set(shown?.map((key) => keys.includes(key)))
  return countRows(page) > count || isKnown.size > 1
}

/** Selects just these and answers how the list shows the others; nothing unless all are there. */
export function selectAgain(page: Document, { count, keys }: SelectedNotices) {
  const grid = noticeGrid(page)
  const isWanted = grid?.rows().map((row) => keys.includes(keyOf(row))) ?? []
  // With keys a and b, the rows a, c, b become true, false, true: indexes 0 and 2 are wanted, 1 is
  // another's.
  const indexesOf = (wanted: boolean) =>
    isWanted.flatMap((each, index) => (each === wanted ? index : []))
  // A missing notice, a key that fits two rows or a selection without keys all make the numbers
  // differ, and nothing is ticked.
  if (!grid || indexesOf(true).length !== count) return undefined
  tickRows(grid, indexesOf(true))
  return countSelected(page) === count
    ? indexesOf(false).map((index) => drawnText(page, index))
    : undefined
}

/**
 * Rows without a key are compared by their whole content, so such a notice is recognised again
 * only while none of its fields has changed.
 */
function keyOf(notice: PortalAnswer): string {
  return rowKeyOf(notice) || JSON.stringify(notice)
}

function drawnText(page: Document, index: number): string {
  const row = noticeView(page)?.querySelector<HTMLElement>(
    `.datagrid-view2 [datagrid-row-index="${index}"]`,
  )
  return shortened(withSingleBlanks(shownTextOf(row ?? null)), 60)
}

/**
 * Tries the grid's own command first and the header's tick box second. The grid's way counts when
 * rows are selected afterwards, or when there were none to select. With 12 rows and still 0
 * selected, the box gets its turn.
 */
function selectAllOnce(page: Document): boolean {
  const counts = () => ({ rows: countRows(page), selected: countSelected(page) })
  const before = counts()
  const grid = noticeGrid(page)
  const byGrid =
    grid && succeeds(() => grid.call('selectAll')) && (!before.rows || countSelected(page) > 0)
  const boxes = selectAll<HTMLInputElement>(page, SELECT_ALL_BOXES)
  const box = byGrid ? undefined : (boxes.find(isVisible) ?? boxes.at(0))
  // A click on a ticked box would clear the selection, so it is left alone and still counts as a
  // way.
  if (box && !box.checked) box.click()
  trace('全选', { method: byGrid ? 'grid' : box ? 'box' : 'none', before, after: counts() })
  return Boolean(byGrid || box)
}

/**
 * Takes the grid's data if it can be read, otherwise the drawn rows of one half, so that split
 * rows are not counted twice. 0 without a grid body.
 */
function countRows(page: Document): number {
  const body =
    page.querySelector('.datagrid-view2 .datagrid-body') ?? page.querySelector('.datagrid-body')
  return noticeGrid(page)?.rows().length ?? body?.querySelectorAll('tr.datagrid-row').length ?? 0
}

function noticeGrid(page: Document) {
  return gridOf(noticeView(page)?.previousElementSibling)
}

/**
 * On a page with several grids, the first body table in document order decides which one is the
 * notice list.
 */
function noticeView(page: Document) {
  return page.querySelector('table.datagrid-btable')?.closest('.datagrid-view')
}
