import type { MonthlyPayrollWorkflowInput } from '../../shared/payroll/month/input.ts'
import {
  GENERATE_WORKFLOW_KEY,
  GENERATE_WORKFLOW_NAME,
  PREPROCESS_WORKFLOW_KEY,
  PREPROCESS_WORKFLOW_NAME,
} from '../../shared/payroll/month/month.ts'
import {
  runMonthlyPayrollGenerateWorkflow,
  runMonthlyPayrollPreprocess,
} from '../payroll/month/index.ts'
import type { WorkflowRegistryEntry } from '../worksheets/workflows/index.ts'

export const WORKFLOW_REGISTRY: readonly WorkflowRegistryEntry[] = [
  {
    key: PREPROCESS_WORKFLOW_KEY,
    name: PREPROCESS_WORKFLOW_NAME,
    module: '工资报账',
    status: 'ready',
    run: (input) => runMonthlyPayrollPreprocess(input as MonthlyPayrollWorkflowInput),
  },
  {
    key: GENERATE_WORKFLOW_KEY,
    name: GENERATE_WORKFLOW_NAME,
    module: '工资报账',
    status: 'ready',
    run: (input) => runMonthlyPayrollGenerateWorkflow(input as MonthlyPayrollWorkflowInput),
  },
]
