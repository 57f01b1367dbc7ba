export { registerWipeIpc } from './ipc.ts'
