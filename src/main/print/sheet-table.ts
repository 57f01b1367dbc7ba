/** What a sheet is as a table: the role of each row, its cells with their spans, the widths. */

import { isIdCard } from '../../shared/identity.ts'
import { sum } from '../../shared/lists.ts'
import { withoutBlanks } from '../../shared/text.ts'
import type { PrintSheetModel } from './sheet-model.ts'

export interface SheetTable {
  /** The model's numbers of the columns that are printed. */
  columns: number[]
  /** Titles and headers, which repeat on every page. */
  head: TableRow[]
  /** The body, in the parts into which it was cut; at least one. */
  bodies: TableRow[][]
}

export interface TableRow {
  sourceRow: number
  role: 'title' | 'head' | 'data' | 'last'
  /** May be moved to the foot of the last page, so only rows that surely are no list. */
  isFooter: boolean
  /** Totals, notes and signatures, whatever their words. */
  isBelowList: boolean
  /** HTML alone shows one blank for many. */
  keepsBlanks?: boolean
  cells: TableCell[]
}

export interface TableCell {
  text: string
  /** Among the printed columns. */
  position: number
  colSpan: number
  rowSpan: number
  /** Where a text beside the list went on that was too long for its own cell. */
  runsOn?: 'right' | 'left' | 'nowhere'
  /** In the type of the list, for want of room. */
  isSmall?: boolean
}

export const NUMBER = /^-?[\d,]+(\.\d+)?$/
/** Also ¥ 1,234.50 and (1,234.50). */
const AMOUNT = /^[^\p{L}\d]*[\d,]+(\.\d+)?[^\p{L}\d]*$/u
const FOOTER_START = /^($|合计|总计|备注|制表|审核|复核|签字|签名|负责人|单位负责人|会计|出纳)/
const LARGEST_TYPE_PX = 11
/** A cell's padding and border. */
export const CELL_FRAME_PX = 3
/** The width of a digit, in that of a Chinese character: with room to spare, and as reports set it. */
const NARROW = { generous: 0.62, exact: 0.56 }

/** Nothing when no column is visible. `rowsPerBody` cuts the body into parts. */
export function arrangeTable(
  model: PrintSheetModel,
  rowsPerBody = Number.POSITIVE_INFINITY,
): SheetTable | undefined {
  const columns = model.hiddenCols.flatMap((isHidden, column) => (isHidden ? [] : column))
  if (!columns.length) return undefined
  const texts = model.cells.map((row) => columns.map((column) => row[column]))
  const { headerStart, bodyStart, footerStart, listEnd } = findRowRoles(texts, model)
  const cuts = [bodyStart]
  for (let cut = bodyStart + rowsPerBody; cut < texts.length; cut += rowsPerBody) cuts.push(cut)

  const roleOf = (row: number) => {
    if (row < bodyStart) return row < headerStart ? 'title' : 'head'
    return row === texts.length - 1 ? 'last' : 'data'
  }
  const rows = mergeCells(texts, model, columns, cuts).map(
    (cells, row): TableRow => ({
      sourceRow: row,
      role: roleOf(row),
      isFooter: row >= footerStart,
      isBelowList: row >= listEnd,
      cells,
    }),
  )
  return {
    columns,
    head: rows.slice(0, bodyStart),
    bodies: cuts.map((cut, index) => rows.slice(cut, cuts[index + 1])),
  }
}

/**
 * The largest type at which every text fits its column, worked out from the number of characters.
 * What is left of the width is shared by `weights`.
 */
export function fitColumns(table: SheetTable, weights: number[], tablePx: number) {
  const rows = [...table.head, ...table.bodies.flat()].map(withoutRunningTexts)
  const needs = columnNeeds(table.columns, rows, NARROW.generous).map((need) => Math.max(2, need))
  const innerPx = tablePx - CELL_FRAME_PX * needs.length
  const fontPx = Math.min(LARGEST_TYPE_PX, innerPx / sum(needs))
  const sparePerWeight = Math.max(0, innerPx - fontPx * sum(needs)) / sum(weights)
  const widthsPx = needs.map(
    (need, position) => need * fontPx + CELL_FRAME_PX + sparePerWeight * weights[position],
  )
  return { fontPx, widthsPx }
}

/**
 * A report keeps its own shares and type while every text fits. Otherwise the columns that are too
 * narrow take what the others can spare, and only when that is not enough the type gets smaller.
 */
export function fitReportColumns(
  table: SheetTable,
  shares: number[],
  tablePt: number,
  { typePt, framePt }: { typePt: number; framePt: number },
) {
  const rows = [...table.head, ...table.bodies.flat()].filter(({ role }) => role !== 'title')
  const needs = columnNeeds(table.columns, rows, NARROW.exact)
  const fittedPt = Math.min(typePt, (tablePt - framePt * needs.length) / sum(needs))
  const least = needs.map((need) => need * fittedPt + framePt)
  const beyond = shares.map((share, at) => (share / sum(shares)) * tablePt - least[at])
  if (beyond.every((width) => width >= 0)) return { shares }
  const spare = beyond.map((width) => Math.max(0, width))
  const kept = (tablePt - sum(least)) / (sum(spare) || 1)
  return { shares: least.map((width, at) => width + spare[at] * kept), fittedPt }
}

/**
 * No column is made for a text above or below the list, only for amounts, and below it for a text
 * that stands between filled cells.
 */
function withoutRunningTexts(row: TableRow): TableRow {
  const isTitle = row.role === 'title'
  if (!isTitle && !row.isBelowList) return row
  const isEmpty = (cell?: TableCell) => cell?.text.trim() === ''
  const runsOn = (at: number) => isTitle || isEmpty(row.cells[at - 1]) || isEmpty(row.cells[at + 1])
  return { ...row, cells: row.cells.filter(({ text }, at) => AMOUNT.test(text) || !runsOn(at)) }
}

/** The widest text of each column, in widths of a Chinese character. */
function columnNeeds(columns: number[], rows: TableRow[], narrow: number): number[] {
  const needs = columns.map(() => 0)
  for (const { role, cells } of rows)
    for (const { text, position, colSpan } of cells) {
      if (colSpan > 1) continue
      const width = textWidth(text, narrow)
      // Headers may wrap.
      needs[position] = Math.max(needs[position], role === 'head' ? Math.min(4, width) : width)
    }
  return needs
}

function findRowRoles(texts: string[][], { cells, borderlessLeadingRows }: PrintSheetModel) {
  const firsts = texts.map(([text]) => text.trim())
  const isName = (text: string) => withoutBlanks(text) === '姓名'
  const numbered = firsts.findIndex((text) => withoutBlanks(text) === '序号')
  const header = numbered >= 0 ? numbered : cells.findIndex((row) => row.some(isName))
  const headerStart = borderlessLeadingRows ?? Math.max(0, header)
  // The list need not begin with number 1, and the column of the identity numbers may be hidden.
  const isPerson = (row: number) => /^\d+$/.test(firsts[row]) || cells[row].some(isIdCard)
  const nameColumn = cells[header]?.findIndex(isName) ?? -1
  const isListed = (row: number) =>
    numbered >= 0 ? isPerson(row) : Boolean(cells[row][nameColumn]?.trim())
  const firstPerson = firsts.findIndex(
    (text, row) => row > headerStart && (text === '1' || (row > header && isListed(row))),
  )
  const bodyStart = Math.min(texts.length, Math.max(firstPerson, headerStart + 1))
  const isOther = (row: string[]) => !FOOTER_START.test(row.join(' ').trim())
  const lastOther = texts.findLastIndex(isOther)
  const lastPerson = firsts.findLastIndex((_, row) => row >= bodyStart && isPerson(row))
  // Without numbers and identities the list ends at the last amounts that are no total.
  const lastOfList =
    lastPerson >= 0
      ? lastPerson
      : texts.findLastIndex((row) => isOther(row) && row.some((text) => AMOUNT.test(text)))
  return {
    headerStart,
    bodyStart,
    footerStart: Math.max(bodyStart, lastOther + 1),
    listEnd: lastOfList < bodyStart ? texts.length : lastOfList + 1,
  }
}

/** A merge begins anew, empty, in each row of `cuts`: no span reaches into another part. */
function mergeCells(
  texts: string[][],
  { merges, hiddenCols }: PrintSheetModel,
  columns: number[],
  cuts: number[],
): TableCell[][] {
  const grid: (TableCell | undefined)[][] = texts.map((row) =>
    row.map((text, position) => ({ text, position, colSpan: 1, rowSpan: 1 })),
  )
  const isPlain = (cell?: TableCell) => cell?.colSpan === 1 && cell.rowSpan === 1

  for (const { firstRow, firstColumn, lastRow, lastColumn } of merges) {
    const position = columns.indexOf(firstColumn)
    const colSpan = columns.filter((column) => column >= firstColumn && column <= lastColumn).length
    const rows = grid.slice(firstRow, lastRow + 1)
    if (hiddenCols[firstColumn] || !colSpan) continue
    // Of two merges that overlap only the first counts.
    if (!rows.every((row) => row.slice(position, position + colSpan).every(isPlain))) continue

    let anchor: TableCell | undefined
    for (const [index, row] of rows.entries()) {
      row.fill(undefined, position, position + colSpan)
      if (anchor && !cuts.includes(firstRow + index)) anchor.rowSpan++
      else {
        anchor = { text: anchor ? '' : texts[firstRow][position], position, colSpan, rowSpan: 1 }
        row[position] = anchor
      }
    }
  }
  return grid.map((row) => row.filter((cell) => cell !== undefined))
}

/** Of the longest line, in widths of a Chinese character. */
export function textWidth(text: string, narrow = NARROW.generous): number {
  let widest = 0
  for (const line of text.split(/\r\n?|\n/)) {
    let width = 0
    for (const character of line) width += character > '\xff' ? 1 : narrow
    widest = Math.max(widest, width)
  }
  return widest
}
