export { removeRows } from './deletions.ts'
export { registerWorksheetRecordsIpc } from './ipc.ts'
