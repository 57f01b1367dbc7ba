import { toTrimmedText } from './text.ts'

/** They may stand before the first number. */
const LEADS_COLUMN_NUMBERS = /^([甲乙丙丁戊]|[栏列][次号])$/

/** The letters of a sheet's column: 0 is A, 28 is AC. */
export function columnLetter(index: number): string {
  const last = String.fromCharCode(65 + (index % 26))
  return index < 26 ? last : columnLetter(Math.floor(index / 26) - 1) + last
}

export function columnIndex(letters: string): number {
  return [...letters].reduce((count, letter) => count * 26 + letter.charCodeAt(0) - 64, 0) - 1
}

/** Below its header a form may number its columns: 1, 2, 3 …, also as 甲, 乙, ①, (2) or 5=3+4. */
export function isRowOfColumnNumbers(cells: readonly unknown[]): boolean {
  const texts = cells.map((cell) => toTrimmedText(cell).normalize('NFKC')).filter(Boolean)
  const numbers = texts
    .slice(texts.findIndex((text) => !LEADS_COLUMN_NUMBERS.test(text)))
    .map((text) => Number(text.match(/^\D?(\d+)/)?.[1]))
  return numbers.length > 2 && numbers.every((number, place) => number === place + 1)
}
