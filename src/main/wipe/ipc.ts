import { requests } from '../../shared/requests/index.ts'
import { transact } from '../app/database/index.ts'
import { handle } from '../app/requests/index.ts'
import { wipeAllBusinessData } from './wipe.ts'

export function registerWipeIpc() {
  handle(requests.wipeAllData, () => transact(wipeAllBusinessData))
}
