export { registerPerformancePayrollIpc } from './ipc.ts'
