import {
  mapHistoryRetiredHousing,
  type RetiredHousingRow,
} from '../../../shared/adjustments/retired-housing.ts'
import {
  type HistorySalaryRecord,
  TEMPORARY_SALARY_TYPE_ID,
} from '../../../shared/payroll/history/history.ts'
import { type HistoryRow, historyRowsOfTable } from '../../../shared/payroll/tables/history-rows.ts'
import type { Period } from '../../../shared/periods.ts'
import { getDatabaseSync } from '../../app/database/index.ts'
import { findHistoryPeriod, isSealedSnapshot, readHistoryPeriodRecords } from '../history/index.ts'

/** Null when the archive lacks the unit's month. A school-hired close alone does not bring it in. */
export function loadArchivedRecords(period: Period): HistorySalaryRecord[] | null {
  const db = getDatabaseSync()
  const stored = findHistoryPeriod(db, period)
  if (!stored) return null
  const records = readHistoryPeriodRecords(db, stored)
  return records.some(({ salaryTypeId }) => salaryTypeId !== TEMPORARY_SALARY_TYPE_ID)
    ? records
    : null
}

/** Null unless a close of this program sealed the month: only then it groups people as the tables do. */
export function loadSealedRecords(period: Period): HistorySalaryRecord[] | null {
  const stored = findHistoryPeriod(getDatabaseSync(), period)
  return stored && isSealedSnapshot(stored) ? loadArchivedRecords(period) : null
}

export function loadHistoryActiveSalary(period: Period): HistoryRow[] | null {
  const records = loadArchivedRecords(period)
  return records && historyRowsOfTable('在职工资', records)
}

export function loadHistoryRetiredHousing(period: Period): RetiredHousingRow[] | null {
  const records = loadArchivedRecords(period)
  return records && mapHistoryRetiredHousing(records)
}
