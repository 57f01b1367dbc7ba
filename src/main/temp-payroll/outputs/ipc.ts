/*
 * Connects the requests about temporary payroll outputs to the functions that answer them: report
 * preview, Excel, PDF and print, the list and its deletion, the combined voucher and the push
 * status. Registering only ties each request to its handler; no output is read or written until a
 * request arrives.
 */
import { requests } from '../../../shared/requests/index.ts'
import { getDatabase } from '../../app/database/index.ts'
import { handle } from '../../app/requests/index.ts'
import { exportCombinedPayrollVoucher, getTemporaryPayrollOutputBundle } from './combined.ts'
import { deleteTemporaryPayrollOutputs, listTemporaryPayrollOutputs } from './list.ts'
import { setTemporaryPayrollVoucherPushStatus } from './push.ts'
import {
  exportTemporaryPayrollReportExcel,
  exportTemporaryPayrollReportPdf,
  previewTemporaryPayrollReport,
  printTemporaryPayrollReport,
} from './render.ts'

export function registerTemporaryOutputsIpc() {
  handle(requests.getTemporaryPayrollReportHtml, previewTemporaryPayrollReport)
  handle(requests.exportTemporaryPayrollReportExcel, exportTemporaryPayrollReportExcel)
  handle(requests.exportTemporaryPayrollReportPdf, exportTemporaryPayrollReportPdf)
  handle(requests.printTemporaryPayrollReport, printTemporaryPayrollReport)
  // Wrapped because the list function takes an open connection rather than a request; the other
  // handlers are registered as they are.
  handle(requests.listTemporaryPayrollOutputs, async () =>
    listTemporaryPayrollOutputs(await getDatabase()),
  )
  handle(requests.deleteTemporaryPayrollOutputs, deleteTemporaryPayrollOutputs)
  handle(requests.getTemporaryPayrollOutputBundle, getTemporaryPayrollOutputBundle)
  handle(requests.exportCombinedPayrollReport, exportCombinedPayrollVoucher)
  handle(requests.setTemporaryPayrollVoucherPush, setTemporaryPayrollVoucherPushStatus)
}
