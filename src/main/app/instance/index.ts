export {
  assertInsideBusinessRoots,
  automationDebugFolder,
  dataOutputFilePath,
  dataOutputPath,
  dataRootPath,
  downloadPendingFolder,
  ensureBusinessFolders,
  ensureDataOutputDir,
  getDataRootDir,
  getInvoiceFilesDir,
  getWatchDir,
  importedFolder,
  importFailedFolder,
  importFolderPath,
  isInsideBusinessRoots,
  isInsideOrEqual,
  pendingConfirmFolder,
  resolveCheckedPath,
  resolveSalaryOutputPeriodFolder,
  salaryOutputPeriodPath,
  tempPeriodPath,
  tempRootPath,
  uniqueDataOutputPath,
} from './folders.ts'
export { appInstance } from './instance.ts'
export { probeBusinessRoot } from './probe.ts'
export { ensureDesktopShortcuts } from './shortcuts.ts'
export { watchForDroppedFiles } from './watch.ts'
