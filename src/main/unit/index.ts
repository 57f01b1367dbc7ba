export { registerSettingsIpc } from './ipc.ts'
export { assertUnitIsNotLocked } from './lock.ts'
