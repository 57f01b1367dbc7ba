export { ensurePrintFontReady } from './fonts.ts'
export { default as SystemPrintFontSelect } from './SystemPrintFontSelect.vue'
