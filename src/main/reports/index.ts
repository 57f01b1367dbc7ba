export { registerReportsIpc } from './ipc.ts'
