/*
 * Keeps, for each month, a record of which salary fields and people the write-backs have changed.
 * It is stored as JSON in one setting per period. Saving reads the old record first and merges
 * into it, so a damaged record stops the save instead of being overwritten.
 */
import { parseJsonRecord } from '../../../shared/json.ts'
import type { SalaryImportScope } from '../../../shared/payroll/write-back/write-back.ts'
import { mergeSalaryImportScopes } from '../../../shared/payroll/write-back/write-back-summary.ts'
import { type Period, payrollPeriodKey } from '../../../shared/periods.ts'
import type { Connection } from '../../app/database/index.ts'
import { getSetting, writeJsonSetting } from '../../app/settings/index.ts'

export function readSalaryImportScope(db: Connection, period: Period): SalaryImportScope {
  const text = getSetting(db, salaryImportScopeSettingKey(period))
  // No record is the normal state before the first write-back, unlike a damaged one.
  if (!text) return { fields: [], idCards: [] }
  // Text that gives no record falls through to the check below and is reported as damaged. A
  // record without `rows` is accepted.
  const { fields, idCards, rows = {} } = parseJsonRecord(text) ?? {}
  if (!isTextList(fields) || !isTextList(idCards) || !isTextLists(rows))
    throw new Error('本月工资回传范围记录损坏，请恢复数据后重试')
  return { fields, idCards, rows }
}

/** A month's scope only grows: the portal must get what every write-back of the month changed. */
export function saveSalaryImportScope(db: Connection, period: Period, scope: SalaryImportScope) {
  // A scope without fields or without people is not stored, so totals changed on their own leave
  // no record.
  if (!scope.fields.length || !scope.idCards.length) return
  const merged = mergeSalaryImportScopes(readSalaryImportScope(db, period), scope)
  writeJsonSetting(db, salaryImportScopeSettingKey(period), merged)
}

function salaryImportScopeSettingKey(period: Period) {
  return `monthly-payroll.salary-import-scope.${payrollPeriodKey(period)}`
}

/**
 * One entry that is not a list of texts fails the whole record; an empty record passes.
 */
function isTextLists(value: unknown): value is Record<string, string[]> {
  return Object.values(Object(value)).every(isTextList)
}

/**
 * An empty list passes, a blank text in it does not.
 */
function isTextList(value: unknown): value is string[] {
  return Array.isArray(value) && value.every((text) => typeof text === 'string' && text.trim())
}
