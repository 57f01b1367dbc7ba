export { readSalaryPrintLayout, registerSalaryPrintIpc } from './ipc.ts'
export { buildMonthlySalaryPrintSheets } from './month-sheets.ts'
export { getCachedSalaryPrintPageSummary } from './page-count-cache.ts'
export { countSheetPrintPages } from './page-counts.ts'
