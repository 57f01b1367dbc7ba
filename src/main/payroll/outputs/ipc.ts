import { requests } from '../../../shared/requests/index.ts'
import { handle } from '../../app/requests/index.ts'
import { prepareMonthlyPayrollSalaryPush } from './prepare-push.ts'
import { ensureMonthlyPayrollImportFiles } from './regenerate.ts'

export function registerPayrollOutputsIpc() {
  handle(requests.exportMonthlyPayrollImportFiles, (id) =>
    ensureMonthlyPayrollImportFiles(Number(id)),
  )
  handle(requests.prepareMonthlyPayrollSalaryPush, (id) =>
    prepareMonthlyPayrollSalaryPush(Number(id)),
  )
}
