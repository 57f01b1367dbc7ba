export { shouldRouteToInvoiceWorkbookFile } from './register-workbook.ts'
