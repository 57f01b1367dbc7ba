/*
 * Ties the requests about the import folder and the monthly sources to the functions that answer
 * them. Registering does none of their work: the folder path and the unit settings are looked up
 * when a request comes, so each answer goes by their state at that moment.
 */
import { requests } from '../../shared/requests/index.ts'
import { getDatabase } from '../app/database/index.ts'
import { handle } from '../app/requests/index.ts'
import { readUnitSettings } from '../app/settings/index.ts'
import { inspectMonthlyPayrollSourcePeriods } from '../payroll/sources/index.ts'
import { filterPersonnelExpensePlanRows } from '../portal/index.ts'
import { readPersonnelFundingTableFromFolder } from './funding-table.ts'
import { explainNewerSources } from './newer-sources.ts'
import { describeOtherSources } from './other-sources.ts'
import { switchToSourceVersion } from './sources.ts'
import { clearImportWatcherLogs, getImportWatcherStatus, openImportWatchFolder } from './status.ts'
import { getImportWatchFolderPath } from './watcher.ts'

export function registerImportWatcherIpc() {
  // Nothing but a literal true asks for a fresh status; a missing argument counts as false.
  handle(requests.getImportWatcherStatus, (isFresh) => getImportWatcherStatus(isFresh === true))
  handle(requests.openImportWatcherFolder, openImportWatchFolder)
  handle(requests.clearImportWatcherLogs, clearImportWatcherLogs)
  handle(requests.setMonthlyPayrollSourceVersionCurrent, (id) =>
    switchToSourceVersion(Number(id), getImportWatchFolderPath()),
  )
  // The two descriptions are made one after the other, and otherSources, written last, would win
  // over a field of the same name.
  handle(requests.inspectMonthlyPayrollSourcePeriods, async (input) => ({
    ...(await inspectMonthlyPayrollSourcePeriods(input?.monthlyPayroll)),
    otherSources: await describeOtherSources(input?.monthlyPayroll),
  }))
  handle(requests.explainNewerMonthlyPayrollSources, (runId) => explainNewerSources(Number(runId)))
  // The table is read, and by default moved away, before the settings are loaded to filter its
  // rows.
  handle(requests.getPersonnelExpensePlanPrefill, async (options) =>
    filterPersonnelExpensePlanRows(
      await readPersonnelFundingTableFromFolder(getImportWatchFolderPath(), options),
      readUnitSettings(await getDatabase()),
    ),
  )
}
