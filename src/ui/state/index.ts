export {
  diagnosticsModeEnabled,
  setDiagnosticsMode,
  unlockDiagnosticsMode,
} from './diagnostics-mode.ts'
export {
  APP_MODULES,
  type ModuleKey,
  visibleModules,
  worksheetDisplayName,
  worksheetsOfModule,
} from './modules.ts'
export { openPath } from './open-path.ts'
export { raiseRefreshKey, refreshKey } from './refresh-key.ts'
export { hasPermission, LOGGED_OUT, session } from './session.ts'
export {
  awaitsSummary,
  forgetAppSummary,
  loadAppSummary,
  summary,
  summaryError,
  worksheetNamed,
} from './summary.ts'
export {
  forgetTemporaryStaffSwitch,
  hasTemporaryStaff,
  loadTemporaryStaffSwitch,
} from './temporary-staff.ts'
