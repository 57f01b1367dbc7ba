export { checkDevIsolatedCall } from './calls.ts'
export { resolveDevDataRoot, scanDevTree } from './data-root.ts'
export {
  assertDevIsolatedPath,
  guardDevIsolatedPath,
  isDevIsolationMode,
  refuseInDevIsolation,
} from './isolation.ts'
export { isolatedWindowOptions } from './network.ts'
export { assertPreparedDatabaseFile, checkPreparedCopyDatabase } from './prepared-copy.ts'
export { reRootInstance } from './re-root.ts'
