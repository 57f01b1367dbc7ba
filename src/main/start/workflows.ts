import type { WorkflowRegistryEntry } from '../worksheets/workflows/index.ts'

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
