export { registerTemporaryMonthIpc } from './ipc.ts'
