import { isWithoutData } from '../../../shared/columns.ts'
import { withoutBlanks } from '../../../shared/text.ts'
import { hasSameColumns, isHeaderRow } from './header.ts'
import { SETTLED } from './read-lines.ts'
import type { RegisterSheet, RowRange } from './sheet.ts'

/** Further down: tables that have other columns, and from their title on those already paid. */
export function furtherTablesOf({ sheet, headerRow, header }: RegisterSheet): RowRange[] {
  const { rows } = sheet
  const head = rows.slice(0, headerRow + 1)
  const hasData = (row: number) => !isWithoutData(rows[row], head)
  // Before the first bill stands how to fill the columns in.
  const firstBill = rows.findIndex(
    (cells, row) => /\d/.test(cells.join()) && row > headerRow && hasData(row),
  )
  if (firstBill < 0) return []
  const headers = [...rows.entries()].flatMap(([row, cells]) => {
    // One on the right of the register leaves its lines alone.
    const isBelow = row > firstBill && cells.findIndex(Boolean) < header.names.length
    return isBelow && isHeaderRow(cells) ? row : []
  })
  return headers.map((row, at) => {
    const endRow = headers[at + 1] ?? rows.length
    const above = rows.findLastIndex((_, index) => index < row && hasData(index))
    if (isTitleOfSettled(rows[above])) return { firstRow: above, endRow }
    const names = rows[row].map(withoutBlanks)
    // It only stands again on the next page.
    const isOwn = !hasData(row) || hasSameColumns(names, header.names)
    return { firstRow: row, endRow: isOwn ? row + 1 : endRow }
  })
}

/** 已经付清 or 仅供参考, but no footnote and no bill with such a remark. */
function isTitleOfSettled(cells: readonly (string | null)[]): boolean {
  const [title, ...others] = cells.filter(Boolean).map(withoutBlanks)
  return (
    !others.length &&
    !/^(备?注|说明)/.test(title) &&
    (SETTLED.test(title) || /备查|供参考/.test(title))
  )
}
