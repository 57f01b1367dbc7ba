export { registerIntegrationIpc } from './ipc.ts'
export { filterPersonnelExpensePlanRows } from './personnel-expense-plan.ts'
