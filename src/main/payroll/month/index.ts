export { findBackpayTakenOff } from './advance.ts'
export { runMonthlyPayrollGenerateWorkflow } from './generate.ts'
export { registerPayrollMonthIpc } from './ipc.ts'
export { runMonthlyPayrollPreprocess } from './preprocess.ts'
