/** Takes the invented school through its month by requests, as the month page does. */

import assert from 'node:assert/strict'
import type { DataSourceMode, MonthlyPayrollInput } from '../../src/shared/payroll/month/input.ts'
import {
  GENERATE_WORKFLOW_KEY,
  type MonthCloseResult,
  type MonthlyPayrollWorkflowResult,
  PREPROCESS_WORKFLOW_KEY,
} from '../../src/shared/payroll/month/month.ts'
import type { PayrollReportSnapshot } from '../../src/shared/payroll/outputs/report.ts'
import type { MonthlyPayrollRunListItem } from '../../src/shared/payroll/runs/runs.ts'
import type { TestCore } from './core.ts'
import { inventSchool, type School } from './school.ts'
import { writeSourceFiles } from './source-files.ts'

/** A day of the sample month, for the core's `now`: payroll works on the current month only. */
export const SAMPLE_DAY = '2025-03-10T09:00:00'

type Core = Pick<TestCore, 'request'>

/**
 * Logs in, stores the school, chooses the mode and puts the source files into the import folder.
 * Answers the input that the page would send.
 */
export async function prepareMonth(
  core: TestCore,
  { school = inventSchool(), mode = 'integrated' }: { school?: School; mode?: DataSourceMode } = {},
): Promise<MonthlyPayrollInput> {
  await core.login()
  await core.storeSchool(school)
  await core.request('monthly-payroll:settings:set', { dataSourceMode: mode })
  const { salaryWorkbookPath, ...others } = writeSourceFiles(core.instance.importFolder, school)
  const workbook = mode === 'salary-workbook' && { salaryWorkbookPath }
  return { ...school.period, dataSourceMode: mode, ...workbook, ...others }
}

/** One call, whatever it answers. */
export function runPreprocess(core: Core, monthlyPayroll: MonthlyPayrollInput) {
  return runWorkflow(core, PREPROCESS_WORKFLOW_KEY, monthlyPayroll)
}

/** One call, whatever it answers. */
export function runGenerate(core: Core, monthlyPayroll: MonthlyPayrollInput) {
  return runWorkflow(core, GENERATE_WORKFLOW_KEY, monthlyPayroll)
}

/** Confirms the differences, if there are any. Fails unless the preprocess then succeeds. */
export async function preprocessMonth(core: Core, input: MonthlyPayrollInput) {
  const first = await runPreprocess(core, input)
  const payrollReviewToken = first.payrollWriteReview?.token
  const result = payrollReviewToken
    ? await runPreprocess(core, { ...input, payrollReviewToken })
    : first
  assert.ok(result.ok, result.warnings.join('\n'))
  return result
}

/** Preprocess and generation. Fails unless the month then has a current run. */
export async function generateMonth(core: Core, input: MonthlyPayrollInput) {
  await preprocessMonth(core, input)
  const result = await runGenerate(core, input)
  assert.ok(result.ok, result.warnings.join('\n'))
  const run = (await listRuns(core)).find((run) => !run.isOutdated && !run.archivedAt)
  assert.ok(run)
  return { run, result, report: result.monthlyPayrollReport as PayrollReportSnapshot }
}

export function closeMonth(core: Core, runId: number): Promise<MonthCloseResult> {
  return core.request('monthly-payroll:archive-run', runId)
}

/** The newest first. */
export function listRuns(core: Core): Promise<MonthlyPayrollRunListItem[]> {
  return core.request('monthly-payroll:list-runs')
}

function runWorkflow(
  core: Core,
  key: string,
  monthlyPayroll: MonthlyPayrollInput,
): Promise<MonthlyPayrollWorkflowResult> {
  return core.request('app:run-workflow', key, { monthlyPayroll })
}
