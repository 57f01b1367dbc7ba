export { filterPersonnelExpensePlanRows } from './personnel-expense-plan.ts'
