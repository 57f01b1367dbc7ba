import type { SchoolHireLedger } from '../../../shared/payroll/split/tax-scope.ts'
import { getDatabaseSync } from '../../app/database/index.ts'
import {
  findTemporaryPayrollPeriod,
  loadTemporaryPayrollRecords,
  readTemporaryPayrollUnitContext,
} from '../../temp-payroll/ledger/index.ts'

/** Nothing when the unit has no school-hired staff; no rows when the month's ledger is not saved. */
export function loadSchoolHireLedger(periodKey: string): SchoolHireLedger | undefined {
  const db = getDatabaseSync()
  const { enabled, unitKey } = readTemporaryPayrollUnitContext(db)
  if (!enabled) return undefined
  const version = findTemporaryPayrollPeriod(db, unitKey, periodKey)
  return {
    rows: version ? loadTemporaryPayrollRecords(db, version.id) : [],
    isClosed: version?.status === 'archived',
  }
}
