/** Narrows the notice list to the own unit. Whatever goes wrong, the run goes on with the list. */

import { recordsIn } from '../../../../shared/json.ts'
import type { TargetUnit } from '../../../../shared/portal/units.ts'
import { codeForm, messageOf, withoutBlanks } from '../../../../shared/text.ts'
import { fieldOf, isPageAnswer } from '../common/answers.ts'
import { click, isVisible, readableTextOf, selectAll } from '../common/elements.ts'
import { sleep, waitFor } from '../common/waiting.ts'
import { type Agency, matchAgency } from './agency-match.ts'
import { addressValue, TREE_NODES } from './notice-list.ts'
import { status, trace } from './report.ts'
import { CONFIG } from './settings.ts'

const UNIT_LIST =
  '/pay-voucher-server/gfmis/bgtex/payvoucher/element/loadAgencyTree?ele_sort=Agency'
/**
 * Wrapped in :is() so that a prefix applies to both classes. With a bare comma, the second one
 * would match outside the collapsed panel too.
 */
const ARROWS = ':is(.layout-button-right, .layout-button-left)'

/**
 * Opens the tree, lists the units and ticks the one that matches. Any doubt on the way, be it no
 * tree, a single unit or no clear match, ends in skip, and the list stays as it is.
 */
export async function selectAgencyIfNeeded(page: Document, unit: TargetUnit) {
  status('正在检查单位筛选...')
  await revealAgencyTreeIfNeeded(page)
  const agencies = await listAgencies(page)
  if (!agencies.length && !page.querySelector(TREE_NODES))
    return skip('当前页面没有单位选择控件，按当前页面数据继续。')
  if (!agencies.length) return skip('未读取到多个单位，按当前列表继续。')
  if (agencies.length === 1) return skip('当前账号仅一个单位，跳过单位筛选。')
  if (!visibleNodes(page).length) status('正在展开单位筛选区...')
  // Units may have been read from the interface or a hidden tree, but ticking needs a node that
  // can be seen.
  if (!(await revealAgencyTreeIfNeeded(page))) return skip('单位筛选区不可见，按当前列表继续。')

  let agency: Agency | undefined
  try {
    agency = matchAgency(agencies, unit)
  } catch (error) {
    trace(messageOf(error))
    return skip('单位筛选匹配不唯一，按当前列表继续。')
  }
  return agency ? tickAgency(page, agency) : skip('未匹配到系统设置单位，按当前列表继续。')
}

/**
 * The pause leaves the reason readable before the next status replaces it.
 */
async function skip(reason: string) {
  status(reason)
  trace(reason)
  await sleep(500)
}

async function revealAgencyTreeIfNeeded(page: Document): Promise<boolean> {
  const isShown = () => visibleNodes(page).length > 0
  // Arrows of collapsed panels come first. The second search finds them again, and the set below
  // drops the repeats but keeps that order.
  const arrows = [...selectAll(page, `.panel.layout-expand a${ARROWS}`), ...selectAll(page, ARROWS)]
  for (const arrow of new Set(arrows)) {
    // Asked before each click, as another arrow clicked after the tree has appeared might fold
    // something away again.
    if (isShown()) break
    trace('展开单位筛选区')
    click(arrow)
    await waitFor(isShown, { timeoutMs: CONFIG.agencyRevealTimeout, everyMs: 300 })
  }
  return isShown()
}

/**
 * Asks the portal's interface first, then reads the visible nodes, then the hidden ones. Units
 * read from the tree have neither id nor code, so their title is all there is to match. A failed
 * request is logged and counts as no answer.
 */
async function listAgencies(page: Document): Promise<Agency[]> {
  const asked = await askForAgencies(page).catch((error) => {
    console.warn('[voucher] 读取单位树失败', error)
    trace('读取单位树失败', messageOf(error))
    return []
  })
  const visible = visibleNodes(page)
  const titles = (visible.length ? visible : selectAll(page, TREE_NODES))
    .map(titleOf)
    .filter(Boolean)
  const agencies = asked.length ? asked : titles.map((text) => ({ id: '', code: '', text }))
  const source = asked.length ? 'interface' : visible.length ? 'visible tree' : 'hidden tree'
  trace('单位列表', { source, count: agencies.length })
  return agencies
}

async function askForAgencies(page: Document): Promise<Agency[]> {
  const menuid = encodeURIComponent(addressValue(page, 'menuid'))
  if (!menuid || !page.defaultView) return []
  const options = { method: 'POST', credentials: 'include' } as const
  // Fetched through the page's own window, so the relative address is resolved against that frame.
  const response = await page.defaultView.fetch(`${UNIT_LIST}&menuid=${menuid}`, options)
  // Read before the status is checked, because the error quotes its first 200 characters.
  const body = await response.text()
  if (!response.ok) throw new Error(`HTTP ${response.status}：${body.slice(0, 200)}`)
  if (isPageAnswer(body)) throw new Error('一体化返回了页面内容，请确认登录未失效')
  return flatten(JSON.parse(body || '{}').data).filter(({ code }) => code && code !== '0')
}

/**
 * Puts each unit before its children. A single node and a list are both accepted; a node without
 * children hands on undefined, which recordsIn must drop for the descent to end.
 */
function flatten(nodes: unknown): Agency[] {
  return recordsIn([nodes].flat()).flatMap((node) => [
    { id: fieldOf(node, 'id'), code: fieldOf(node, 'code'), text: fieldOf(node, 'text', 'name') },
    ...flatten(node.children),
  ])
}

async function tickAgency(page: Document, agency: Agency) {
  status(`正在选择单位：${agency.text}`)
  const [code, text] = [codeForm(agency.code), withoutBlanks(agency.text)]
  // An empty code or text is left out of the comparison, for every title includes an empty string
  // and the first node would fit.
  const fits = (title: string) =>
    (code && codeForm(title).includes(code)) || (text && title.includes(text))
  const findNode = () => visibleNodes(page).find((node) => fits(titleOf(node)))
  const node = findNode() ?? (await sleep(900).then(findNode))
  if (!node) return skip('未找到可点击的单位节点，按当前列表继续。')
  const box = node.querySelector<HTMLElement>('.tree-checkbox')
  trace('选择单位', agency)
  // EasyUI marks a ticked box with this class; another click would untick the unit.
  if (box?.className.includes('tree-checkbox1')) return
  click(box ?? node.querySelector<HTMLElement>('.tree-title') ?? node)
  await sleep(CONFIG.agencyReloadDelay)
}

function visibleNodes(page: Document): HTMLElement[] {
  return selectAll(page, TREE_NODES).filter(isVisible)
}

function titleOf(node: HTMLElement): string {
  return readableTextOf(node.querySelector<HTMLElement>('.tree-title'))
}
