export { registerPersonnelIpc } from './ipc.ts'
export { listNamesakes } from './namesakes.ts'
