/** The portal's 一般用款计划录入: the list of budget lines, and what it shares with its batch page. */

import type { PortalAnswer } from '../common/answers.ts'
import { succeeds } from '../common/attempts.ts'
import { firstFound } from '../common/buttons.ts'
import { cellText, rowIndexOf, tickBoxOf } from '../common/drawn-rows.ts'
import { click, findButton, readableTextOf, selectAll } from '../common/elements.ts'
import { gridOf, tickRows } from '../common/grids.ts'
import { createReporter } from '../common/status.ts'
import { globalsOf } from '../common/tool.ts'

export const MARKER = '[salary-plan-input]'
export const LIST_GRID = 'grid'
export const BATCH_GRID = 'batchInputGrid'
const PLAN_HINTS =
  /待录入|指标文号|指标摘要|指标可用余额|可用金额|部门(预算|支出)?经济分类|指标余额|计划金额/
const LIST_ADDRESS =
  /\/plan-web2\/record\/templateslist\.html.*[?&](menuid=12009|viewCode=zfm620102001|myMenuid=320926)/i

export const { status } = createReporter(MARKER, { id: 'salary-plan-input-status' })

export function canOpen(): boolean {
  if (!document.body || document.getElementById(BATCH_GRID)) return false
  const text = readableTextOf(document.body)
  const isAtAddress = LIST_ADDRESS.test(location.href)
  if (!isAtAddress && !text.includes('一般用款计划录入')) return false

  const hasBatchAction = text.includes('批量录入') || Boolean(findButton('批量录入', document))
  const hasAction = hasBatchAction || text.includes('更多') || Boolean(findMore())
  const hasHint = PLAN_HINTS.test(text)
  if (!document.querySelector(`#${LIST_GRID}, .datagrid`))
    return isAtAddress && (hasBatchAction || (hasAction && hasHint))
  const lines = readLines(LIST_GRID)
  if (lines.some((line) => 'cur_amt' in line && 'dep_bgt_eco_code_name' in line)) return true
  return hasAction && (hasHint || (isAtAddress && lines.length > 0))
}

/** What our button stands after. */
export function findAnchor(own: Element | null): Element | undefined {
  const labels = ['批量录入', '查询', '新增', '刷新', '导出', '送审']
  const toolbar = [
    ...(document.querySelector('.datagrid-toolbar, #north-btn, .toolbar')?.children ?? []),
  ]
  return (
    findMore() ??
    firstFound(labels, (label) => findButton(label, document)) ??
    toolbar.findLast((child) => child !== own)
  )
}

/** The grid's own rows; without the component, what it has drawn. */
export function readLines(gridId: string): PortalAnswer[] {
  const own = gridOf(document.getElementById(gridId))?.rows()
  if (own?.length) return own
  const lines: PortalAnswer[] = []
  for (const row of drawnRows(gridId)) {
    const index = rowIndexOf(row) ?? lines.length
    const fields = selectAll(row, '[field]').map((cell) => cell.getAttribute('field') ?? '')
    lines[index] = {
      ...lines[index],
      ...Object.fromEntries(fields.map((field) => [field, cellText(row, field)])),
    }
  }
  return Array.from(lines, (line) => line ?? {})
}

export function drawnRows(gridId: string): HTMLElement[] {
  return selectAll(
    document.getElementById(gridId)?.closest('.datagrid') ?? document,
    'tr[datagrid-row-index]',
  )
}

export function tickLines(indexes: number[]) {
  const grid = gridOf(document.getElementById(LIST_GRID))
  if (grid && succeeds(() => tickRows(grid, indexes))) return
  for (const row of drawnRows(LIST_GRID)) {
    const box = tickBoxOf(row)
    if (box && box.checked !== indexes.includes(rowIndexOf(row) ?? -1)) click(box)
  }
}

/** False when the page has no such function. It may throw. */
export function callPage(functionName: string, argument: string): boolean {
  const own = globalsOf(window)[functionName]
  if (typeof own === 'function') own.call(window, argument)
  return typeof own === 'function'
}

/** False when there is no such link, not even in the closed menu 更多. */
export function clickLink(label: string): boolean {
  const link = findButton(label, document) ?? findButton(label, document, { isSeen: () => true })
  if (link) click(link)
  return link !== undefined
}

function findMore() {
  return document.querySelector('.btn-more-content') ?? findButton('更多', document)
}
