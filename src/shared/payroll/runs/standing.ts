import type { StoredValues } from '../../sync/changes.ts'

/** Whether a run is closed, and whether it still holds, as it is where neither is known. */
const OPEN = { archived_at: null, is_outdated: 0, outdated_at: null, outdated_reason: null }

/**
 * What one version of a run must take over from the other, where only one of them is closed. The later
 * one need not be right, for a close can be cancelled: the salary tables tell.
 */
export function joinRunStanding(
  kept: StoredValues,
  other: StoredValues,
  isMonthOver: boolean,
): StoredValues {
  const isClosed = Boolean(kept.archived_at)
  if (isClosed === isMonthOver || isClosed === Boolean(other.archived_at)) return {}
  return Object.fromEntries(
    Object.entries(OPEN).map(([column, value]) => [column, other[column] ?? value]),
  )
}
