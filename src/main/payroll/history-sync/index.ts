export { registerHistorySyncIpc } from './ipc.ts'
