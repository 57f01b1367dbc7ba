export { checkDevIsolatedCall } from './calls.ts'
export { assertPathBelongsTo, resolveDevDataRoot, scanDevTree } from './data-root.ts'
export {
  assertDevIsolatedPath,
  guardDevIsolatedPath,
  isDevIsolationMode,
  refuseInDevIsolation,
} from './isolation.ts'
export { isolatedWindowOptions } from './network.ts'
export { scanArgumentPaths } from './paths-in-values.ts'
export { reRootInstance } from './re-root.ts'
