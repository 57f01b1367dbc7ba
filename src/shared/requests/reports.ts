/*
 * Describes the requests for pivot tables and statistical reports. A pivot is run or exported from
 * a whole configuration, while a statistical report is run by its id and exported from the result
 * that run gave back. Listing, reading, running and drilling ask for `core.read` without an audit;
 * saving, deleting and exporting belong to the payroll module, ask for a payroll permission and
 * are audited.
 */
import type { PivotConfig, PivotConfigSummary, PivotResult } from '../reports/pivot.ts'
import type {
  ReportExportResult,
  StatDrillResult,
  StatFilterCondition,
  StatReportDefinition,
  StatReportResult,
} from '../reports/statistics.ts'
import { request } from './request.ts'

/**
 * `runPivot` and `exportPivot` take the configuration itself, so the types do not require it to be
 * saved first. Two answers may be `undefined` and need a check: `getPivotConfig` and
 * `exportPivot`. `exportStatReport` has no such case in its type.
 */
export const reportsRequests = {
  listPivotConfigs: request<() => PivotConfigSummary[]>('pivot:list-configs', {
    module: 'core',
    permission: 'core.read',
    sensitiveLevel: 'internal',
  }),
  getPivotConfig: request<(id: number) => PivotConfig | undefined>('pivot:get-config', {
    module: 'core',
    permission: 'core.read',
    sensitiveLevel: 'internal',
  }),
  savePivotConfig: request<(config: PivotConfig) => PivotConfig>('pivot:save-config', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  deletePivotConfig: request<(id: number) => void>('pivot:delete-config', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  runPivot: request<(config: PivotConfig) => PivotResult>('pivot:run', {
    module: 'core',
    permission: 'core.read',
    sensitiveLevel: 'internal',
  }),
  exportPivot: request<
    (config: PivotConfig, defaultName: string) => ReportExportResult | undefined
  >('pivot:export', {
    module: 'payroll',
    permission: 'payroll.export',
    audit: true,
    sensitiveLevel: 'restricted',
  }),
  listStatReports: request<() => readonly StatReportDefinition[]>('stat-report:list', {
    module: 'core',
    permission: 'core.read',
    sensitiveLevel: 'internal',
  }),
  runStatReport: request<(id: string) => StatReportResult>('stat-report:run', {
    module: 'core',
    permission: 'core.read',
    sensitiveLevel: 'internal',
  }),
  exportStatReport: request<(result: StatReportResult) => ReportExportResult>(
    'stat-report:export',
    {
      module: 'payroll',
      permission: 'payroll.export',
      audit: true,
      sensitiveLevel: 'restricted',
    },
  ),
  drillStatReport: request<
    (
      conditions: StatFilterCondition[],
      description: string,
      columnKey?: string,
      columnLabel?: string,
    ) => StatDrillResult
  >('stat-report:drill', {
    module: 'core',
    permission: 'core.read',
    sensitiveLevel: 'internal',
  }),
}
