/*
 * Connects the two recycle bin requests to their functions. The listing is handed the open
 * database, while a restore opens its own transaction.
 */
import { requests } from '../../../shared/requests/index.ts'
import { getDatabase } from '../../app/database/index.ts'
import { handle } from '../../app/requests/index.ts'
import { listRecycleBinBatches, restoreRecycleBinBatch } from './recycle-bin.ts'

export function registerRecycleBinIpc() {
  handle(requests.listRecycleBinBatches, async (limit) =>
    listRecycleBinBatches(await getDatabase(), limit),
  )
  handle(requests.restoreRecycleBinBatch, restoreRecycleBinBatch)
}
