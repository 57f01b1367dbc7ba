import { type LaterRequest, request } from './request.ts'

export const syncRequests = {
  getUnifiedSyncStatus: request<LaterRequest>('sync:get-status', {
    module: 'core',
    action: 'sync.get-status',
    permission: 'core.read',
    sensitiveLevel: 'internal',
  }),
  createUnifiedSyncInitialPackage: request<LaterRequest>('sync:create-initial-package', {
    module: 'core',
    action: 'sync.create-initial-package',
    permission: 'system.admin',
    audit: true,
    sensitiveLevel: 'restricted',
  }),
  importUnifiedSyncInitialPackage: request<LaterRequest>('sync:import-initial-package', {
    module: 'core',
    action: 'sync.import-initial-package',
    permission: 'system.admin',
    audit: true,
    sensitiveLevel: 'restricted',
  }),
  chooseUnifiedSyncMedia: request<LaterRequest>('sync:choose-media', {
    module: 'core',
    action: 'sync.choose-media',
    permission: 'core.write',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  runUnifiedSync: request<LaterRequest>('sync:run', {
    module: 'core',
    action: 'sync.run',
    permission: 'core.write',
    audit: true,
    sensitiveLevel: 'restricted',
  }),
  getAutoSyncSettings: request<LaterRequest>('sync:get-auto-settings', {
    module: 'core',
    action: 'sync.get-auto-settings',
    permission: 'core.read',
    sensitiveLevel: 'internal',
  }),
  setAutoSyncSettings: request<LaterRequest>('sync:set-auto-settings', {
    module: 'core',
    action: 'sync.set-auto-settings',
    permission: 'core.write',
    audit: true,
    sensitiveLevel: 'internal',
  }),
  resetUnifiedSync: request<LaterRequest>('sync:reset', {
    module: 'core',
    action: 'sync.reset',
    permission: 'system.admin',
    audit: true,
    sensitiveLevel: 'restricted',
  }),
  listUnifiedSyncConflicts: request<LaterRequest>('sync:list-conflicts', {
    module: 'core',
    action: 'sync.list-conflicts',
    permission: 'core.read',
    sensitiveLevel: 'sensitive',
  }),
  resolveUnifiedSyncConflict: request<LaterRequest>('sync:resolve-conflict', {
    module: 'core',
    action: 'sync.resolve-conflict',
    permission: 'system.admin',
    audit: true,
    sensitiveLevel: 'restricted',
  }),
}
