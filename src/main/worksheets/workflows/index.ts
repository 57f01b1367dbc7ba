export { registerWorkflowIpc } from './ipc.ts'
export type { WorkflowRegistryEntry } from './registry.ts'
