/*
 * Reads the stored months of the current unit and decides who may write to them. Months are looked
 * up by a unit key derived from the settings, and callers get either raw rows or the summaries
 * made from them. A write is checked against the month's seal and source before anything changes.
 * After records are added or removed, the month's counts and categories are recomputed from them
 * by SQL, so the stored summary doesn't depend on the caller's arithmetic.
 */
import { parseJsonList } from '../../../shared/json.ts'
import {
  type HistoryPeriodSummary,
  type HistorySnapshotSource,
  historyUnitKey,
  parseHistoryFieldConfigs,
  TEMPORARY_SALARY_TYPE_ID,
} from '../../../shared/payroll/history/history.ts'
import { hasSchoolHireCloses } from '../../../shared/payroll/history/school-hire-closes.ts'
import { formatPeriodZh, type Period } from '../../../shared/periods.ts'
import type { Connection } from '../../app/database/index.ts'
import { readUnitSettings } from '../../app/settings/index.ts'

/**
 * Holds the columns as stored: raw_complete and sealed are flags where 1 means yes, and the two
 * JSON columns are still text.
 */
export interface HistoryPeriodRow extends Period {
  id: number
  row_count: number
  valid_row_count: number
  raw_complete: number
  salary_categories: string
  field_configs_json: string
  synced_at: string
  snapshot_source: string
  sealed: number
}

/** A record that identifies a person; school-hired staff may lack an identity number. */
export const VALID_RECORD_SQL = `
  TRIM(name) <> '' AND (TRIM(id_card) <> '' OR salary_type_id = '${TEMPORARY_SALARY_TYPE_ID}')`

const PERIOD_COLUMNS = `
  id, year, month, row_count, valid_row_count, raw_complete, salary_categories, field_configs_json,
  synced_at, snapshot_source, sealed`

export function currentHistoryUnitKey(db: Connection): string {
  const { unitImportCode, unitFullName } = readUnitSettings(db)
  // Derived from the settings on each call, so lookups follow a change of the unit's code or name.
  return historyUnitKey(unitImportCode, unitFullName)
}

export function findHistoryPeriod(
  db: Connection,
  { year, month }: Period,
  unitKey = currentHistoryUnitKey(db),
): HistoryPeriodRow | undefined {
  // Undefined means that the unit has no such month, which callers treat as free to write.
  return db.get<HistoryPeriodRow>(
    `
    SELECT ${PERIOD_COLUMNS}
    FROM history_salary_periods
    WHERE unit_key = ? AND year = ? AND month = ?`,
    [unitKey, year, month],
  )
}

/** The unit's months, newest first. */
export function listHistoryPeriodRows(db: Connection): HistoryPeriodRow[] {
  return db.all<HistoryPeriodRow>(
    `
    SELECT ${PERIOD_COLUMNS}
    FROM history_salary_periods
    WHERE unit_key = ?
    ORDER BY year DESC, month DESC`,
    [currentHistoryUnitKey(db)],
  )
}

export function listHistorySalaryPeriodsForUnit(db: Connection): HistoryPeriodSummary[] {
  // A damaged school-hired marker makes the whole list fail rather than show that month as not
  // closed. A source other than local is reported as integrated.
  return listHistoryPeriodRows(db).map((row) => ({
    year: row.year,
    month: row.month,
    rowCount: row.row_count,
    validRowCount: row.valid_row_count,
    rawComplete: row.raw_complete === 1,
    salaryCategories: parseJsonList(row.salary_categories).map(String),
    syncedAt: row.synced_at,
    snapshotSource: row.snapshot_source === 'local' ? 'local' : 'integrated',
    sealed: row.sealed === 1,
    schoolHireClosed: hasSchoolHireCloses(parseHistoryFieldConfigs(row.field_configs_json)),
  }))
}

export function isSealedSnapshot(row: HistoryPeriodRow): boolean {
  // Both conditions count: an imported month isn't a snapshot even if sealed, and a local one that
  // isn't sealed doesn't pass either.
  return row.snapshot_source === 'local' && row.sealed === 1
}

export function assertHistoryPeriodWritable(
  db: Connection,
  unitKey: string,
  period: Period,
  source: HistorySnapshotSource,
) {
  const stored = findHistoryPeriod(db, period, unitKey)
  const month = formatPeriodZh(period)
  // The seal holds against either source, so a local snapshot can't overwrite a sealed month.
  if (stored?.sealed === 1)
    throw new Error(`${month} 历史工资已封存，不能再写入；如需更正请在当月做补发/补扣。`)
  // An unsealed local month may still be replaced by another local snapshot, but not by imported
  // data.
  if (stored?.snapshot_source === 'local' && source !== 'local')
    throw new Error(
      `${month} 历史工资来自本地三张表快照，不能用一体化同步覆盖。请保留该月本地快照；如确需更换来源，请先做全量备份并按专项数据修复处理。`,
    )
}

export function assertHistoryPeriodsWritable(
  db: Connection,
  unitKey: string,
  periods: readonly Period[],
  source: HistorySnapshotSource,
) {
  // Throws at the first month that refuses, so callers should check the full list before they
  // write.
  for (const period of periods) assertHistoryPeriodWritable(db, unitKey, period, source)
}

/** Brings a month's counts and categories in line with its records. */
export function refreshHistorySalaryPeriodSummary(db: Connection, periodId: number) {
  // The inner query aggregates, so a month without records still gets a row: both counts 0 and an
  // empty category list. With two records, one of them lacking an identity number and not
  // school-hired, the counts become 2 and 1.
  db.run(
    `
    UPDATE history_salary_periods
    SET (row_count, valid_row_count, salary_categories, synced_at) = (
      SELECT
        COUNT(*),
        COUNT(*) FILTER (WHERE ${VALID_RECORD_SQL}),
        json_group_array(DISTINCT salary_category ORDER BY salary_category)
          FILTER (WHERE salary_category <> ''),
        CURRENT_TIMESTAMP
      FROM history_salary_records
      WHERE period_id = ?
    )
    WHERE id = ?`,
    [periodId, periodId],
  )
}
