/*
 * Declares the requests that take a monthly payroll run from its list entry through the push to
 * the portal and on to the closing of its month. Nearly all of them find their run by `runId`,
 * which a caller gets from the list of runs. Around a push, a caller can ask for preconditions,
 * remarks and advice, have the files prepared, and then record what became of them through the
 * file result and status requests. The permission follows the kind of step: viewing, submitting,
 * exporting, or managing for deletion and month closing.
 */
import type { MonthCloseResult } from '../payroll/month/month.ts'
import type { PayrollReportSnapshot } from '../payroll/outputs/report.ts'
import type {
  PortalPushStatus,
  PortalRecords,
  PushFileResult,
  PushPreconditionResult,
  PushTarget,
  SalaryReviewStatus,
} from '../payroll/runs/push.ts'
import type { PreparedSalaryPush } from '../payroll/runs/push-files.ts'
import type { RunImportFiles } from '../payroll/runs/run-files.ts'
import type { MonthlyPayrollRun, MonthlyPayrollRunListItem } from '../payroll/runs/runs.ts'
import type { Period } from '../periods.ts'
import { request } from './request.ts'

/**
 * The questions asked around a push change nothing by their signatures and carry no `audit`, while
 * preparing, recording, status changes, deletion, closing and export do.
 * `assertMonthlyPayrollRunPushable` returns a result despite its name, so a caller must read it
 * and not merely wait for an error. Several answers can be null, among them the advice, the
 * newer-sources text and the run report. A push file result may leave out `at`: the type removes
 * the required field and adds it back as optional. `archiveMonthlyPayrollRun` answers with a
 * `MonthCloseResult`, and its counterpart `cancelMonthlyPayrollMonthClose` also takes a run's id,
 * not a period.
 */
export const payrollRunsRequests = {
  prepareMonthlyPayrollSalaryPush: request<
    (runId: number, isBackpayUnwanted?: boolean) => PreparedSalaryPush
  >('monthly-payroll:prepare-salary-push', {
    module: 'payroll',
    permission: 'payroll.submit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  /** What no push will settle of the run's back pay, each a text to be shown. */
  listMonthlyPayrollBackpayRemarks: request<(runId: number) => string[]>(
    'monthly-payroll:list-backpay-remarks',
    {
      module: 'payroll',
      permission: 'payroll.submit',
      sensitiveLevel: 'sensitive',
    },
  ),
  /** Why the run must be made again before it is pushed: its files hold other amounts by now. */
  explainNewerMonthlyPayrollSources: request<(runId: number) => string | null>(
    'monthly-payroll:explain-newer-sources',
    {
      module: 'payroll',
      permission: 'payroll.submit',
      sensitiveLevel: 'sensitive',
    },
  ),
  /** What 全部推送 leaves to the clerk of the run's review. */
  adviseOnMonthlyPayrollReview: request<(runId: number) => string | null>(
    'monthly-payroll:advise-on-review',
    {
      module: 'payroll',
      permission: 'payroll.submit',
      sensitiveLevel: 'internal',
    },
  ),
  /** What must be deleted in the portal before the run's month is pushed again. */
  describeMonthlyPayrollPortalRecords: request<(runId: number) => PortalRecords>(
    'monthly-payroll:describe-portal-records',
    {
      module: 'payroll',
      permission: 'payroll.submit',
      sensitiveLevel: 'internal',
    },
  ),
  recordMonthlyPayrollPushFileResult: request<
    (runId: number, result: Omit<PushFileResult, 'at'> & { at?: string }) => string
  >('monthly-payroll:record-push-file-result', {
    module: 'payroll',
    permission: 'payroll.submit',
    audit: true,
    sensitiveLevel: 'internal',
  }),
  /** Without a month, those of all months. */
  listMonthlyPayrollRuns: request<(period?: Period) => MonthlyPayrollRunListItem[]>(
    'monthly-payroll:list-runs',
    {
      module: 'payroll',
      permission: 'payroll.view',
      sensitiveLevel: 'sensitive',
    },
  ),
  /** An earlier month that was never closed, and that can still be generated. */
  findMonthLeftOpen: request<() => Period | null>('monthly-payroll:find-month-left-open', {
    module: 'payroll',
    permission: 'payroll.view',
    sensitiveLevel: 'internal',
  }),
  updateMonthlyPayrollPushStatus: request<
    (runId: number, target: PushTarget, status: PortalPushStatus) => MonthlyPayrollRun
  >('monthly-payroll:update-push-status', {
    module: 'payroll',
    permission: 'payroll.submit',
    audit: true,
    sensitiveLevel: 'internal',
  }),
  updateMonthlyPayrollReviewStatus: request<
    (runId: number, status: SalaryReviewStatus) => MonthlyPayrollRun
  >('monthly-payroll:update-review-status', {
    module: 'payroll',
    permission: 'payroll.submit',
    audit: true,
    sensitiveLevel: 'internal',
  }),
  assertMonthlyPayrollRunPushable: request<(runId: number) => PushPreconditionResult>(
    'monthly-payroll:assert-pushable',
    {
      module: 'payroll',
      permission: 'payroll.view',
      sensitiveLevel: 'sensitive',
    },
  ),
  deleteMonthlyPayrollRun: request<(runId: number) => boolean>('monthly-payroll:delete-run', {
    module: 'payroll',
    permission: 'payroll.manage',
    audit: true,
    sensitiveLevel: 'internal',
  }),
  archiveMonthlyPayrollRun: request<(runId: number) => MonthCloseResult>(
    'monthly-payroll:archive-run',
    {
      module: 'payroll',
      permission: 'payroll.manage',
      audit: true,
      sensitiveLevel: 'internal',
    },
  ),
  cancelMonthlyPayrollMonthClose: request<(runId: number) => MonthlyPayrollRun>(
    'monthly-payroll:cancel-month-close',
    {
      module: 'payroll',
      permission: 'payroll.manage',
      audit: true,
      sensitiveLevel: 'internal',
    },
  ),
  getMonthlyPayrollRunReport: request<(runId: number) => PayrollReportSnapshot | null>(
    'monthly-payroll:get-run-report',
    {
      module: 'payroll',
      permission: 'payroll.view',
      sensitiveLevel: 'sensitive',
    },
  ),
  exportMonthlyPayrollImportFiles: request<(runId: number) => RunImportFiles>(
    'monthly-payroll:export-import-files',
    {
      module: 'payroll',
      permission: 'payroll.export',
      audit: true,
      sensitiveLevel: 'internal',
    },
  ),
}
