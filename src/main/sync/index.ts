export { ensureSyncTableRegistry } from './registry.ts'
export { prepareUnifiedSyncSchema } from './schema.ts'
