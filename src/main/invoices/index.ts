export { findHardDuplicate } from './duplicates.ts'
export { registerInvoiceIpc } from './ipc.ts'
export { registerSafeFileProtocol } from './preview.ts'
export { shouldRouteToInvoiceWorkbookFile } from './register-workbook.ts'
