/**
 * Two PCs that save the same school-hired month give their versions the same number, and no page
 * deletes a version. The way out is to remove everybody from the month on one PC, whose own
 * versions then make room. That is captured: the other PC fails on them until they are gone.
 */

import { distinct } from '../../../shared/lists.ts'
import { formatPeriodZh } from '../../../shared/periods.ts'
import type { RecordChange } from '../../../shared/sync/changes.ts'
import type { Connection } from '../../app/database/index.ts'
import {
  listTemporaryPayrollPeriodVersions,
  type TemporaryPayrollPeriodRow as Version,
} from '../../temp-payroll/ledger/index.ts'

const PERIODS = 'temporary_payroll_periods'

/** By a version's identity: the manual run in which it was first found in the way. */
const reportedInRun = new Map<string, number>()

/**
 * For a package: from the version on whose number it brings another one. A month may also have been
 * emptied for its own sake, so it gives way only in a manual run after one that told of the rival.
 */
export function removeEmptiedRivalVersions(
  db: Connection,
  changes: readonly RecordChange[],
  manualRunId: number | undefined,
) {
  const collisions = changes.map((change) =>
    listVersionsInTheWay(
      db,
      change,
      (own, incoming) =>
        own.import_version === incoming.import_version && own.sync_uid !== change.syncUid,
    ),
  )
  const unreported = collisions.filter(([rival]) => rival && !wasReported(rival, manualRunId))
  const months = distinct(unreported.filter(endsEmptied).map(([rival]) => formatPeriodZh(rival)))
  if (months.length)
    throw new Error(
      `本机清空了${months.join('、')}的校聘工资，而对方同时保存了该月，本包未写入。如以对方为准，请再手动执行「同步数据」，本机该月尚未同步的版本和报表随之作废；如要保留清空，请先在对方电脑上移除该月全部人员，并在那台上同步。`,
    )
  removeVersions(db, collisions.filter(endsEmptied).flat())
}

/** For a decision that makes an earlier version the current one again: those that followed it. */
export function removeEmptiedLaterVersions(db: Connection, change: RecordChange) {
  const later = listVersionsInTheWay(
    db,
    change,
    (own, incoming) => incoming.is_current === 1 && own.import_version > incoming.import_version,
  )
  if (endsEmptied(later)) removeVersions(db, later)
}

/** The first own version that is in the way of the change, and all that followed it. */
function listVersionsInTheWay(
  db: Connection,
  { tableName, payload }: RecordChange,
  isInTheWay: (own: Version, incoming: Version) => boolean,
): Version[] {
  if (tableName !== PERIODS || !payload) return []
  const incoming = payload.values as Version
  const versions = listTemporaryPayrollPeriodVersions(db, incoming.unit_key, incoming)
  const first = versions.findIndex((own) => isInTheWay(own, incoming))
  return first < 0 ? [] : versions.slice(first)
}

/** Notes this run if it is the first: the package is about to fail, and its warning will say why. */
function wasReported({ sync_uid }: Version, manualRunId: number | undefined): boolean {
  if (manualRunId === undefined) return false
  return reportedInRun.getOrInsert(String(sync_uid), manualRunId) !== manualRunId
}

/** An empty version that is itself in the way is an edit like any other, not the way out. */
function endsEmptied([, ...following]: readonly Version[]): boolean {
  return following.at(-1)?.row_count === 0
}

function removeVersions(db: Connection, versions: readonly Version[]) {
  for (const { id } of versions) db.run(`DELETE FROM ${PERIODS} WHERE id = ?`, [id])
}
