import { type LaterRequest, request } from './request.ts'

export const reportsRequests = {
  listPivotConfigs: request<LaterRequest>('pivot:list-configs', {
    module: 'core',
    permission: 'core.read',
    sensitiveLevel: 'internal',
  }),
  getPivotConfig: request<LaterRequest>('pivot:get-config', {
    module: 'core',
    permission: 'core.read',
    sensitiveLevel: 'internal',
  }),
  savePivotConfig: request<LaterRequest>('pivot:save-config', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  deletePivotConfig: request<LaterRequest>('pivot:delete-config', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  runPivot: request<LaterRequest>('pivot:run', {
    module: 'core',
    permission: 'core.read',
    sensitiveLevel: 'internal',
  }),
  exportPivot: request<LaterRequest>('pivot:export', {
    module: 'payroll',
    permission: 'payroll.export',
    audit: true,
    sensitiveLevel: 'restricted',
  }),
  listStatReports: request<LaterRequest>('stat-report:list', {
    module: 'core',
    permission: 'core.read',
    sensitiveLevel: 'internal',
  }),
  runStatReport: request<LaterRequest>('stat-report:run', {
    module: 'core',
    permission: 'core.read',
    sensitiveLevel: 'internal',
  }),
  exportStatReport: request<LaterRequest>('stat-report:export', {
    module: 'payroll',
    permission: 'payroll.export',
    audit: true,
    sensitiveLevel: 'restricted',
  }),
  drillStatReport: request<LaterRequest>('stat-report:drill', {
    module: 'core',
    permission: 'core.read',
    sensitiveLevel: 'internal',
  }),
}
