/*
 * Connects the ledger's requests to its reads and its changes. The reads are given the database
 * here, while the changes run as exclusive operations with their own transaction.
 */
import { requests } from '../../../shared/requests/index.ts'
import { getDatabase } from '../../app/database/index.ts'
import { handle } from '../../app/requests/index.ts'
import { removeTemporaryPayrollRows, saveTemporaryPayrollLedgerManual } from './changes.ts'
import { getTemporaryPayrollLedgerView, listTemporaryPayrollLedgerPeriodsForUnit } from './view.ts'

export function registerTemporaryLedgerIpc() {
  handle(requests.listTemporaryPayrollLedgerPeriods, async () =>
    listTemporaryPayrollLedgerPeriodsForUnit(await getDatabase()),
  )
  handle(requests.getTemporaryPayrollLedger, async (query) =>
    getTemporaryPayrollLedgerView(await getDatabase(), query),
  )
  handle(requests.saveTemporaryPayrollLedger, (content) => {
    // The ledger arrives under salary; without it the save stops before any operation starts.
    if (!content?.salary) throw new Error('缺少临时工资保存内容')
    return saveTemporaryPayrollLedgerManual(content.salary)
  })
  handle(requests.deleteTemporaryPayrollRecords, removeTemporaryPayrollRows)
}
