export { registerRetirementIpc } from './ipc.ts'
