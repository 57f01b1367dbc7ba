import { type BookType, type CellObject, utils, write } from '@e965/xlsx'

export type Cell = string | number | boolean | Date | null | CellObject

/** The bytes of a workbook with these sheets; dates and formats go in as cell objects. */
export function workbookBytes(
  sheets: Record<string, Cell[][]>,
  bookType: BookType = 'xlsx',
): Buffer {
  const book = utils.book_new()
  for (const [name, rows] of Object.entries(sheets))
    utils.book_append_sheet(book, utils.aoa_to_sheet(rows), name)
  return write(book, { type: 'buffer', bookType, compression: true })
}
