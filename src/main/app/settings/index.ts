export { registerSettingsIpc } from './ipc.ts'
export { readMonthlyPayrollSettings } from './monthly-payroll.ts'
export {
  getSetting,
  isSyncedSettingKey,
  readJsonSetting,
  setSetting,
  writeJsonSetting,
} from './store.ts'
export { readUnitSettings } from './unit.ts'
