export { registerSettingsIpc } from './ipc.ts'
export { assertUnitIsNotLocked, getUnitSettingsLockState } from './lock.ts'
export { saveUnitSettings } from './save.ts'
