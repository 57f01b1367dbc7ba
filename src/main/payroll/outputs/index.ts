export { writeRunOutputFile } from './files.ts'
export { registerPayrollOutputsIpc } from './ipc.ts'
export { regenerateRunImportFiles } from './regenerate.ts'
export { buildIntegratedSalaryImportSheets } from './salary-import.ts'
