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
/** A title that would wrap after fewer is set in the type of the list. */
const FEWEST_CHARACTERS = 8
const BLANKS = /([^\S\r\n]{2,})/
const OUTER_BLANKS = /^[^\S\r\n]+|[^\S\r\n]+$/gm

export function withTextsRunningOn(row: TableRow, widthsPx: number[], listTypePx: number) {
  const isTitle = row.role === 'title'
  if (!isTitle && !row.isBelowList) return row
  const isFirst = isTitle && row.sourceRow === 0
  const titleTypePx = isFirst ? TITLE_TYPE_PX.first : TITLE_TYPE_PX.further
  const typePx = isTitle ? titleTypePx : listTypePx
  const hasRoom = ({ position, colSpan }: TableCell, characters: number) => {
    const ownPx = sum(widthsPx.slice(position, position + colSpan))
    return characters * typePx <= ownPx - CELL_FRAME_PX + ROUNDING_PX
  }
  const fits = (cell: TableCell, text: string) => hasRoom(cell, textWidth(text))

  const makeRoom = (cell: TableCell, text: string) => {
    for (const side of ['right', 'left'] as const)
      while (!fits(cell, text) && takeNext(cells, cell, side));
  }
  const pushOthers = (cell: TableCell) =>
    !fits(cell, words(cell.text)) &&
    (takeNext(cells, cell, 'right', true) || takeNext(cells, cell, 'left', true))

  const cells = row.cells.map(
    (cell): TableCell => ({
      ...cell,
      text: isFirst ? withoutCentring(cell.text) : cell.text,
    }),
  )
  const filled = cells.filter(({ text }) => text.trim()).reverse()
  // All get room for their words before any gets room for its blanks, and then what is left.
  for (const cell of filled) makeRoom(cell, words(cell.text))
  // Below the list an amount stays in its column.
  if (isTitle) while (filled.some(pushOthers));
  for (const cell of filled) makeRoom(cell, cell.text)
  for (const cell of filled) {
    if (!fits(cell, cell.text)) cell.runsOn ??= 'nowhere'
    while (cell.runsOn && takeNext(cells, cell, 'right'));
    const characters = Math.min(FEWEST_CHARACTERS, textWidth(words(cell.text)))
    cell.isSmall = isTitle && !hasRoom(cell, characters)
  }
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

/**
 * Gives `cell` the empty cell beside it; false where there is none. With `pushes` filled cells may
 * stand between the two: they move along.
 */
function takeNext(
  cells: TableCell[],
  cell: TableCell,
  side: 'right' | 'left',
  pushes = false,
): boolean {
  const step = side === 'right' ? 1 : -1
  const own = cells.indexOf(cell)
  let at = own + step
  while (pushes && cells[at]?.text.trim()) at += step
  const next = cells[at]
  if (!next || next.text.trim()) return false
  const touched = cells.slice(Math.min(own, at), Math.max(own, at) + 1)
  const isJoined = touched.every(
    ({ position, rowSpan }, index) =>
      rowSpan === cell.rowSpan &&
      (!index || position === touched[index - 1].position + touched[index - 1].colSpan),
  )
  if (!isJoined) return false
  for (const moved of touched) if (moved !== cell) moved.position += step * next.colSpan
  if (side === 'left') cell.position -= next.colSpan
  cell.colSpan += next.colSpan
  cells.splice(at, 1)
  if (cell.runsOn !== 'left') cell.runsOn = side
  return true
}
