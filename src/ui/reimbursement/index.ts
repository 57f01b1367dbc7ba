/*
 * Gives the rest of the interface its one entrance to the reimbursement screens. The components
 * are loaded on demand, while the functions and the print store are exported directly and load
 * with this module.
 */
import { defineAsyncComponent } from 'vue'

/**
 * The dynamic `import()` runs when the component is first rendered; a static import would undo the
 * split.
 */
export const AccountSubjectList = defineAsyncComponent(() => import('./AccountSubjectList.vue'))
export const ArchivedInvoiceList = defineAsyncComponent(
  () => import('./archive/ArchivedInvoiceList.vue'),
)
export const BankAccountList = defineAsyncComponent(() => import('./BankAccountList.vue'))
export const BatchPapers = defineAsyncComponent(() => import('./papers/BatchPapers.vue'))
export const InvoiceFilePreview = defineAsyncComponent(() => import('./InvoiceFilePreview.vue'))
export const PrinterChoice = defineAsyncComponent(() => import('./papers/PrinterChoice.vue'))
export const ReportPaper = defineAsyncComponent(() => import('./papers/ReportPaper.vue'))
export { watchBatchReverts } from './batch-reverts.ts'
export { reasonOf, succeeds } from './failures.ts'
export { openInvoiceFile } from './invoice-file.ts'
export {
  loadReimbursementPrintSettings,
  printerOptionLabel,
  reimbursementPrintStore,
} from './papers/print-store.ts'
export { printReimbursementTab } from './papers/printing.ts'
