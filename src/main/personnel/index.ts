export { registerPersonnelIpc } from './ipc.ts'
