import { columnIndex, columnLetter } from '../../shared/columns.ts'
import { shiftFormula } from './formulas.ts'
import {
  attributeOf,
  escapeXml,
  findElements,
  replaceElements,
  unescapeXml,
  withAttributes,
  withContent,
  type XmlElement,
} from './xml.ts'

/** Both count from 0 at A1. */
interface Place {
  row: number
  column: number
}

export type CellEdit = Place &
  (
    | { /** Takes the place of whatever the cell holds, shown as 0.00. */ amount: number }
    | { /** Moves the saved result of a formula; a typed number stays. */ resultChange: number }
    | { /** Changes only the format, to 0.00. */ showsCents: true }
  )

type Cell = XmlElement & Place

/** `amountStyleId` turns a cell's style into the one with two decimals. */
export function editCells(
  sheet: string,
  edits: readonly CellEdit[],
  amountStyleId: (styleId: number) => number,
): string {
  const overwritten = edits.filter((edit) => 'amount' in edit)
  const editsByAddress = new Map(edits.map((edit) => [addressOf(edit), edit]))
  const freed = freeFormulas(addMissingCells(sheet, overwritten), overwritten)
  return replaceCells(freed, (cell) => {
    const edit = editsByAddress.get(addressOf(cell))
    if (!edit) return cell.xml
    if ('resultChange' in edit) return withMovedResult(cell, edit.resultChange)
    const s = amountStyleId(Number(attributeOf(cell.xml, 's') ?? 0))
    if ('showsCents' in edit) return withAttributes(cell.xml, { s })
    const plain = withAttributes(cell.xml, { s, t: undefined, cm: undefined, vm: undefined })
    return withContent(plain, `<${cell.prefix}v>${edit.amount}</${cell.prefix}v>`)
  })
}

function withMovedResult({ xml, content }: Cell, change: number) {
  const holdsNumber = (attributeOf(xml, 't') ?? 'n') === 'n'
  if (!holdsNumber || !findElements(content, 'f').length) return xml
  return replaceElements(xml, 'v', (result) =>
    withContent(result.xml, String(Number((Number(result.content) + change).toFixed(8)))),
  )
}

/** An empty cell may have no element; it then looks like its row or its column. */
function addMissingCells(sheet: string, places: readonly Place[]) {
  const placesByRow = Map.groupBy(places, ({ row }) => row)
  const columns = findElements(sheet, 'col').map(({ xml }) => xml)
  return replaceRows(sheet, ({ xml, prefix, content }, row) => {
    let cells = content
    for (const place of placesByRow.get(row) ?? []) {
      const present = cellsOf(cells, row)
      if (present.some(({ column }) => column === place.column)) continue
      const s = attributeOf(xml, 's') ?? columnStyleId(columns, place.column)
      const cell = withAttributes(`<${prefix}c/>`, { r: addressOf(place), s })
      const next = present.find(({ column }) => column > place.column)
      cells = next ? cells.replace(next.xml, `${cell}$&`) : cells + cell
    }
    return cells === content ? xml : withAttributes(withContent(xml, cells), { spans: undefined })
  })
}

function columnStyleId(columns: readonly string[], column: number) {
  const range = columns.find(
    (xml) =>
      Number(attributeOf(xml, 'min')) <= column + 1 && column < Number(attributeOf(xml, 'max')),
  )
  return range && attributeOf(range, 'style')
}

/**
 * A formula that was filled down stands only in its first cell. Where that one is overwritten, each
 * of the others gets the formula for itself.
 */
function freeFormulas(sheet: string, overwritten: readonly Place[]) {
  const addresses = new Set(overwritten.map(addressOf))
  const origins = new Map<string | undefined, Place & { formula: string }>()
  return replaceCells(sheet, (cell) =>
    replaceElements(cell.xml, 'f', ({ xml, prefix, content }) => {
      const kind = attributeOf(xml, 't')
      if (kind === 'array') assertOutsideArray(attributeOf(xml, 'ref') ?? '', overwritten)
      if (kind !== 'shared') return xml
      const group = attributeOf(xml, 'si')
      if (content && addresses.has(addressOf(cell)))
        origins.set(group, { ...cell, formula: unescapeXml(content) })
      const origin = origins.get(group)
      if (!origin) return xml
      const own = shiftFormula(origin.formula, cell.row - origin.row, cell.column - origin.column)
      return `<${prefix}f>${escapeXml(own)}</${prefix}f>`
    }),
  )
}

/** Excel itself refuses to change a part of an array. */
function assertOutsideArray(range: string, places: readonly Place[]) {
  const [first, last] = range.split(':').map(placeOf)
  if (!last) return
  const inside = places.find(
    ({ row, column }) =>
      first.row <= row && row <= last.row && first.column <= column && column <= last.column,
  )
  if (inside) throw new Error(`${addressOf(inside)} 属于数组公式 ${range}，不能单独改写`)
}

/** A row or a cell that does not name its place follows the one before it. */
function replaceRows(sheet: string, replacement: (element: XmlElement, row: number) => string) {
  let rowNumber = 0
  return replaceElements(sheet, 'sheetData', (data) =>
    replaceElements(data.xml, 'row', (element) => {
      rowNumber = Number(attributeOf(element.xml, 'r') ?? rowNumber + 1)
      return replacement(element, rowNumber - 1)
    }),
  )
}

function replaceCells(sheet: string, replacement: (cell: Cell) => string) {
  return replaceRows(sheet, ({ xml }, row) => {
    const locate = cellLocator(row)
    return replaceElements(xml, 'c', (element) => replacement(locate(element)))
  })
}

function cellsOf(rowContent: string, row: number): Cell[] {
  return findElements(rowContent, 'c').map(cellLocator(row))
}

function cellLocator(row: number) {
  let column = -1
  return (element: XmlElement): Cell => {
    const address = attributeOf(element.xml, 'r')
    column = address ? placeOf(address).column : column + 1
    return { ...element, row, column }
  }
}

function placeOf(address: string): Place {
  return {
    row: Number(address.replace(/\D/g, '')) - 1,
    column: columnIndex(address.replace(/\d/g, '')),
  }
}

function addressOf({ row, column }: Place) {
  return `${columnLetter(column)}${row + 1}`
}
