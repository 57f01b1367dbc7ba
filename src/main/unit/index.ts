export { registerSettingsIpc } from './ipc.ts'
export { assertUnitIsNotLocked, getUnitSettingsLockState } from './lock.ts'
