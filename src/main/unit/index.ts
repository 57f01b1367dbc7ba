export { registerSettingsIpc } from './ipc.ts'
export { getUnitSettingsLockState } from './lock.ts'
export { saveUnitSettings } from './save.ts'
