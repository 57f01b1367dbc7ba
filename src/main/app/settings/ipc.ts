import { requests } from '../../../shared/requests/index.ts'
import { getDatabase, transact } from '../database/index.ts'
import { handle } from '../requests/index.ts'
import { readMonthlyPayrollSettings, saveMonthlyPayrollSettings } from './monthly-payroll.ts'
import { resolveSchoolUnitSettings, seedSchoolDirectory } from './schools.ts'
import { readUnitSettings, saveUnitSettings } from './unit.ts'
import { getUnitSettingsLockState } from './unit-lock.ts'

export function registerSettingsIpc() {
  handle(requests.getUnitSettings, () =>
    transact((db) => {
      seedSchoolDirectory(db)
      return readUnitSettings(db)
    }),
  )
  handle(requests.getUnitSettingsLockState, () =>
    transact((db) => {
      seedSchoolDirectory(db)
      return getUnitSettingsLockState(db)
    }),
  )
  handle(requests.resolveSchoolUnitSettings, (code) =>
    transact((db) => {
      seedSchoolDirectory(db)
      if (getUnitSettingsLockState(db).locked)
        throw new Error('系统已有业务数据，不能重新填写单位信息')
      return resolveSchoolUnitSettings(db, code) ?? null
    }),
  )
  handle(requests.setUnitSettings, (settings) => transact((db) => saveUnitSettings(db, settings)))
  handle(requests.getMonthlyPayrollSettings, async () =>
    readMonthlyPayrollSettings(await getDatabase()),
  )
  handle(requests.setMonthlyPayrollSettings, (settings) =>
    transact((db) => saveMonthlyPayrollSettings(db, settings)),
  )
}
