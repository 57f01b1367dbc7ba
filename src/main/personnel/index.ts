export { registerPersonnelIpc } from './ipc.ts'
export { listColleagues, listNamesakes } from './namesakes.ts'
