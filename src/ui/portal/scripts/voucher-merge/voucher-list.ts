/** The list of vouchers that 凭证 opens: in a dialog, or beside the preview on the notice page. */

import { firstFound } from '../common/buttons.ts'
import { cellOf } from '../common/drawn-rows.ts'
import { isVisible, readableTextOf, selectAll, visibleDocuments } from '../common/elements.ts'
import { reachableDocuments } from '../common/frames.ts'
import { globalsOf } from '../common/tool.ts'
import { isNoticeDocument } from './notice-list.ts'

const ROWS = 'tr.datagrid-row'
const NUMBER_CELLS = ['[field=index]', '[field=rn]', '[field=rownumber]']
/**
 * Matches a part of the field's name, so "seq" also finds a field called "seqNo".
 */
const fieldsWith = (...words: string[]) => words.map((word) => `[field*=${word}]`)

/** Not of a hidden frame: a list that was closed may linger there with an earlier run's vouchers. */
export function findVoucherRowsRecursively(): HTMLElement[] | undefined {
  return firstFound(visibleDocuments().filter(isVoucherDocument), voucherRowsOf)
}

/** The last resort: any grid rows that look like vouchers. */
export function findRowsRecursively(): HTMLElement[] | undefined {
  // eachOnce answers undefined for a page without such rows, which lets the search move on to the
  // next page.
  return firstFound(visibleDocuments(), (page) =>
    eachOnce(selectAll(page, ROWS).filter(looksLikeVoucher)),
  )
}

export function clickVoucherRow(row: HTMLElement) {
  row.scrollIntoView({ block: 'center' })
  const cell = firstCell(row, [...NUMBER_CELLS, ...fieldsWith('voucher', 'cert')])
  // Clicks the innermost choice available: an element inside the number or voucher cell, the cell
  // itself, the first visible cell, or the row. The click bubbles up to the row from any of them.
  const target = cell?.querySelector<HTMLElement>('*') ?? cell ?? visibleCells(row)[0] ?? row
  target.click()
}

/**
 * Falls back from the number cell to the first visible text and then to the position, where 0
 * becomes "1". It is a label for messages and does not identify the row.
 */
export function getRowIndexText(row: HTMLElement, position: number): string {
  const cell = firstCell(row, [...NUMBER_CELLS, ...fieldsWith('index', 'seq', 'no')])
  return readableTextOf(cell) || cellTexts(row)[0] || String(position + 1)
}

/** For the trace, when something is not where it should be. */
export function diagnoseDocuments() {
  return reachableDocuments()
    .map((page) => ({
      address: page.URL,
      title: page.title,
      isNoticeList: isNoticeDocument(page),
      isVoucherList: isVoucherDocument(page),
      voucherRows: voucherRowsOf(page)?.length ?? 0,
      gridRows: selectAll(page, ROWS).length,
      hasVoucherColumns: /凭证编码|凭证类型/.test(readableTextOf(page.body)),
      hasViewer: Boolean(page.defaultView && globalsOf(page.defaultView).PDFViewerApplication),
    }))
    .sort((a, b) => b.voucherRows - a.voucherRows || b.gridRows - a.gridRows)
    .slice(0, 12)
}

function isVoucherDocument(page: Document): boolean {
  const text = readableTextOf(page.body)
  // One group is enough, but all its words must be there: 凭证编码 without 凭证类型 does not make a
  // voucher list.
  const signs = [['电子凭证'], ['凭证影像'], ['凭证编码', '凭证类型'], ['凭证共', '当前', '打印']]
  return (
    page.URL.includes('pay-voucher-web/record/dialogs/checkVoucher') ||
    signs.some((words) => words.every((word) => text.includes(word)))
  )
}

function voucherRowsOf(page: Document): HTMLElement[] | undefined {
  // Keeps to grids with a voucher column in their header, because the notices can stand on the
  // same page and their rows would be mixed in. If no header fits, the whole page is searched.
  const views = selectAll(page, '.datagrid-view').filter((view) =>
    selectAll(view, '.datagrid-header').some((head) =>
      /凭证(编码|类型|编号)/.test(readableTextOf(head)),
    ),
  )
  return firstFound<ParentNode, HTMLElement[]>(views.length ? views : [page], (place) => {
    const rows = selectAll(place, ROWS)
    // Numbered rows are preferred; the guess by content is for lists without an index column.
    return eachOnce(rows.filter(indexTextOf)) ?? eachOnce(rows.filter(looksLikeVoucher))
  })
}

/**
 * Accepts a row by its text or by a field's name. "3 2201 ..." passes, having a four-digit code
 * that starts with 22 and a number at the front; a run of twelve digits anywhere would serve in
 * place of the latter.
 */
function looksLikeVoucher(row: HTMLElement): boolean {
  const text = cellTexts(row).join(' ')
  const hasTypeCode = /\b22\d\d\b/.test(text)
  return (
    (hasTypeCode && /^\d+( |$)|\d{12}/.test(text)) ||
    firstCell(row, fieldsWith('Voucher', 'vou', 'cert', 'type')) !== undefined
  )
}

/** Of the two halves of a row, the one with the number. Nothing in place of an empty list. */
function eachOnce(rows: HTMLElement[]): HTMLElement[] | undefined {
  const byKey = new Map<string, HTMLElement>()
  for (const row of rows) {
    const place = row.getAttribute('datagrid-row-index') ?? row.getAttribute('node-id')
    // Both halves of a row share the drawn index, so that is the best key. The number and the
    // beginning of the text are for rows that have none.
    const key = place || indexTextOf(row) || readableTextOf(row).slice(0, 160)
    const kept = byKey.get(key)
    // A later half replaces the kept one only if it brings the number. The map keeps the key's
    // first place, so the vouchers stay in the order of the list.
    if (!kept || (indexTextOf(row) && !indexTextOf(kept))) byKey.set(key, row)
  }
  return byKey.size ? [...byKey.values()] : undefined
}

function indexTextOf(row: HTMLElement): string {
  return readableTextOf(cellOf(row, 'index'))
}

/**
 * The order of the selectors decides, not the order of the cells in the row.
 */
function firstCell(row: HTMLElement, selectors: string[]) {
  return firstFound(selectors, (selector) => row.querySelector<HTMLElement>(selector))
}

function visibleCells(row: HTMLElement): HTMLElement[] {
  return selectAll(row, 'td').filter(isVisible)
}

function cellTexts(row: HTMLElement): string[] {
  return visibleCells(row).map(readableTextOf).filter(Boolean)
}
