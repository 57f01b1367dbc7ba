export { registerImportWatcherIpc } from './ipc.ts'
export { detectMonthlyPayrollSourceKind } from './sources.ts'
export { startImportWatcher } from './status.ts'
