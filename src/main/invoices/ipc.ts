import { groupedRequests } from '../../shared/requests/index.ts'
import { getDatabase } from '../app/database/index.ts'
import { getWatchDir } from '../app/instance/index.ts'
import { handle } from '../app/requests/index.ts'
import {
  assertPathInAllowedRoots,
  inEnvelope,
  invoiceFileRoots,
  listSoftDuplicates,
  openWithSystem,
  withData,
} from '../reimbursement/index.ts'

export function registerInvoiceIpc() {
  const requests = groupedRequests.invoice
  handle(requests.getWatchDir, withData(getWatchDir))
  handle(
    requests.findSoftDuplicates,
    withData(async (query) => listSoftDuplicates(await getDatabase(), query ?? {})),
  )
  handle(
    requests.openFile,
    inEnvelope((file) =>
      openWithSystem(assertPathInAllowedRoots(file, invoiceFileRoots(), '发票文件')),
    ),
  )
}
