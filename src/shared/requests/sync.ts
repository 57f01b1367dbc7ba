/*
 * Declares the requests that start, configure, reset and inspect data sync and settle its
 * conflicts. Permissions rise in three steps: looking asks for `core.read`; choosing media,
 * running a sync and changing the automatic settings ask for `core.write`; the initial packages, a
 * reset and resolving a conflict ask for `system.admin`. The last two steps are audited, the first
 * is not.
 */
import type { AutoSyncSettings } from '../sync/auto-sync.ts'
import type { SyncConflictChoice, SyncConflictView } from '../sync/conflicts.ts'
import type { InitialSyncResult, UnifiedSyncRunResult, UnifiedSyncStatus } from '../sync/status.ts'
import { request } from './request.ts'

/**
 * Each policy names its action with a dot, and `request` keeps a given action as it is. Without
 * that line the action of `sync:run` would be `sync:run` instead of `sync.run`, so channel and
 * action must be renamed separately. `setAutoSyncSettings` takes a partial change, or none, and
 * answers with full settings; having no `toArguments`, it passes an omitted change on as
 * `undefined`, which its handler must accept.
 */
export const syncRequests = {
  getUnifiedSyncStatus: request<() => UnifiedSyncStatus>('sync:get-status', {
    module: 'core',
    action: 'sync.get-status',
    permission: 'core.read',
    sensitiveLevel: 'internal',
  }),
  createUnifiedSyncInitialPackage: request<() => InitialSyncResult>('sync:create-initial-package', {
    module: 'core',
    action: 'sync.create-initial-package',
    permission: 'system.admin',
    audit: true,
    sensitiveLevel: 'restricted',
  }),
  importUnifiedSyncInitialPackage: request<() => InitialSyncResult>('sync:import-initial-package', {
    module: 'core',
    action: 'sync.import-initial-package',
    permission: 'system.admin',
    audit: true,
    sensitiveLevel: 'restricted',
  }),
  chooseUnifiedSyncMedia: request<() => UnifiedSyncStatus>('sync:choose-media', {
    module: 'core',
    action: 'sync.choose-media',
    permission: 'core.write',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  runUnifiedSync: request<() => UnifiedSyncRunResult>('sync:run', {
    module: 'core',
    action: 'sync.run',
    permission: 'core.write',
    audit: true,
    sensitiveLevel: 'restricted',
  }),
  getAutoSyncSettings: request<() => AutoSyncSettings>('sync:get-auto-settings', {
    module: 'core',
    action: 'sync.get-auto-settings',
    permission: 'core.read',
    sensitiveLevel: 'internal',
  }),
  setAutoSyncSettings: request<(changes?: Partial<AutoSyncSettings>) => AutoSyncSettings>(
    'sync:set-auto-settings',
    {
      module: 'core',
      action: 'sync.set-auto-settings',
      permission: 'core.write',
      audit: true,
      sensitiveLevel: 'internal',
    },
  ),
  resetUnifiedSync: request<() => UnifiedSyncStatus>('sync:reset', {
    module: 'core',
    action: 'sync.reset',
    permission: 'system.admin',
    audit: true,
    sensitiveLevel: 'restricted',
  }),
  listUnifiedSyncConflicts: request<() => SyncConflictView[]>('sync:list-conflicts', {
    module: 'core',
    action: 'sync.list-conflicts',
    permission: 'core.read',
    sensitiveLevel: 'sensitive',
  }),
  resolveUnifiedSyncConflict: request<
    (conflictId: number, choice: SyncConflictChoice) => UnifiedSyncStatus
  >('sync:resolve-conflict', {
    module: 'core',
    action: 'sync.resolve-conflict',
    permission: 'system.admin',
    audit: true,
    sensitiveLevel: 'restricted',
  }),
}
