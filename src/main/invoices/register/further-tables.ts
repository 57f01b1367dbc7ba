import { isWithoutData } from '../../../shared/columns.ts'
import { withoutBlanks } from '../../../shared/text.ts'
import { hasSameColumns, isHeaderRow } from './header.ts'
import type { RegisterSheet } from './sheet.ts'

export interface RowRange {
  firstRow: number
  /** Behind the last one. */
  endRow: number
}

/** The tables below the register that have other columns, each from its header on. */
export function furtherTablesOf({ sheet, headerRow, header }: RegisterSheet): RowRange[] {
  const head = sheet.rows.slice(0, headerRow + 1)
  // Before the first bill stands how to fill the columns in.
  const firstBill = sheet.rows.findIndex((cells, row) => row > headerRow && /\d/.test(cells.join()))
  if (firstBill < 0) return []
  const headers = [...sheet.rows.entries()].flatMap(([row, cells]) => {
    // One on the right of the register leaves its lines alone.
    const isBelow = row > firstBill && cells.findIndex(Boolean) < header.names.length
    return isBelow && isHeaderRow(cells) ? row : []
  })
  return headers.map((firstRow, at) => {
    const names = sheet.rows[firstRow].map(withoutBlanks)
    // It only stands again on the next page.
    const isOwn = isWithoutData(names, head) || hasSameColumns(names, header.names)
    return { firstRow, endRow: isOwn ? firstRow + 1 : (headers[at + 1] ?? sheet.rows.length) }
  })
}
