/** Who a row is: by identity number, and only without one by name. */

import { normalizeNameKey } from '../identity.ts'
import {
  amountOf,
  copyLedgerRow,
  highestRowIndex,
  setAmount,
  TEMPORARY_AMOUNT_AND_BASE_FIELDS,
  TEMPORARY_TEXT_KEYS,
} from './fields.ts'
import { COVERAGE_KEYS } from './insurance-kinds.ts'
import type { TemporaryRowContent } from './row.ts'

type Person = Pick<TemporaryRowContent, 'name' | 'idCard'>

export interface TemporaryOverlap {
  /** The identity number, or the name where there is none. */
  label: string
  byName: boolean
}

/** Of a row with neither name nor number. */
const NOBODY = 'name:'

/**
 * The prefixes keep a name from equalling a number. A number made only of blanks counts as none.
 */
export function temporaryPersonKey({ name, idCard }: Person): { key: string; byName: boolean } {
  const byName = !idCard.trim()
  return { key: byName ? `name:${normalizeNameKey(name)}` : `id:${idCard.trim()}`, byName }
}

export function countTemporaryPeople(rows: readonly Person[]): number {
  return distinctPeople(rows).length
}

export function findDuplicateTemporaryPersons(rows: readonly Person[]): TemporaryOverlap[] {
  const seen = new Set<string>()
  const repeated = rows.filter((row) => {
    const { key } = temporaryPersonKey(row)
    // Set.add returns the set, which is truthy, so the first row of a person is remembered and
    // left out, and later ones stay. Three rows of one person give two here and a single entry in
    // the result.
    return seen.has(key) || !seen.add(key)
  })
  return distinctPeople(repeated)
}

export function findTemporaryRowsOverlappingActiveStaff(
  rows: readonly Person[],
  activeIdCards: ReadonlySet<string>,
  activeNameKeys: ReadonlySet<string>,
): TemporaryOverlap[] {
  // Names are normalized before the lookup but numbers only trimmed, so activeIdCards must hold
  // trimmed numbers.
  return distinctPeople(rows).filter(({ label, byName }) =>
    byName ? activeNameKeys.has(normalizeNameKey(label)) : activeIdCards.has(label),
  )
}

/** What the import does not state stays; people it does not mention come back as the same objects. */
export function mergeImportedTemporaryRows(
  existing: readonly TemporaryRowContent[],
  imported: readonly TemporaryRowContent[],
): TemporaryRowContent[] {
  const merged = [...existing]
  const placesByKey = Map.groupBy(
    [...existing.keys()],
    (at) => temporaryPersonKey(existing[at]).key,
  )
  const namesakes = Map.groupBy([...existing, ...imported], ({ name }) => normalizeNameKey(name))
  // True when rows of one name, from either list, include some with a number and some without.
  // Their keys differ, so they would pass for two people; the import stops instead. Namesakes who
  // all have numbers get through.
  const lacksNumberOfNamesake = ({ name, idCard }: Person) =>
    namesakes.get(normalizeNameKey(name))?.some((other) => !other.idCard !== !idCard)
  const seen = new Set<string>()
  let lastIndex = highestRowIndex(existing)
  for (const row of imported) {
    const { key } = temporaryPersonKey(row)
    if (seen.has(key)) throw new Error(`导入人员身份重复：${row.name}`)
    seen.add(key)
    const places = placesByKey.get(key) ?? []
    // Two earlier rows with the same key leave open which one to update.
    if (places.length > 1 || lacksNumberOfNamesake(row))
      throw new Error(`人员身份不明确：${row.name}，请补齐证件并核实重名后重新预览`)
    // An updated person keeps place and row index; new ones are appended with the next index, so
    // with 2 and 5 in use the first gets 6.
    if (places.length) merged[places[0]] = updatedBy(existing[places[0]], row)
    else merged.push({ ...copyLedgerRow(row), rowIndex: ++lastIndex })
  }
  return merged
}

/**
 * Blank texts and nulls in the import leave the earlier value, whereas 0 and false are statements
 * and replace it. An import therefore cannot clear a field.
 */
function updatedBy(existing: TemporaryRowContent, imported: TemporaryRowContent) {
  const row = copyLedgerRow(existing)
  for (const key of TEMPORARY_TEXT_KEYS) row[key] = imported[key].trim() || row[key]
  for (const field of TEMPORARY_AMOUNT_AND_BASE_FIELDS)
    setAmount(row, field, amountOf(imported, field) ?? amountOf(row, field))
  for (const key of COVERAGE_KEYS) row.coverage[key] = imported.coverage[key] ?? row.coverage[key]
  row.preTaxNetPay = imported.preTaxNetPay ?? row.preTaxNetPay
  row.netHousingIncluded = imported.netHousingIncluded ?? row.netHousingIncluded
  return row
}

function distinctPeople(rows: readonly Person[]): TemporaryOverlap[] {
  const people = new Map<string, TemporaryOverlap>()
  for (const row of rows) {
    const { key, byName } = temporaryPersonKey(row)
    // Rows with neither name nor number are skipped, so they count neither as people nor as
    // duplicates of each other. For a repeated key the last label wins, at the place of the first.
    if (key !== NOBODY) people.set(key, { label: (byName ? row.name : row.idCard).trim(), byName })
  }
  return [...people.values()]
}
