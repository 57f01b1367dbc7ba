/*
 * Describes a workflow as either ready with a `run` function or blocked with an optional reason,
 * and reduces such entries to plain summaries.
 */
import type { WorkflowResult, WorkflowSummary } from '../../../shared/worksheets/workflows.ts'

export type WorkflowRegistryEntry = Pick<WorkflowSummary, 'key' | 'name' | 'module'> &
  (
    | { status: 'ready'; run: (input: unknown) => Promise<WorkflowResult> }
    | { status: 'blocked'; blockedReason?: string }
  )

/**
 * Copies field by field, so `run` stays out of the summary.
 */
export function listWorkflows(registry: readonly WorkflowRegistryEntry[]): WorkflowSummary[] {
  return registry.map((workflow) => ({
    key: workflow.key,
    name: workflow.name,
    module: workflow.module,
    status: workflow.status,
    blockedReason: workflow.status === 'blocked' ? workflow.blockedReason : undefined,
  }))
}
