export { registerWorksheetFieldsIpc } from './ipc.ts'
