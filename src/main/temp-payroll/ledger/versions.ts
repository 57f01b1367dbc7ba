import { historyUnitKey } from '../../../shared/payroll/history.ts'
import { periodOfKey } from '../../../shared/periods.ts'
import type { Connection, Row } from '../../app/database/index.ts'
import { readUnitSettings } from '../../app/settings/index.ts'

export interface TemporaryPayrollUnitContext {
  unitKey: string
  unitCode: string
  unitName: string
  /** The unit has school-hired staff. */
  enabled: boolean
}

/** One version of a month's ledger, as it is stored. */
export type TemporaryPayrollPeriodRow = Row & { id: number; import_version: number }

export function readTemporaryPayrollUnitContext(db: Connection): TemporaryPayrollUnitContext {
  const { unitImportCode, unitFullName, hasTemporaryStaff } = readUnitSettings(db)
  return {
    unitKey: historyUnitKey(unitImportCode, unitFullName),
    unitCode: unitImportCode,
    unitName: unitFullName,
    enabled: hasTemporaryStaff === true,
  }
}

/** Without a version number, the month's current version. */
export function findTemporaryPayrollPeriod(
  db: Connection,
  unitKey: string,
  periodKey: string,
  version?: number,
): TemporaryPayrollPeriodRow | undefined {
  const { year, month } = parseYearMonthKey(periodKey)
  if (version !== undefined && !(Number.isInteger(version) && version > 0))
    throw new Error('临时工资版本号无效')
  return db.get<TemporaryPayrollPeriodRow>(
    `
    SELECT *
    FROM temporary_payroll_periods
    WHERE unit_key = ? AND year = ? AND month = ? AND ${version ? 'import_version' : 'is_current'} = ?`,
    [unitKey, year, month, version ?? 1],
  )
}

function parseYearMonthKey(key: string) {
  if (!/^(?!0000)\d{4}-(0[1-9]|1[0-2])$/.test(key))
    throw new Error(`月份格式应为有效的 YYYY-MM：${key}`)
  return periodOfKey(key)
}
