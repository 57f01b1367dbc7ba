/**
 * Two PCs that save the same school-hired month give their versions the same number, and no page
 * deletes a version. The way out is to remove everybody from the month on one PC, whose own
 * versions then make room. That is captured: the other PC fails on them until they are gone.
 */

import type { RecordChange } from '../../../shared/sync/changes.ts'
import type { Connection } from '../../app/database/index.ts'
import {
  listTemporaryPayrollPeriodVersions,
  type TemporaryPayrollPeriodRow as Version,
} from '../../temp-payroll/ledger/index.ts'

const PERIODS = 'temporary_payroll_periods'

/** For a package: from the version on whose number it brings another one. */
export function removeEmptiedRivalVersions(db: Connection, changes: readonly RecordChange[]) {
  for (const change of changes)
    removeEmptiedVersions(
      db,
      change,
      (own, incoming) =>
        own.import_version === incoming.import_version && own.sync_uid !== change.syncUid,
    )
}

/** For a decision that makes an earlier version the current one again: those that followed it. */
export function removeEmptiedLaterVersions(db: Connection, change: RecordChange) {
  removeEmptiedVersions(
    db,
    change,
    (own, incoming) => incoming.is_current === 1 && own.import_version > incoming.import_version,
  )
}

function removeEmptiedVersions(
  db: Connection,
  { tableName, payload }: RecordChange,
  isInTheWay: (own: Version, incoming: Version) => boolean,
) {
  if (tableName !== PERIODS || !payload) return
  const incoming = payload.values as Version
  const versions = listTemporaryPayrollPeriodVersions(db, incoming.unit_key, incoming)
  const first = versions.findIndex((own) => isInTheWay(own, incoming))
  // An empty version that is itself in the way is an edit like any other, not the way out.
  if (first < 0 || versions.slice(first + 1).at(-1)?.row_count !== 0) return
  for (const { id } of versions.slice(first)) db.run(`DELETE FROM ${PERIODS} WHERE id = ?`, [id])
}
