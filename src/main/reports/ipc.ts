/*
 * Connects the report requests to the functions that answer them. Statistics handlers are passed
 * on as they are, while the functions for pivot configurations and queries expect a connection,
 * which is supplied here. Changes to stored configurations run in a transaction; reads take the
 * database directly.
 */
import { STAT_REPORTS } from '../../shared/reports/catalogue.ts'
import { requests } from '../../shared/requests/index.ts'
import { getDatabase, transact } from '../app/database/index.ts'
import { handle } from '../app/requests/index.ts'
import {
  listPivotConfigs,
  readPivotConfig,
  removePivotConfig,
  savePivotConfig,
} from './pivot-configs.ts'
import { exportPivotResult } from './pivot-export.ts'
import { runPivotQuery } from './pivot-query.ts'
import { drillStatReport, exportStatReport, runStatReport } from './statistics.ts'

export function registerReportsIpc() {
  handle(requests.listStatReports, () => STAT_REPORTS)
  handle(requests.runStatReport, runStatReport)
  handle(requests.drillStatReport, drillStatReport)
  handle(requests.exportStatReport, exportStatReport)

  handle(requests.listPivotConfigs, async () => listPivotConfigs(await getDatabase()))
  handle(requests.getPivotConfig, async (id) => readPivotConfig(await getDatabase(), id))
  // Saving writes and then reads the row back, and the transaction holds both steps together.
  handle(requests.savePivotConfig, (config) => transact((db) => savePivotConfig(db, config)))
  handle(requests.deletePivotConfig, (id) => transact((db) => removePivotConfig(db, id)))
  handle(requests.runPivot, async (config) => runPivotQuery(await getDatabase(), config))
  // Gets no connection because it fetches the database itself.
  handle(requests.exportPivot, exportPivotResult)
}
