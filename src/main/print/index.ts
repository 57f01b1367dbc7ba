export { printDocumentHtml } from './document.ts'
export { assertPrintFontInstalled } from './fonts.ts'
export { registerPrintIpc } from './ipc.ts'
export { readPrintSettings } from './settings.ts'
export { renderPrintSheetHtml } from './sheet-html.ts'
export {
  findIdentityColumns,
  type PrintSheetModel,
  reportSheetToPrintModel,
  salarySheetLook,
} from './sheet-model.ts'
export { printProfilePageCss } from './styles.ts'
export { assertPrintableSize, countPrintedPages, printDocument, withPrintWindow } from './window.ts'
