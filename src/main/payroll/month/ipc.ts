/*
 * Registers the two requests that close a payroll month and reverse a close, each passing its id
 * on as a number and running as a tracked operation.
 */
import { requests } from '../../../shared/requests/index.ts'
import { handle, trackRunningOperation } from '../../app/requests/index.ts'
import { cancelMonthlyPayrollMonthClose } from './cancel.ts'
import { archiveMonthlyPayrollRun } from './close.ts'

export function registerPayrollMonthIpc() {
  handle(requests.archiveMonthlyPayrollRun, (id) =>
    trackRunningOperation('月结', () => archiveMonthlyPayrollRun(Number(id))),
  )
  handle(requests.cancelMonthlyPayrollMonthClose, (id) =>
    trackRunningOperation('反月结', () => cancelMonthlyPayrollMonthClose(Number(id))),
  )
}
