/** The one notice that stays: what the last sync has left to do. */

import { computed, reactive } from 'vue'
import type { AutoSyncResultEvent } from '../../shared/sync/auto-sync.ts'
import type { UnifiedSyncRunResult } from '../../shared/sync/status.ts'

/**
 * closeSyncNotice assigns these same arrays again, so failures and warnings must be replaced whole
 * and not pushed into.
 */
const NOTHING = { title: '', conflicts: 0, failures: [] as string[], warnings: [] as string[] }

const left = reactive({ ...NOTHING })

export const syncNotice = computed(() => {
  const { title, conflicts, failures, warnings } = left
  const problems = [
    ...(conflicts ? [`${conflicts} 条冲突，请打开「同步数据」处理`] : []),
    ...failures,
    ...warnings,
  ]
  // A title alone raises no notice.
  if (!problems.length) return undefined
  const kind = conflicts || failures.length ? 'error' : 'warning'
  return { kind, title, message: problems.join('；') } as const
})

export function noteAutoSync(result: AutoSyncResultEvent): void {
  const { ok, receivedChanges, conflicts, failedPackages, warnings, message } = result
  const title = receivedChanges ? `已自动同步，收到 ${receivedChanges} 条变更` : '自动同步需要处理'
  // Not ok, yet with neither conflicts nor failed packages to show for it: the message is then the
  // only explanation.
  const isBrokenOff = !ok && !conflicts && !failedPackages
  const failures = failedPackages ? [`${failedPackages} 个同步包未能导入`] : []
  // Leaves conflicts out of the assignment, so the count of the previous run survives.
  if (isBrokenOff) Object.assign(left, { title, failures: [message], warnings })
  else Object.assign(left, { title, conflicts, failures, warnings })
}

export function closeSyncNotice(): void {
  Object.assign(left, NOTHING)
}

/** The dialog tells of it, so only a notice that is there already changes. */
export function noteManualSync(run: UnifiedSyncRunResult): void {
  const conflicts = run.status.openConflicts
  // ok: true keeps the run from counting as broken off, so its conflict count is taken over even
  // when it is zero.
  if (syncNotice.value) noteAutoSync({ ...run, ok: true, conflicts, receivedChanges: 0 })
}

/** After a decision. */
export function noteOpenConflicts(count: number): void {
  // Corrects a count above zero but does not raise one from zero, so reading the status opens no
  // notice.
  if (left.conflicts) left.conflicts = count
}
