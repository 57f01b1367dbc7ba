import type { Connection } from '../database/index.ts'
import { OperationBusyError } from './operations.ts'

/** What a PC must still answer before its first full package has arrived. */
export const BASELINE_GUARD_EXEMPT_CHANNELS: ReadonlySet<string> = new Set([
  'auth:forget-login',
  'auth:get-session',
  'auth:login',
  'auth:logout',
  'app:get-version',
  'app:list-workflows',
  'app-log:append',
  'backup:create-full',
  'backup:list-full',
  'backup:restore-full',
  'sync:get-status',
  'sync:get-auto-settings',
  'sync:set-auto-settings',
  'sync:choose-media',
  'sync:import-initial-package',
  'sync:reset',
  'unit-settings:get',
  'unit-settings:lock-state',
])

export function assertBaselineComplete(db: Connection) {
  if (isFirstSyncBaselineIncomplete(db))
    throw new OperationBusyError(
      '首次同步尚未完成，业务数据不完整；请先继续导入完整同步包或恢复备份，暂不能查看、修改或生成业务数据',
    )
}

/** True on a PC that takes its data from the other one and has not received all of it yet. */
export function isFirstSyncBaselineIncomplete(db: Connection): boolean {
  const hasState = db.get(
    `SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = 'sync_local_state'`,
  )
  if (!hasState) return false

  const rows = db.all<{ key: string; value: string }>(`
    SELECT key, value
    FROM sync_local_state
    WHERE key IN ('baseline_role', 'baseline_status')`)
  const state = new Map(rows.map(({ key, value }) => [key, value]))
  return state.get('baseline_role') === 'receiver' && state.get('baseline_status') !== 'complete'
}
