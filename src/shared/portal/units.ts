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

/** The same, a code in front aside. */
export function unitNamesAgree(first: string, second: string): boolean {
  const [a, b] = [first, second].map((name) => withoutBlanks(name).replace(/^\d{3,}/, ''))
  return namesOverlap(a, b)
}

/** Only those that carry the unit's code; names decide where none does. */
export function rowsOfUnit<Row>(
  rows: readonly Row[],
  carriesCode: (row: Row) => boolean,
  hasName: (row: Row) => boolean,
): Row[] {
  const byCode = rows.filter(carriesCode)
  return byCode.length ? byCode : rows.filter(hasName)
}
