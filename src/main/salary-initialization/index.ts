export { registerSalaryInitializationIpc } from './ipc.ts'
