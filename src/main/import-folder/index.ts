export { registerImportWatcherIpc } from './ipc.ts'
export { forgetImports } from './log.ts'
export { detectMonthlyPayrollSourceKind } from './sources.ts'
export { startImportWatcher } from './status.ts'
