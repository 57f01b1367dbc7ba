export { registerAdjustmentsIpc } from './ipc.ts'
