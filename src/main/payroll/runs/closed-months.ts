/** A month is closed once and for all, whichever PC did it and whatever the user has yet to decide. */

import { comparePeriods, type Period, samePeriod } from '../../../shared/periods.ts'
import type { StoredValues } from '../../../shared/sync/changes.ts'
import type { ContestedRecord } from '../../../shared/sync/packages.ts'
import { type Connection, getDatabaseSync } from '../../app/database/index.ts'
import { readRivalVersions } from '../../app/rival-versions.ts'
import { findPrevailingSalaryPeriod } from '../../worksheets/salary/index.ts'
import { findHistoryPeriod, isSealedSnapshot } from '../history/index.ts'

/** Whether the salary tables have left the month. */
export function isPayrollMonthOver(db: Connection, period: Period): boolean {
  const held = findPrevailingSalaryPeriod(db)
  if (held) return comparePeriods(held, period) > 0
  const history = findHistoryPeriod(db, period)
  return history !== undefined && isSealedSnapshot(history)
}

/**
 * By identity: the runs that the other PC has closed, though a sync conflict keeps them open here.
 * `contested` are versions that have just come.
 */
export function readRunsClosedElsewhere(
  db: Connection,
  contested: readonly ContestedRecord[] = [],
): Map<string, StoredValues & Period> {
  const rivals = readRivalVersions(db, 'monthly_payroll_runs')
  for (const { tableName, syncUid, values } of contested)
    if (tableName === 'monthly_payroll_runs') rivals.set(syncUid, values)
  const closed = ([...rivals] as [string, StoredValues & Period][]).filter(
    ([, run]) => run.archived_at && isPayrollMonthOver(db, run),
  )
  return new Map(closed)
}

export function isMonthlyPayrollMonthArchived(year: number, month: number): boolean {
  return listClosedMonths(getDatabaseSync()).some((closed) => samePeriod(closed, { year, month }))
}

export function listClosedMonths(db: Connection): Period[] {
  const sql = 'SELECT DISTINCT year, month FROM monthly_payroll_runs WHERE archived_at IS NOT NULL'
  return [...db.all<Period>(sql), ...readRunsClosedElsewhere(db).values()]
}

/**
 * Whether salary rows may stand outside the month only until a sync conflict is decided. The other PC alone
 * may list it, so the months themselves must tell: all in an earlier one that is open just await its close.
 */
export function mayAwaitMonthDecision(
  db: Connection,
  target: Period,
  held: readonly Period[],
): boolean {
  const sql = `SELECT 1 FROM sync_local_state WHERE key = 'pairing_status' AND value = 'paired'`
  if (!db.get(sql)) return false
  const closed = listClosedMonths(db)
  return held.some(
    (period) =>
      comparePeriods(period, target) > 0 ||
      !samePeriod(period, held[0]) ||
      closed.some((it) => samePeriod(it, period)),
  )
}
