export { getSetting, isSyncedSettingKey, setSetting } from './store.ts'
