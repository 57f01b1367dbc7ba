export { ensurePrintFontReady } from './fonts.ts'
export { default as OffsetFields } from './OffsetFields.vue'
export { default as PrinterSelect } from './PrinterSelect.vue'
export { default as PrintPreviewFrame } from './PrintPreviewFrame.vue'
export { parsePrintPageRange, toPageRanges } from './page-range.ts'
export { default as ReportLayoutFields } from './ReportLayoutFields.vue'
export { default as SystemPrintFontSelect } from './SystemPrintFontSelect.vue'
export {
  savePrintSettingsPatch,
  saveReportPrintProfile,
  saveVoucherPrintProfile,
} from './save-profiles.ts'
export { default as VoucherLayoutFields } from './VoucherLayoutFields.vue'
