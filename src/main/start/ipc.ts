/*
 * Ties the requests of the core to the functions that answer them, all in one call at the start.
 * General requests are bound here directly, while each area registers its own through a function
 * it exports. Where one area needs something from another, it is handed over here. The handlers
 * written out below open the folder of a month and log what pages report.
 */
import { mkdir } from 'node:fs/promises'
import { parsePeriodParts } from '../../shared/periods.ts'
import { requests } from '../../shared/requests/index.ts'
import { registerAdjustmentsIpc } from '../adjustments/index.ts'
import { forgetLogin, getAuthSession, loginUser, logoutUser } from '../app/auth/index.ts'
import { shell } from '../app/environment.ts'
import { resolveSalaryOutputPeriodFolder } from '../app/instance/index.ts'
import { appendPushLog, openPushLogFolder, writeLog } from '../app/log/index.ts'
import { openDocument } from '../app/open-document.ts'
import { handle } from '../app/requests/index.ts'
import { registerSitesIpc } from '../app/sites/index.ts'
import { registerBackupIpc } from '../backup/index.ts'
import { registerImportWatcherIpc } from '../import-folder/index.ts'
import { registerInvoiceIpc } from '../invoices/index.ts'
import { registerHistoryIpc } from '../payroll/history/index.ts'
import { registerHistorySyncIpc } from '../payroll/history-sync/index.ts'
import { registerPayrollMonthIpc } from '../payroll/month/index.ts'
import { registerPayrollOutputsIpc } from '../payroll/outputs/index.ts'
import { registerPerformancePayrollIpc } from '../payroll/performance/index.ts'
import { registerSalaryPrintIpc } from '../payroll/printing/index.ts'
import { registerPayrollRunsIpc } from '../payroll/runs/index.ts'
import { registerPayrollSourcesIpc } from '../payroll/sources/index.ts'
import { registerPersonnelIpc } from '../personnel/index.ts'
import { registerIntegrationIpc } from '../portal/index.ts'
import { registerPrintIpc } from '../print/index.ts'
import { registerReimbursementIpc } from '../reimbursement/index.ts'
import { registerReportsIpc } from '../reports/index.ts'
import { registerSalaryInitializationIpc } from '../salary-initialization/index.ts'
import { followColumnChanges, registerUnifiedSyncIpc } from '../sync/index.ts'
import { registerTemporaryImportIpc } from '../temp-payroll/import/index.ts'
import { registerTemporaryLedgerIpc } from '../temp-payroll/ledger/index.ts'
import { registerTemporaryMonthIpc } from '../temp-payroll/month/index.ts'
import { registerTemporaryOutputsIpc } from '../temp-payroll/outputs/index.ts'
import { registerMobileSyncIpc } from '../travel-mobile/phone/index.ts'
import { registerTravelReimbursementIpc } from '../travel-mobile/travel/index.ts'
import { registerSettingsIpc } from '../unit/index.ts'
import { registerWipeIpc } from '../wipe/index.ts'
import { readAppSummary } from '../worksheets/definitions/index.ts'
import { registerWorksheetFieldsIpc } from '../worksheets/fields/index.ts'
import { registerRecycleBinIpc } from '../worksheets/operations/index.ts'
import { registerWorksheetRecordsIpc } from '../worksheets/records/index.ts'
import { registerRetirementIpc } from '../worksheets/transfer/index.ts'
import { registerWorkflowIpc } from '../worksheets/workflows/index.ts'
import { WORKFLOW_REGISTRY } from './workflows.ts'

/** Puts every request of the core in place. */
export function registerAppIpc() {
  // The shell is asked when the request comes, not while the handlers are being registered.
  handle(requests.getAppVersion, () => shell().programVersion)
  handle(requests.authGetSession, getAuthSession)
  handle(requests.authLogin, loginUser)
  handle(requests.authForgetLogin, forgetLogin)
  handle(requests.authLogout, logoutUser)
  handle(requests.getSummary, readAppSummary)
  // Functions passed by name receive the arguments of the request as they were sent, so each has
  // to check them itself.
  handle(requests.openLocalPath, openDocument)
  handle(requests.openSalaryPeriodFolder, openSalaryPeriodFolder)
  // Messages of pages go through a function that shortens them; the push log below is handed over
  // directly to the log's own function.
  handle(requests.appendAppLog, appendPageLog)
  handle(requests.appendPushLog, appendPushLog)
  handle(requests.openPushLogFolder, openPushLogFolder)
  registerSettingsIpc()
  registerSitesIpc()
  registerWorksheetRecordsIpc()
  registerRetirementIpc()
  // The worksheet fields area is given the sync area's function as an argument, so it need not
  // import that area itself.
  registerWorksheetFieldsIpc(followColumnChanges)
  registerRecycleBinIpc()
  registerWipeIpc()
  // The workflows are handed in as well: the worksheets area provides the mechanism, and the list
  // itself is kept beside this file.
  registerWorkflowIpc(WORKFLOW_REGISTRY)
  registerPayrollSourcesIpc()
  registerHistoryIpc()
  registerHistorySyncIpc()
  registerPerformancePayrollIpc()
  registerPayrollRunsIpc()
  registerPayrollOutputsIpc()
  registerTemporaryLedgerIpc()
  registerTemporaryImportIpc()
  registerTemporaryOutputsIpc()
  registerTemporaryMonthIpc()
  registerAdjustmentsIpc()
  registerPayrollMonthIpc()
  registerImportWatcherIpc()
  registerIntegrationIpc()
  // Adds a single request, whose work runs as an exclusive operation because it fills whole
  // tables.
  registerSalaryInitializationIpc()
  registerTravelReimbursementIpc()
  registerReimbursementIpc()
  registerInvoiceIpc()
  registerMobileSyncIpc()
  registerPrintIpc()
  registerPersonnelIpc()
  registerReportsIpc()
  registerSalaryPrintIpc()
  registerBackupIpc()
  registerUnifiedSyncIpc()
}

/**
 * Makes the folder if need be and opens it. The answer is whatever text the shell returns, which
 * the test expects to be empty after a successful opening.
 */
async function openSalaryPeriodFolder(year: number, month: number): Promise<string> {
  // The declared types do not bind a page at run time. A month such as "../.." gives no period and
  // ends here, before a path is built; from here on only the parsed values are used.
  const period = parsePeriodParts(year, month)
  if (!period) throw new Error('没有指明月份，无法打开工资文件夹')
  const folder = resolveSalaryOutputPeriodFolder(period.year, period.month)
  // With `recursive`, parent folders are made too, and a folder that already exists is no error.
  await mkdir(folder, { recursive: true })
  return shell().openPath(folder)
}

/**
 * Both values come from a page and may be missing or of another type, so they are turned into text
 * first.
 */
function appendPageLog(source: string, message: string) {
  // An empty source also becomes "unknown", since `||` replaces empty text. The message below uses
  // `??`, so an empty one stays empty.
  const page = String(source || 'unknown').slice(0, 40)
  // Of a message of 3000 characters the first 2000 are logged, which keeps one page from flooding
  // the log. Account numbers are not masked at this point; that has to happen further on, in the
  // log.
  writeLog('info', `renderer:${page}`, String(message ?? '').slice(0, 2000))
}
