import { withoutBlanks } from '../text.ts'

/** The unit as the settings name it. */
export interface TargetUnit {
  unitImportCode: string
  unitFullName: string
}

/** One contains the other, blanks aside. An empty name overlaps none. */
export function namesOverlap(first: string, second: string): boolean {
  const [a, b] = [first, second].map(withoutBlanks)
  return a !== '' && b !== '' && (a.includes(b) || b.includes(a))
}

/** Only those that carry the unit's code. Names decide where none does, the very name before a like one. */
export function rowsOfUnit<Row>(
  rows: readonly Row[],
  carriesCode: (row: Row) => boolean,
  nameOf: (row: Row) => string,
  unitName: string,
): Row[] {
  const byCode = rows.filter(carriesCode)
  if (byCode.length) return byCode
  const name = nameAlone(unitName)
  const byName = rows.filter((row) => namesOverlap(nameAlone(nameOf(row)), name))
  const exactly = byName.filter((row) => nameAlone(nameOf(row)) === name)
  return exactly.length ? exactly : byName
}

/** Without a code in front. */
function nameAlone(text: string): string {
  return withoutBlanks(text).replace(/^\d{3,}/, '')
}
