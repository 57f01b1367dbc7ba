export { listRowsAwaitingAmounts } from './awaiting-amounts.ts'
export { registerRetirementIpc } from './ipc.ts'
