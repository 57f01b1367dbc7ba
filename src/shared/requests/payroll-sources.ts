/*
 * Declares the requests for the data that payroll draws on: the salary history, the versions of a
 * month's source files, and the performance payroll generated from history. History is filled by
 * syncing, importing or resyncing, and those three share one result type, so a caller can treat
 * their outcome alike. It is then read by period, by query or by single record.
 */
import type {
  HistoryClearResult,
  HistoryPeriodSummary,
  HistorySalaryQuery,
  HistorySalaryRecordPage,
  HistorySyncResult,
} from '../payroll/history/history.ts'
import type {
  PerformancePayrollRequest,
  PerformancePayrollResult,
} from '../payroll/history/performance.ts'
import type { MonthlyPayrollWorkflowInput } from '../payroll/month/input.ts'
import type { SourceFileVersion, SourcePeriodInspection } from '../payroll/sources/sources.ts'
import type { Period } from '../periods.ts'
import { request } from './request.ts'

/**
 * `importHistorySalaryFiles` takes no paths, so the choice of files isn't the caller's to pass.
 * `resyncHistorySalaryPeriod` works on one given period, while `clearAllHistorySalary` takes no
 * argument and so can't be narrowed to a month. Reads need `payroll.view` and aren't audited,
 * except `listMonthlyPayrollSourceVersions`, which needs `payroll.edit` and is audited like the
 * request that makes a version current. The `monthly-payroll:` channel prefix is also used in
 * payroll-runs.ts and app.ts, so a new channel name has to be checked against those tables too, or
 * its policy would collide in `IPC_POLICIES`.
 */
export const payrollSourcesRequests = {
  listHistorySalaryPeriods: request<() => HistoryPeriodSummary[]>('history-salary:list-periods', {
    module: 'payroll',
    permission: 'payroll.view',
    sensitiveLevel: 'sensitive',
  }),
  getHistorySalaryRecordRaw: request<(recordId: number) => Record<string, unknown>>(
    'history-salary:get-record-raw',
    {
      module: 'payroll',
      permission: 'payroll.view',
      sensitiveLevel: 'sensitive',
    },
  ),
  queryHistorySalaryRecords: request<(query?: HistorySalaryQuery) => HistorySalaryRecordPage>(
    'history-salary:query-records',
    {
      module: 'payroll',
      permission: 'payroll.view',
      sensitiveLevel: 'sensitive',
    },
  ),
  syncMissingHistorySalary: request<() => HistorySyncResult>('history-salary:sync-missing', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  importHistorySalaryFiles: request<() => HistorySyncResult>('history-salary:import-files', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  resyncHistorySalaryPeriod: request<(period: Period) => HistorySyncResult>(
    'history-salary:resync-period',
    {
      module: 'payroll',
      permission: 'payroll.edit',
      audit: true,
      sensitiveLevel: 'sensitive',
    },
  ),
  clearAllHistorySalary: request<() => HistoryClearResult>('history-salary:clear-all', {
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
  generatePerformancePayrollFromHistory: request<
    (request: PerformancePayrollRequest) => PerformancePayrollResult
  >('performance-payroll:generate-from-history', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
}
