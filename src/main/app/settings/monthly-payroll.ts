import type { MonthlyPayrollSettings } from '../../../shared/app/settings.ts'
import { roundMoney } from '../../../shared/money.ts'
import { normalizeDataSourceMode } from '../../../shared/payroll/month/input.ts'
import type { Connection } from '../database/index.ts'
import { readJsonSetting, writeJsonSetting } from './store.ts'

export function readMonthlyPayrollSettings(db: Connection): MonthlyPayrollSettings {
  return normalized(readJsonSetting(db, 'monthly-payroll'))
}

/** Members that the input lacks stay as they are. */
export function saveMonthlyPayrollSettings(
  db: Connection,
  input: Partial<MonthlyPayrollSettings>,
): MonthlyPayrollSettings {
  const current = readMonthlyPayrollSettings(db)
  const settings = normalized({
    dataSourceMode: input?.dataSourceMode ?? current.dataSourceMode,
    remoteTownshipAllowance: input?.remoteTownshipAllowance ?? current.remoteTownshipAllowance,
  })
  writeJsonSetting(db, 'monthly-payroll', settings)
  return settings
}

function normalized(record: Record<string, unknown> = {}): MonthlyPayrollSettings {
  return {
    taxField: '补扣工资',
    dataSourceMode: normalizeDataSourceMode(record.dataSourceMode),
    remoteTownshipAllowance: normalizeRemoteTownshipAllowance(record.remoteTownshipAllowance),
  }
}

function normalizeRemoteTownshipAllowance(value: unknown): number {
  const amount = Number(value)
  return Number.isFinite(amount) && amount > 0 ? roundMoney(amount) : 0
}
