import type { MonthlyPayrollWorkflowInput } from '../payroll/input.ts'
import type { SourceFileVersion, SourcePeriodInspection } from '../payroll/sources.ts'
import { type LaterRequest, request } from './request.ts'

export const payrollSourcesRequests = {
  listHistorySalaryPeriods: request<LaterRequest>('history-salary:list-periods', {
    module: 'payroll',
    permission: 'payroll.view',
    sensitiveLevel: 'sensitive',
  }),
  getHistorySalaryRecordRaw: request<LaterRequest>('history-salary:get-record-raw', {
    module: 'payroll',
    permission: 'payroll.view',
    sensitiveLevel: 'sensitive',
  }),
  queryHistorySalaryRecords: request<LaterRequest>('history-salary:query-records', {
    module: 'payroll',
    permission: 'payroll.view',
    sensitiveLevel: 'sensitive',
  }),
  syncMissingHistorySalary: request<LaterRequest>('history-salary:sync-missing', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  importHistorySalaryFiles: request<LaterRequest>('history-salary:import-files', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  resyncHistorySalaryPeriod: request<LaterRequest>('history-salary:resync-period', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  clearAllHistorySalary: request<LaterRequest>('history-salary:clear-all', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  inspectMonthlyPayrollSourcePeriods: request<
    (input?: MonthlyPayrollWorkflowInput) => SourcePeriodInspection
  >('monthly-payroll:inspect-source-periods', {
    module: 'payroll',
    permission: 'payroll.view',
    sensitiveLevel: 'sensitive',
  }),
  listMonthlyPayrollSourceVersions: request<(year: number, month: number) => SourceFileVersion[]>(
    'monthly-payroll:list-source-versions',
    {
      module: 'payroll',
      permission: 'payroll.edit',
      audit: true,
      sensitiveLevel: 'sensitive',
    },
  ),
  setMonthlyPayrollSourceVersionCurrent: request<(id: number) => SourceFileVersion>(
    'monthly-payroll:set-source-version-current',
    { module: 'payroll', permission: 'payroll.edit', audit: true, sensitiveLevel: 'sensitive' },
  ),
  generatePerformancePayrollFromHistory: request<LaterRequest>(
    'performance-payroll:generate-from-history',
    { module: 'payroll', permission: 'payroll.edit', audit: true, sensitiveLevel: 'sensitive' },
  ),
}
