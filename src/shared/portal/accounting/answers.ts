/** Lists and months as the ledger's interfaces give them. */

import { isRecord } from '../../json.ts'
import { readNumber } from '../../numbers.ts'
import type { PortalRow } from '../fields.ts'

export function rowsOfAnswer(answer: unknown): PortalRow[] {
  const { rows, data, result } = membersOf(answer)
  const list = [rows, data, membersOf(data).data, result]
    .flatMap((place) => [place, membersOf(place).rows])
    .find(Array.isArray)
  return list?.filter(isRecord) ?? []
}

/** None of anything but a record. */
export function membersOf(value: unknown): PortalRow {
  return isRecord(value) ? value : {}
}

/** Of a month number, a date or a text like “3 月”; 0 when it names none. 13 is the year's closing. */
export function monthOf(value: unknown): number {
  const number = readNumber(value) ?? 0
  if (number >= 1 && number <= 13) return number
  const text = String(value ?? '')
  const found = text.match(/20\d\d[-/年](\d\d?)(?:[-/月]|$)/) ?? text.match(/(\d\d?)\s*月/)
  return Number(found?.[1] ?? 0)
}
