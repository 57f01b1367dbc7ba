export { registerWorkflowIpc } from './ipc.ts'
