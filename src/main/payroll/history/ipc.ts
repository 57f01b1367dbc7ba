/*
 * Binds the history requests to their functions. The reading requests are given the database on
 * each call, whereas import and clearing are registered as they are, because they obtain their own
 * connection or transaction.
 */
import { requests } from '../../../shared/requests/index.ts'
import { getDatabase } from '../../app/database/index.ts'
import { handle } from '../../app/requests/index.ts'
import { clearAllHistorySalaryArchive } from './clear.ts'
import { importHistorySalaryExportFiles } from './import-files.ts'
import { listHistorySalaryPeriodsForUnit } from './periods.ts'
import { queryHistorySalaryRecordPage } from './query.ts'
import { getHistorySalaryRecordRaw } from './records.ts'

export function registerHistoryIpc() {
  handle(requests.listHistorySalaryPeriods, async () =>
    listHistorySalaryPeriodsForUnit(await getDatabase()),
  )
  // A request without a query is treated as one without filters, which gives the first page.
  handle(requests.queryHistorySalaryRecords, async (query) =>
    queryHistorySalaryRecordPage(await getDatabase(), query ?? {}),
  )
  handle(requests.getHistorySalaryRecordRaw, async (recordId) =>
    getHistorySalaryRecordRaw(await getDatabase(), recordId),
  )
  handle(requests.importHistorySalaryFiles, importHistorySalaryExportFiles)
  handle(requests.clearAllHistorySalary, clearAllHistorySalaryArchive)
}
