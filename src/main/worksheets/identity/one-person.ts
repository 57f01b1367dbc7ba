import { normalizeIdCardKey } from '../../../shared/identity.ts'
import { quoteIdentifier } from '../../app/database/index.ts'

/*
 * Selects the rows of one person or, without a key, of everybody. A number may be written with
 * blanks and commas, so the pattern finds its characters in their order, wherever they stand, and
 * each row found is compared once more, as is every row with a character outside ASCII.
 */

export function mayNamePersonSql(idCardColumn: string): string {
  const idCard = quoteIdentifier(idCardColumn)
  return `(COALESCE(${idCard}, '') LIKE ? OR ${idCard} GLOB '*[^ -~]*')`
}

export function personPattern(personKey = ''): string {
  return `%${[...personKey].join('%')}%`
}

export function isPerson(idCard: unknown, personKey: string | undefined): boolean {
  return personKey === undefined || normalizeIdCardKey(idCard) === personKey
}
