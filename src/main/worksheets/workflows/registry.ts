import type { WorkflowResult, WorkflowSummary } from '../../../shared/workflows.ts'

export type WorkflowRegistryEntry = Pick<WorkflowSummary, 'key' | 'name' | 'module'> &
  (
    | { status: 'ready'; run: (input: unknown) => Promise<WorkflowResult> }
    | { status: 'blocked'; blockedReason?: string }
  )

export const WORKFLOW_REGISTRY: readonly WorkflowRegistryEntry[] = [
  {
    key: 'monthly-payroll.preprocess',
    name: '月度工资报账预处理',
    module: '工资报账',
    status: 'blocked',
  },
  {
    key: 'monthly-payroll.generate',
    name: '月度工资报账汇总生成',
    module: '工资报账',
    status: 'blocked',
  },
]

export function listWorkflows(): WorkflowSummary[] {
  return WORKFLOW_REGISTRY.map((workflow) => ({
    key: workflow.key,
    name: workflow.name,
    module: workflow.module,
    status: workflow.status,
    blockedReason: workflow.status === 'blocked' ? workflow.blockedReason : undefined,
  }))
}
