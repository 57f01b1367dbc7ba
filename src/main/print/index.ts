export { assertPrintFontInstalled } from './fonts.ts'
export { registerPrintIpc } from './ipc.ts'
export { readPrintSettings } from './settings.ts'
