/*
 * Brings the salary tables in line with the month's files and answers with what was found. The
 * files are read first and turned into a write-back plan; open identity questions end the run
 * there. Otherwise the plan is written back, confirmed identities are saved, the files are
 * registered and the totals settled, and describePreprocess words the result. Each step relies on
 * the one before, and an error on the way becomes the answer through stoppedResult.
 */
import {
  type MonthlyPayrollInput,
  type MonthlyPayrollWorkflowInput,
  normalizeMonthlyPayrollInput,
} from '../../../shared/payroll/month/input.ts'
import {
  type MonthlyPayrollWorkflowResult,
  PREPROCESS_WORKFLOW_NAME,
} from '../../../shared/payroll/month/month.ts'
import type { SalaryWriteBackPlan } from '../../../shared/payroll/write-back/write-back.ts'
import { mergeWriteBackPreviews } from '../../../shared/payroll/write-back/write-back-plan.ts'
import { summarizeWriteBackPlan } from '../../../shared/payroll/write-back/write-back-summary.ts'
import { formatPeriodZh } from '../../../shared/periods.ts'
import { workflowSuccessResult } from '../../../shared/worksheets/workflows.ts'
import { transact } from '../../app/database/index.ts'
import { runExclusiveOperation } from '../../app/requests/index.ts'
import { isMonthlyPayrollMonthArchived } from '../runs/index.ts'
import {
  assertProcessablePeriod,
  importMonthlyDetailTables,
  registerMonthlyPayrollSources,
} from '../sources/index.ts'
import { saveConfirmedIdentityAliases } from '../tables/index.ts'
import { planWorkbookWriteBack } from '../write-back/index.ts'
import { describePreprocess } from './preprocess-result.ts'
import {
  readMonthSources,
  refusedResult,
  settleSurvivorAndRetiredTotals,
  stoppedResult,
  writeBackSources,
} from './sources.ts'

/** Rejects only while other work is under way; every other failure is in the answer. */
export function runMonthlyPayrollPreprocess(
  input?: MonthlyPayrollWorkflowInput,
): Promise<MonthlyPayrollWorkflowResult> {
  // The inner function is async, so even the throw of its period check arrives here as a rejection
  // and is caught.
  return runExclusiveOperation('预处理工资报账', () =>
    preprocessMonthlyPayroll(input?.monthlyPayroll).catch((error) =>
      stoppedResult(PREPROCESS_WORKFLOW_NAME, error),
    ),
  )
}

async function preprocessMonthlyPayroll(given?: MonthlyPayrollInput) {
  const period = assertProcessablePeriod(given)
  // Checked before any file is read, so a closed month stays untouched.
  if (isMonthlyPayrollMonthArchived(period.year, period.month))
    return refusedResult(
      `${formatPeriodZh(period)}工资已月结，不能再次开始预处理。请在历史报表中查看月结记录。`,
    )
  const sources = await readMonthSources(normalizeMonthlyPayrollInput(given), period)
  const { input, workbook } = sources
  const allowIdentityFallback = Boolean(input.confirmIdentityFallback)
  const plan = workbook
    ? planWorkbookWriteBack(workbook, { allowIdentityFallback })
    : mergeWriteBackPreviews()
  // A match that can't be confirmed stops the run even with the user's consent; a confirmable one
  // stops it only until consent is given.
  if (plan.identityReviews.some(({ confirmable }) => !confirmable || !allowIdentityFallback))
    return askForIdentities(plan)

  // Throws when differences still await confirmation, so neither aliases nor sources are recorded
  // for a write-back that did not happen.
  const active = await writeBackSources(sources, plan)
  const aliasesSaved = await transact((db) =>
    saveConfirmedIdentityAliases(db, plan.identityReviews),
  )
  await registerMonthlyPayrollSources(input, sources)
  const others = await settleSurvivorAndRetiredTotals(sources)
  // A run that confirms the write-back skips this import.
  if (!input.confirmWriteBack) await importMonthlyDetailTables(input, sources.salary)
  return describePreprocess({ ...sources, ...others, active, plan, aliasesSaved })
}

function askForIdentities(plan: SalaryWriteBackPlan): MonthlyPayrollWorkflowResult {
  // Confirmation is offered only when it would settle every case; one blocked identity would stop
  // the next run as well.
  const summary = summarizeWriteBackPlan(plan, {
    requiresConfirmation: false,
    requiresIdentityConfirmation: plan.identityReviews.every(({ confirmable }) => confirmable),
    applied: false,
  })
  // Blocked cases take precedence: with 1 blocked and 3 confirmable, only the 1 is named.
  const finding = summary.identityBlockedCount
    ? `发现 ${summary.identityBlockedCount} 条身份无法自动确认，请先修正后重新预处理。`
    : `发现 ${summary.identityConfirmableCount} 条姓名唯一匹配，需要人工确认身份后继续。`
  return {
    ...workflowSuccessResult(
      PREPROCESS_WORKFLOW_NAME,
      0,
      ['身份确认前不会回写或更新本地工资数据。'],
      [finding, ...summary.identityReviewExamples],
    ),
    monthlyPayrollWriteBack: summary,
  }
}
