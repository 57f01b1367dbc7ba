export { registerImportWatcherIpc } from './ipc.ts'
export { forgetImports } from './log.ts'
export { detectMonthlyPayrollSourceKind, findMonthSources } from './sources.ts'
export { startImportWatcher } from './status.ts'
