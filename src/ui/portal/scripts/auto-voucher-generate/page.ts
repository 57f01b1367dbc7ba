/** The portal's page of waiting bills (凭证生成). */

import type { PortalRow } from '../../../../shared/portal/fields.ts'
import { billsAmong, rowKeyOf } from '../../../../shared/portal/generation/bills.ts'
import { succeeds } from '../common/attempts.ts'
import { findButton, textOf } from '../common/elements.ts'
import { type Grid, isLoading, listGrids, tickRows } from '../common/grids.ts'
import { globalsOf } from '../common/tool.ts'
import { waitFor } from '../common/waiting.ts'

const BUTTON_ID = 'ruzezav-auto-voucher-generate-btn'
const SAVED_MARK = '__ruzezavAutoVoucherGenerateSaved'
const BUTTON_STYLE = `display: inline-block; box-sizing: border-box; height: 28px; margin-left: 8px;
  padding: 0 10px; border: 0; border-radius: 4px; background: #2358a3; cursor: pointer`

/** Asked of every frame again and again, so the cheap tests come first. */
export function isVoucherGeneratedPage(page: Document): boolean {
  if (/gld-web\/gl\/html\/transact\/VoucherGenerated\.html/i.test(page.URL)) return true
  const text = page.body ? textOf(page.body) : ''
  const hasItsWords = [/凭证/, /查询/, /单据|直接支付/].every((word) => word.test(text))
  return hasItsWords && findGenerateButton(page) !== undefined
}

export function placeButton(page: Document, isRunning: boolean, onClick: () => unknown) {
  const present = page.getElementById(BUTTON_ID)
  if (!isVoucherGeneratedPage(page)) return present?.remove()
  const anchor = findButton('全部', page) ?? findGenerateButton(page)
  const link = present ?? (anchor && createLink(page))
  if (!link) return
  if (anchor && anchor.nextElementSibling !== link) anchor.after(link)

  const label = link.firstElementChild as HTMLElement
  const text = isRunning ? '生成中...' : '自动生成凭证'
  if (label.textContent !== text) label.textContent = text
  link.dataset.running = isRunning ? '1' : '0'
  link.style.opacity = isRunning ? '0.72' : ''
  link.style.pointerEvents = isRunning ? 'none' : ''
  link.onclick = (event) => {
    event.preventDefault()
    event.stopPropagation()
    onClick()
  }
}

/** The grid with the most bills; selected ones weigh more, but all are used. */
export function findBillGrid(page: Document): { grid: Grid; bills: PortalRow[] } | undefined {
  return listGrids(page)
    .map((grid) => {
      const bills = billsAmong(grid.rows())
      return { grid, bills, score: bills.length + 10 * billsAmong(grid.selections()).length }
    })
    .filter(({ bills }) => bills.length)
    .sort((a, b) => b.score - a.score)[0]
}

/** Only for the clerk to see: the portal gets the bills by request. */
export function showAsSelected(page: Document, bills: readonly PortalRow[]) {
  const grid = findBillGrid(page)?.grid
  const keys = new Set(bills.map(rowKeyOf))
  const indexes = grid?.rows().flatMap((row, index) => (keys.has(rowKeyOf(row)) ? index : []))
  if (grid && indexes) tickRows(grid, indexes)
}

/** The keys of the bills that were saved since the page was opened, or may have been. */
export function savedFrom(page: Document): Set<string> {
  const globals = globalsOf(page.defaultView ?? window)
  const saved = (globals[SAVED_MARK] as Set<string> | undefined) ?? new Set<string>()
  globals[SAVED_MARK] = saved
  return saved
}

/**
 * Has the list read again and answers the way that worked, for later; nothing if the list stayed old.
 * An answer without rows works too. A page that fills its list itself ignores the grid's own `reload`.
 */
export async function renewList(page: Document): Promise<(() => Promise<boolean>) | undefined> {
  const grid = findBillGrid(page)?.grid
  const query = page.getElementById('query') ?? findButton('查询', page)
  const grids = grid ? [grid] : listGrids(page)
  const ways = [
    grid && (() => bringsNewRows(page, grids, () => grid.call('reload'), 3000)),
    query && (() => bringsNewRows(page, grids, () => query.click(), 20_000)),
  ]
  for (const renew of ways) if (await renew?.()) return renew
  return undefined
}

async function bringsNewRows(page: Document, grids: Grid[], ask: () => unknown, timeoutMs: number) {
  const rowsOf = (grid: Grid) => grid.call('getRows') as unknown[]
  const before = grids.map(rowsOf)
  const hasNewRows = () =>
    grids.map(rowsOf).some((rows, index) => {
      const old = before[index]
      return rows.length ? rows[0] !== old[0] : rows !== old
    })
  const isLoaded = () => !isLoading(page)
  if (!page.defaultView || !succeeds(ask)) return false
  await waitFor(() => hasNewRows() && isLoaded(), { timeoutMs, everyMs: 200 })
  await waitFor(isLoaded, { everyMs: 200 })
  return hasNewRows()
}

function findGenerateButton(page: Document) {
  return page.getElementById('credGen') ?? findButton('生成', page)
}

function createLink(page: Document) {
  const link = Object.assign(page.createElement('a'), { id: BUTTON_ID })
  link.className = 'l-btn l-btn-small'
  link.style.cssText = BUTTON_STYLE
  const label = link.appendChild(page.createElement('span'))
  label.className = 'l-btn-text'
  label.style.cssText = 'color: #fff; font-weight: 700; line-height: 28px'
  return link
}
