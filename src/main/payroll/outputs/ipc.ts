/*
 * Connects the requests about a month's report, its import files, its back pay remarks and its
 * push to the functions that answer them, turning each run id into a number on the way.
 */
import { requests } from '../../../shared/requests/index.ts'
import { handle } from '../../app/requests/index.ts'
import { listRunBackpayRemarks } from './backpay-remarks.ts'
import { prepareMonthlyPayrollSalaryPush } from './prepare-push.ts'
import { ensureMonthlyPayrollImportFiles } from './regenerate.ts'
import { getMonthlyPayrollRunReport } from './report-view.ts'
import { exportSalaryTablesWorkbook } from './salary-export.ts'

export function registerPayrollOutputsIpc() {
  handle(requests.getMonthlyPayrollRunReport, (id) => getMonthlyPayrollRunReport(Number(id)))
  handle(requests.exportSalaryExcel, exportSalaryTablesWorkbook)
  handle(requests.exportMonthlyPayrollImportFiles, (id) =>
    ensureMonthlyPayrollImportFiles(Number(id)),
  )
  handle(requests.listMonthlyPayrollBackpayRemarks, (id) => listRunBackpayRemarks(Number(id)))
  // Only a literal true leaves back pay out; a missing or any other value counts as wanting it.
  handle(requests.prepareMonthlyPayrollSalaryPush, (id, isBackpayUnwanted) =>
    prepareMonthlyPayrollSalaryPush(Number(id), isBackpayUnwanted === true),
  )
}
