/*
 * Ties the two history sync requests to their handlers: filling in missing months, and reading one
 * month again.
 */
import { requests } from '../../../shared/requests/index.ts'
import { handle } from '../../app/requests/index.ts'
import { listMissingPortalHistoryPeriods, resyncHistorySalaryPeriod } from './sync.ts'

export function registerHistorySyncIpc() {
  handle(requests.syncMissingHistorySalary, listMissingPortalHistoryPeriods)
  handle(requests.resyncHistorySalaryPeriod, resyncHistorySalaryPeriod)
}
