import { withoutBlanks } from './text.ts'

/** They may stand before the first number. */
const LEADS_COLUMN_NUMBERS = /^([甲乙丙丁戊]|[栏列][次号])$/
/** 4-5 or =(4)-(5) in place of the number */
const ADDS_COLUMNS_UP = /^=?\(?\d+\)?([+-]\(?\d+\)?)+$/

/** The letters of a sheet's column: 0 is A, 28 is AC. */
export function columnLetter(index: number): string {
  const last = String.fromCharCode(65 + (index % 26))
  return index < 26 ? last : columnLetter(Math.floor(index / 26) - 1) + last
}

export function columnIndex(letters: string): number {
  return [...letters].reduce((count, letter) => count * 26 + letter.charCodeAt(0) - 64, 0) - 1
}

/**
 * Below its header a form may number its columns: 1, 2, 3 …, also as 甲, 乙, ①, (2) or 5=3+4. A number
 * is missing where a column has been deleted since.
 */
export function isRowOfColumnNumbers(cells: readonly unknown[]): boolean {
  let [count, last] = [0, 0]
  for (const cell of cells) {
    const text = withoutBlanks(cell).normalize('NFKC')
    if (!text || ADDS_COLUMNS_UP.test(text)) continue
    count++
    if (!last && LEADS_COLUMN_NUMBERS.test(text)) continue
    const number = Number(text.match(/^\D?(\d+)/)?.[1])
    if (!(number > last && number <= 2 * count)) return false
    last = number
  }
  return count > 2
}

/** An empty row, or more of the header: its columns' numbers, or a row of `head` on the next page. */
export function isWithoutData(
  cells: readonly unknown[],
  head: readonly (readonly unknown[])[],
): boolean {
  const isRepeated = head.some((row) =>
    cells.every((cell, at) => !cell || withoutBlanks(cell) === withoutBlanks(row[at])),
  )
  return isRepeated || isRowOfColumnNumbers(cells)
}
