export { removeRows } from './deletions.ts'
export { registerWorksheetRecordsIpc } from './ipc.ts'
export { sanitizeSheetName, writeSheetRowsXlsx, writeXlsxTable } from './xlsx.ts'
