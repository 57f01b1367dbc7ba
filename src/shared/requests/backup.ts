import { type LaterRequest, request } from './request.ts'

export const backupRequests = {
  listFullBackups: request<LaterRequest>('backup:list-full', {
    module: 'core',
    permission: 'core.read',
    sensitiveLevel: 'internal',
  }),
  createFullBackup: request<LaterRequest>('backup:create-full', {
    module: 'core',
    action: 'backup.create-full',
    permission: 'core.backup',
    audit: true,
    sensitiveLevel: 'restricted',
  }),
  restoreFullBackup: request<LaterRequest>('backup:restore-full', {
    module: 'core',
    action: 'backup.restore-full',
    permission: 'system.admin',
    audit: true,
    sensitiveLevel: 'restricted',
  }),
}
