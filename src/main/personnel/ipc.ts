import { requests } from '../../shared/requests/index.ts'
import { type Connection, getDatabase, transact } from '../app/database/index.ts'
import { handle, runExclusiveOperation } from '../app/requests/index.ts'
import { applyConsistencyAudit, runConsistencyAudit } from './audit.ts'
import {
  applyHrMasterSyncFromSalary,
  applyTeacherDetailMasterSync,
  applyTownshipMasterSync,
  previewHrMasterSyncFromSalary,
  previewTeacherDetailMasterSync,
  previewTownshipMasterSync,
} from './master-sync.ts'
import { fillTownshipIdCardsByHrName } from './township-id-cards.ts'

export function registerPersonnelIpc() {
  handle(requests.previewHrMasterSyncFromIntegrated, reading(previewHrMasterSyncFromSalary))
  handle(requests.applyHrMasterSyncFromIntegrated, applying(applyHrMasterSyncFromSalary))
  handle(requests.previewTeacherDetailMasterSync, reading(previewTeacherDetailMasterSync))
  handle(requests.applyTeacherDetailMasterSync, applying(applyTeacherDetailMasterSync))
  handle(requests.fillTownshipIdCardsByHrName, () => transact(fillTownshipIdCardsByHrName))
  handle(requests.previewTownshipMasterSync, reading(previewTownshipMasterSync))
  handle(requests.applyTownshipMasterSync, applying(applyTownshipMasterSync))

  handle(requests.runConsistencyAudit, reading(runConsistencyAudit))
  handle(requests.applyConsistencyAudit, (direction, issues) =>
    transact((db) => applyConsistencyAudit(db, direction, issues)),
  )
}

function reading<Result>(read: (db: Connection) => Result) {
  return async () => read(await getDatabase())
}

function applying<Confirmed, Result>(apply: (db: Connection, confirmed: Confirmed) => Result) {
  return (confirmed: Confirmed) =>
    runExclusiveOperation('同步人事信息', () => transact((db) => apply(db, confirmed)))
}
