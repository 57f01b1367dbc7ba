export { ensurePrintFontReady } from './fonts.ts'
export { default as SystemPrintFontSelect } from './SystemPrintFontSelect.vue'
export {
  savePrintSettingsPatch,
  saveReportPrintProfile,
  saveVoucherPrintProfile,
} from './save-profiles.ts'
