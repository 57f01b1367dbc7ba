/*
 * Answers the requests for the unit's settings and the monthly payroll settings. The unit's
 * requests run in a transaction that first fills the school directory if it is empty, so reading
 * can write too. The payroll settings need no directory: they are read straight from the database,
 * and only saving them opens a transaction.
 */
import { requests } from '../../shared/requests/index.ts'
import { type Connection, getDatabase, transact } from '../app/database/index.ts'
import { handle } from '../app/requests/index.ts'
import {
  readMonthlyPayrollSettings,
  readUnitSettings,
  saveMonthlyPayrollSettings,
} from '../app/settings/index.ts'
import { getUnitSettingsLockState } from './lock.ts'
import { saveUnitSettings } from './save.ts'
import { resolveSchoolUnitSettings, seedSchoolDirectory } from './schools.ts'

export function registerSettingsIpc() {
  handle(requests.getUnitSettings, () => withSchoolDirectory(readUnitSettings))
  handle(requests.getUnitSettingsLockState, () => withSchoolDirectory(getUnitSettingsLockState))
  handle(requests.resolveSchoolUnitSettings, (code) =>
    withSchoolDirectory((db) => {
      // Checked in the same transaction as the lookup, so the lock state cannot change in between.
      if (getUnitSettingsLockState(db).locked)
        throw new Error('系统已有业务数据，不能重新填写单位信息')
      return resolveSchoolUnitSettings(db, code) ?? null
    }),
  )
  handle(requests.setUnitSettings, (settings) =>
    withSchoolDirectory((db) => saveUnitSettings(db, settings)),
  )
  handle(requests.getMonthlyPayrollSettings, async () =>
    readMonthlyPayrollSettings(await getDatabase()),
  )
  handle(requests.setMonthlyPayrollSettings, (settings) =>
    transact((db) => saveMonthlyPayrollSettings(db, settings)),
  )
}

/**
 * Seeding and work succeed or fail together: an error in the work also undoes the seeding.
 */
function withSchoolDirectory<Result>(work: (db: Connection) => Result): Promise<Result> {
  return transact((db) => {
    seedSchoolDirectory(db)
    return work(db)
  })
}
