/*
 * Finds a workflow by key, refuses it if it is blocked or if identity duplicates exist, runs it,
 * then replaces its stored failures and adds a row to `workflow_runs`. Both writes wait for the
 * result, so a run that throws leaves the old failures in place and no record.
 */
import type { WorkflowResult, WorkflowRunResult } from '../../../shared/worksheets/workflows.ts'
import { getDatabase, insertRow, transact } from '../../app/database/index.ts'
import { trackRunningOperation } from '../../app/requests/index.ts'
import { listIdentityDuplicateIssues } from '../identity/index.ts'
import { listFailureIds, replaceFailures } from './failures.ts'
import type { WorkflowRegistryEntry } from './registry.ts'

/** Members by which a workflow says that it only stopped to ask the user something. */
interface PausedResult extends WorkflowResult {
  payrollWriteReview?: unknown
  monthlyPayrollWriteBack?: { requiresIdentityConfirmation?: boolean }
}

/** Runs a workflow by its key and keeps a record of the run. */
export async function runRegisteredWorkflow(
  registry: readonly WorkflowRegistryEntry[],
  key: string,
  input: unknown,
): Promise<WorkflowRunResult> {
  // If two entries share a key, the first one runs.
  const workflow = registry.find((entry) => entry.key === key)
  if (!workflow) throw new Error(`未找到工作流：${key}`)
  const result = await trackRunningOperation('运行工作流', () => runWorkflow(workflow, input))
  await recordRun(result)
  return result
}

export async function runWorkflow(
  workflow: WorkflowRegistryEntry,
  input: unknown,
): Promise<WorkflowRunResult> {
  const { key, name } = workflow
  if (workflow.status !== 'ready')
    throw new Error(workflow.blockedReason ?? `${name} 规则未完成，暂不允许执行`)
  await assertNoIdentityDuplicatesForWorkflow(name)

  // The ids are read before the run, so failures stored while it runs are not among those marked
  // as outdated.
  const outdatedIds = listFailureIds(await getDatabase(), name)
  const result = await workflow.run(input)
  // A paused run has not finished, so the failures of the former run stay. It still gets a row in
  // `workflow_runs`.
  if (!isPaused(result)) await transact((db) => replaceFailures(db, name, outdatedIds, result))
  return { workflowKey: key, workflowName: name, ...result }
}

async function assertNoIdentityDuplicatesForWorkflow(name: string) {
  const issues = await listIdentityDuplicateIssues()
  if (!issues.length) return
  // The message shows at most five duplicates, each as worksheet.field, number and, in brackets,
  // the count.
  const examples = issues
    .slice(0, 5)
    .map(
      ({ worksheetName, identityFieldName, idCard, count }) =>
        `${worksheetName}.${identityFieldName} ${idCard}(${count})`,
    )
  throw new Error(
    `已暂停执行「${name}」：检测到身份证/唯一键重复数据，请先清理后再运行关键流程。示例：${examples.join('；')}`,
  )
}

/**
 * An empty `payrollWriteReview` object is enough to count as paused, while
 * `requiresIdentityConfirmation` has to be truthy itself.
 */
function isPaused(result: PausedResult): boolean {
  return Boolean(
    result.payrollWriteReview || result.monthlyPayrollWriteBack?.requiresIdentityConfirmation,
  )
}

/**
 * Messages and warnings are lists, so each goes into its column as JSON text.
 */
function recordRun({ workflowName, ok, affectedRows, messages, warnings }: WorkflowRunResult) {
  return transact((db) =>
    insertRow(db, 'workflow_runs', {
      workflow_name: workflowName,
      ok,
      affected_rows: affectedRows,
      messages: JSON.stringify(messages),
      warnings: JSON.stringify(warnings),
    }),
  )
}
