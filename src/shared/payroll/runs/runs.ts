import type { Period } from '../../periods.ts'
import type { DataSourceMode } from '../month/input.ts'
import type { PayrollReconciliation, PayrollReportSnapshot } from '../outputs/report.ts'
import type { PortalPushStatus, PushFileResult, SalaryReviewStatus } from './push.ts'

export const RUN_TOTALS = [
  'activeCount',
  'survivorCount',
  'retiredHousingCount',
  'salaryTotal',
  'withholdingTotal',
  'taxTotal',
  'actualPay',
  'activeActualPay',
  'survivorActualPay',
  'retiredHousingActualPay',
  'retiredHousing',
] as const

/** The head counts and amounts by which a run is listed. */
export type RunTotals = Record<(typeof RUN_TOTALS)[number], number>

/** The stored result of one generation of a month. */
export interface MonthlyPayrollRun extends Period, RunTotals {
  id: number
  unitFullName: string
  sourceSalaryPath: string | null
  sourceSocialPath: string | null
  sourceTaxPath: string | null
  insuranceImportPath: string | null
  voucherImportPath: string | null
  salaryImportPath: string | null
  payrollBackpayPath: string | null
  retiredSalaryImportPath: string | null
  retiredBackpayPath: string | null
  pushFileResults: PushFileResult[]
  reportFingerprint: string | null
  taxField: '补扣工资' | '当月个人所得税' | null
  dataSourceMode: DataSourceMode
  archivedAt: string | null
  archiveDir: string | null
  archiveManifest: string[]
  reportSnapshot: PayrollReportSnapshot | null
  /** Of the stored report, also where that is not read itself. */
  processScope: PayrollReportSnapshot['processScope'] | null
  isOutdated: boolean
  outdatedAt: string | null
  outdatedReason: string | null
  insurancePushStatus: PortalPushStatus
  voucherPushStatus: PortalPushStatus
  salaryPushStatus: PortalPushStatus
  insurancePushedAt: string | null
  voucherPushedAt: string | null
  salaryPushedAt: string | null
  salaryReviewStatus: SalaryReviewStatus
  salaryReviewedAt: string | null
  quotaMatchLocalSummary: unknown
  /** UTC, to the second, as the database writes it. */
  createdAt: string
  /** Only in lists and on open runs: a close of the month stopped after it had sealed the month. */
  canCancelIncompleteMonthClose?: boolean
}

/** A run as it is listed: of its snapshot only the review is read. */
export interface MonthlyPayrollRunListItem extends MonthlyPayrollRun {
  reconciliation: PayrollReconciliation | null
  hasReportSnapshot: boolean
}

/** Paths stay on the PC that made the run, so a missing one proves nothing elsewhere. */
export function lacksDeclaration(run: MonthlyPayrollRun): boolean {
  return !run.sourceSocialPath && run.processScope !== 'salary-social'
}

/** Why an open run can't be closed; nothing when it can. */
export function runCloseObstacle(run: MonthlyPayrollRun): string | undefined {
  if (run.isOutdated) return '报表已过期，请重新生成报表后再月结。'
  if (lacksDeclaration(run)) return '社保文件未补齐，当前只是工资阶段结果，不能月结。'
  if (!run.sourceSocialPath)
    return '报表是在另一台电脑上生成的，请到那台电脑上月结。要在本机月结，请先在本机点“工资报账”。'
  if (!run.insuranceImportPath)
    return '反月结后还没有重新生成导入文件，不能月结。请先点“工资报账”，再月结。'
}
