/*
 * Wipes all business data in one transaction and forgets earlier imports only after it succeeds,
 * so a failed wipe leaves them listed.
 */
import { requests } from '../../shared/requests/index.ts'
import { transact } from '../app/database/index.ts'
import { handle } from '../app/requests/index.ts'
import { forgetImports } from '../import-folder/index.ts'
import { wipeAllBusinessData } from './wipe.ts'

export function registerWipeIpc() {
  handle(requests.wipeAllData, async () => {
    const result = await transact(wipeAllBusinessData)
    forgetImports()
    return result
  })
}
