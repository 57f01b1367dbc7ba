export { ensureSyncTableRegistry, type SyncRegistryInspection } from './registry.ts'
export { prepareUnifiedSyncSchema } from './schema.ts'
