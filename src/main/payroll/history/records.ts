/*
 * Reads archived records and turns their rows into history records. Whole months go through one
 * shared select, whose callers choose the condition and the order, while the paged query borrows
 * the column list, the order and the mapper and builds its own SQL. Year, month and field
 * configurations are stored with the period, so the mapper needs the period's row beside the
 * record's.
 */
import { parseJsonRecord } from '../../../shared/json.ts'
import {
  type HistoryFieldConfig,
  type HistorySalaryRecord,
  parseHistoryFieldConfigs,
} from '../../../shared/payroll/history/history.ts'
import { findHistoryFieldConfig } from '../../../shared/payroll/history/history-categories.ts'
import type { Period } from '../../../shared/periods.ts'
import type { Connection } from '../../app/database/index.ts'
import { findHistoryPeriod, type HistoryPeriodRow, VALID_RECORD_SQL } from './periods.ts'

/**
 * Leaves out what the mapper fills in from the period or from the JSON texts. The raw text is
 * optional because the paged query does not select it.
 */
export type HistoryRecordRow = Omit<
  HistorySalaryRecord,
  keyof Period | 'values' | 'rawValues' | 'fieldColumns' | 'rawComplete'
> & { valuesJson: string; rawJson?: string }

/**
 * The aliases must match the property names of HistoryRecordRow, since the mapper spreads most of
 * them unchanged into the record.
 */
export const RECORD_COLUMNS = `
  id, salary_type_id AS salaryTypeId, salary_category AS salaryCategory, batch_id AS batchId,
  batch_name AS batchName, unit_code AS unitCode, unit_name AS unitName, name, id_card AS idCard,
  values_json AS valuesJson`
/**
 * The closing id makes the order unambiguous for rows equal in the rest; without it a row could
 * turn up on two pages or on none.
 */
export const RECORD_ORDER = 'salary_category, name, id_card, id'

/** The records of the unit's month that identify a person, by category and name. */
export function listHistorySalaryRecordsForPeriod(
  db: Connection,
  period: Period,
): HistorySalaryRecord[] {
  const stored = findHistoryPeriod(db, period)
  return stored ? selectRecords(db, stored, VALID_RECORD_SQL, RECORD_ORDER) : []
}

/** Every record of a month, also those without name or number, in the order of their writing. */
export function readHistoryPeriodRecords(
  db: Connection,
  stored: HistoryPeriodRow,
): HistorySalaryRecord[] {
  return selectRecords(db, stored, 'TRUE', 'id')
}

/**
 * A fractional or NaN id is answered with an empty record before any query runs.
 */
export function getHistorySalaryRecordRaw(db: Connection, id: number): Record<string, unknown> {
  if (!Number.isInteger(id)) return {}
  const row = db.get<{ raw: string }>(
    'SELECT raw_json AS raw FROM history_salary_records WHERE id = ?',
    [id],
  )
  return parseJsonRecord(row?.raw) ?? {}
}

/**
 * For rows read without rawJson the raw values come out empty, even where the archive holds some.
 */
export function mapHistorySalaryRecord(
  { valuesJson, rawJson, ...record }: HistoryRecordRow,
  { year, month, raw_complete }: HistoryPeriodRow,
  configs: readonly HistoryFieldConfig[],
): HistorySalaryRecord {
  return {
    ...record,
    year,
    month,
    values: parseJsonRecord(valuesJson) ?? {},
    rawValues: parseJsonRecord(rawJson) ?? {},
    fieldColumns: findHistoryFieldConfig(configs, record.salaryTypeId)?.columns ?? [],
    rawComplete: raw_complete === 1,
  }
}

/**
 * The condition and the order go into the SQL as plain text, so they must be fixed fragments and
 * never user input. The configurations are parsed once for all rows of the month.
 */
function selectRecords(db: Connection, stored: HistoryPeriodRow, where: string, order: string) {
  const configs = parseHistoryFieldConfigs(stored.field_configs_json)
  return db
    .all<HistoryRecordRow>(
      `
      SELECT ${RECORD_COLUMNS}, raw_json AS rawJson
      FROM history_salary_records
      WHERE period_id = ? AND ${where}
      ORDER BY ${order}`,
      [stored.id],
    )
    .map((row) => mapHistorySalaryRecord(row, stored, configs))
}
