import { type LaterRequest, request } from './request.ts'

export const payrollRunsRequests = {
  prepareMonthlyPayrollSalaryPush: request<LaterRequest>('monthly-payroll:prepare-salary-push', {
    module: 'payroll',
    permission: 'payroll.submit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  recordMonthlyPayrollPushFileResult: request<LaterRequest>(
    'monthly-payroll:record-push-file-result',
    { module: 'payroll', permission: 'payroll.submit', audit: true, sensitiveLevel: 'internal' },
  ),
  listMonthlyPayrollRuns: request<LaterRequest>('monthly-payroll:list-runs', {
    module: 'payroll',
    permission: 'payroll.view',
    sensitiveLevel: 'sensitive',
  }),
  updateMonthlyPayrollPushStatus: request<LaterRequest>('monthly-payroll:update-push-status', {
    module: 'payroll',
    permission: 'payroll.submit',
    audit: true,
    sensitiveLevel: 'internal',
  }),
  updateMonthlyPayrollReviewStatus: request<LaterRequest>('monthly-payroll:update-review-status', {
    module: 'payroll',
    permission: 'payroll.submit',
    audit: true,
    sensitiveLevel: 'internal',
  }),
  assertMonthlyPayrollRunPushable: request<LaterRequest>('monthly-payroll:assert-pushable', {
    module: 'payroll',
    permission: 'payroll.view',
    sensitiveLevel: 'sensitive',
  }),
  deleteMonthlyPayrollRun: request<LaterRequest>('monthly-payroll:delete-run', {
    module: 'payroll',
    permission: 'payroll.manage',
    audit: true,
    sensitiveLevel: 'internal',
  }),
  archiveMonthlyPayrollRun: request<LaterRequest>('monthly-payroll:archive-run', {
    module: 'payroll',
    permission: 'payroll.manage',
    audit: true,
    sensitiveLevel: 'internal',
  }),
  cancelMonthlyPayrollMonthClose: request<LaterRequest>('monthly-payroll:cancel-month-close', {
    module: 'payroll',
    permission: 'payroll.manage',
    audit: true,
    sensitiveLevel: 'internal',
  }),
  getMonthlyPayrollRunReport: request<LaterRequest>('monthly-payroll:get-run-report', {
    module: 'payroll',
    permission: 'payroll.view',
    sensitiveLevel: 'sensitive',
  }),
  exportMonthlyPayrollImportFiles: request<LaterRequest>('monthly-payroll:export-import-files', {
    module: 'payroll',
    permission: 'payroll.export',
    audit: true,
    sensitiveLevel: 'internal',
  }),
}
