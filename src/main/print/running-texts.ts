/**
 * The texts above and below a list: titles, units, dates, signatures. As in Excel they run on over
 * the empty cells beside them, and what blanks hold apart stays apart.
 */

import { escapeHtml } from '../../shared/html.ts'
import { sum } from '../../shared/lists.ts'
import { CELL_FRAME_PX, type TableCell, type TableRow, textWidth } from './sheet-table.ts'

/** The type of the first title row with its spacing, and of the further ones. */
const TITLE_TYPE_PX = { first: 19, further: 12 }
/** A column may be exactly as wide as its widest text. */
const ROUNDING_PX = 0.01
const BLANKS = /([^\S\r\n]{2,})/
const OUTER_BLANKS = /^[^\S\r\n]+|[^\S\r\n]+$/gm

export function withTextsRunningOn(row: TableRow, widthsPx: number[], listTypePx: number) {
  const isTitle = row.role === 'title'
  if (!isTitle && !row.isBelowList) return row
  const isFirst = isTitle && row.sourceRow === 0
  const titleTypePx = isFirst ? TITLE_TYPE_PX.first : TITLE_TYPE_PX.further
  const typePx = isTitle ? titleTypePx : listTypePx
  const fits = ({ position, colSpan }: TableCell, text: string) => {
    const ownPx = sum(widthsPx.slice(position, position + colSpan))
    return textWidth(text) * typePx <= ownPx - CELL_FRAME_PX + ROUNDING_PX
  }

  const cells = row.cells.map((cell): TableCell => {
    const text = isFirst ? withoutCentring(cell.text) : cell.text
    return { ...cell, text, runsOn: !text.trim() || fits(cell, text) ? undefined : 'nowhere' }
  })
  const running = cells.filter(({ runsOn }) => runsOn).reverse()
  const makeRoom = (cell: TableCell, text: string) => {
    for (const side of ['right', 'left'] as const)
      while (!fits(cell, text) && takeNext(cells, cell, side));
  }
  // All get room for their words before any gets room for its blanks, and then what is left.
  for (const cell of running) makeRoom(cell, words(cell.text))
  for (const cell of running) makeRoom(cell, cell.text)
  for (const cell of running) while (takeNext(cells, cell, 'right'));
  return { ...row, cells, keepsBlanks: true }
}

/** Blanks that are kept get narrower where there is no room for them. */
export function textHtml(text: string, keepsBlanks = false): string {
  const lines = text.split(/\r\n?|\n/)
  if (!keepsBlanks || !lines.some((line) => BLANKS.test(line)))
    return lines.map(escapeHtml).join('<br>')
  const partHtml = (part: string, at: number) =>
    at % 2 ? `<i data-blanks="${part}"></i>` : part && `<span>${escapeHtml(part)}</span>`
  const lineHtml = (line: string) => line.split(BLANKS).map(partHtml).join('') || '<br>'
  return lines.map((line) => `<div class="spaced">${lineHtml(line)}</div>`).join('')
}

/** Blanks around a title only put it in the middle, where it stands anyway. */
function withoutCentring(text: string): string {
  const inner = text.replace(OUTER_BLANKS, '')
  return BLANKS.test(inner) ? text : inner
}

function words(text: string): string {
  return text.replace(OUTER_BLANKS, '').replace(new RegExp(BLANKS, 'g'), ' ')
}

/** Gives `cell` the empty cell beside it; false where there is none. */
function takeNext(cells: TableCell[], cell: TableCell, side: 'right' | 'left'): boolean {
  const at = cells.indexOf(cell) + (side === 'right' ? 1 : -1)
  const next = cells[at]
  const [first, second] = side === 'right' ? [cell, next] : [next, cell]
  if (!next || next.text.trim() || next.rowSpan !== cell.rowSpan) return false
  if (first.position + first.colSpan !== second.position) return false
  cells.splice(at, 1)
  cell.position = first.position
  cell.colSpan += next.colSpan
  if (cell.runsOn !== 'left') cell.runsOn = side
  return true
}
