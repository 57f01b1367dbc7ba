/** The matches by name that the user has confirmed. They never change a number in the tables. */

import { normalizeIdCardKey } from '../../../shared/identity.ts'
import {
  type IdentityAliases,
  resolveIdCard,
} from '../../../shared/payroll/tables/identity-review.ts'
import {
  groupCurrentRowsByPerson,
  type SalaryTableRowsCache,
} from '../../../shared/payroll/tables/salary-people.ts'
import type { IdentityReview } from '../../../shared/payroll/write-back/write-back.ts'
import { toTrimmedText } from '../../../shared/text.ts'
import { type Connection, getDatabaseSync } from '../../app/database/index.ts'
import { loadSalaryTable } from './tables.ts'

/** Of several aliases of one number the one confirmed last counts. */
export function loadIdentityAliases(worksheetName: string): IdentityAliases {
  // The ascending order matters: the map built below keeps the last row of each source number, so
  // the newest confirmation has to come last. The id settles rows that carry the same time.
  const rows = getDatabaseSync().all<{ source: string; target: string }>(
    `
    SELECT source_id_card AS source, target_id_card AS target
    FROM monthly_payroll_identity_aliases
    WHERE worksheet_name = ?
    ORDER BY updated_at, id`,
    [worksheetName],
  )
  // Both numbers are normalized on reading too, so lookups must use normalized keys. A pair with
  // an empty side is dropped.
  return new Map(
    rows
      .map(
        ({ source, target }) => [normalizeIdCardKey(source), normalizeIdCardKey(target)] as const,
      )
      .filter(([source, target]) => source && target),
  )
}

/** Answers how many were written. */
export function saveConfirmedIdentityAliases(
  db: Connection,
  reviews: readonly IdentityReview[],
): number {
  let count = 0
  for (const review of reviews) {
    const [source, target] = [review.sourceIdCard, review.targetIdCard].map(normalizeIdCardKey)
    // Skips a match that may not be confirmed, one with an empty number, and one that would point
    // a number at itself.
    if (!review.confirmable || !source || !target || source === target) continue
    const [sourceName, targetName] = [review.sourceName, review.targetName].map(toTrimmedText)
    // The conflict key includes the target, so one source can have rows for several targets.
    // Confirming an old pair again renews its time, which makes it the one that counts.
    db.run(
      `
      INSERT INTO monthly_payroll_identity_aliases
        (worksheet_name, source_name, source_id_card, target_name, target_id_card)
      VALUES (?, ?, ?, ?, ?)
      ON CONFLICT (worksheet_name, source_id_card, target_id_card) DO UPDATE
      SET source_name = excluded.source_name,
        target_name = excluded.target_name,
        updated_at = CURRENT_TIMESTAMP`,
      [review.worksheetName, sourceName, source, targetName, target],
    )
    // A renewed pair counts just like a new one.
    count++
  }
  return count
}

/** Gives the number under which 在职工资 has a person of the source files. */
export function buildActiveIdCardResolver(
  cache?: SalaryTableRowsCache,
): (idCard: string) => string {
  // People and aliases are read once, when the resolver is built. A resolver kept across a change
  // of the table goes on answering from the old state.
  const people = groupCurrentRowsByPerson(loadSalaryTable('在职工资', cache).rows)
  const idCards = new Set(people.map(({ idCard }) => idCard))
  const aliases = loadIdentityAliases('在职工资')
  // A number that resolves to nothing comes back exactly as it was passed in, not normalized.
  return (idCard) => resolveIdCard(normalizeIdCardKey(idCard), idCards, aliases) || idCard
}
