export { readMonthlyPayrollSettings, saveMonthlyPayrollSettings } from './monthly-payroll.ts'
export {
  getSetting,
  isSyncedSettingKey,
  readJsonSetting,
  SYNCED_SETTING_KEY_PREFIXES,
  SYNCED_SETTING_KEYS,
  setSetting,
  writeJsonSetting,
} from './store.ts'
export { membersWithValue, readUnitSettings } from './unit.ts'
