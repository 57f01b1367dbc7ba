/*
 * Stores a month of salary records in a single transaction. The check for writability comes first;
 * then the records that give way are deleted, the new ones inserted, the summary refreshed and the
 * period's own row updated, with the caller's hook running last. A month already stored keeps its
 * period row, and a new one gets a provisional row so that its records have an id to refer to.
 */
import { distinct } from '../../../shared/lists.ts'
import {
  type HistoryFieldConfig,
  type HistorySalaryRecordInput,
  type HistorySnapshotSource,
  parseHistoryFieldConfigs,
} from '../../../shared/payroll/history/history.ts'
import type { Period } from '../../../shared/periods.ts'
import {
  type Connection,
  insertRow,
  runInTransaction,
  updateRow,
} from '../../app/database/index.ts'
import {
  assertHistoryPeriodWritable,
  findHistoryPeriod,
  type HistoryPeriodRow,
  refreshHistorySalaryPeriodSummary,
} from './periods.ts'
import { readHistoryPeriodRecords } from './records.ts'
import { planReplacement } from './replace-scope.ts'

interface SaveOptions {
  /** Only the stored rows of these types' categories give way; without any, the whole month does. */
  replaceSalaryTypeIds?: readonly string[]
  /** Runs inside the transaction: what it writes shares the month's fate. */
  onSaved?: (periodId: number) => void
}

/** The one way into the archive: writes a month whole or not at all, and never a sealed one. */
export function savePeriod(
  db: Connection,
  unitKey: string,
  period: Period,
  records: readonly HistorySalaryRecordInput[],
  fieldConfigs: readonly HistoryFieldConfig[],
  source: HistorySnapshotSource = 'integrated',
  sealed = false,
  { replaceSalaryTypeIds = [], onSaved }: SaveOptions = {},
) {
  runInTransaction(db, () => {
    // Must precede makeRoom, which deletes records.
    assertHistoryPeriodWritable(db, unitKey, period, source)
    const stored = findHistoryPeriod(db, period, unitKey)
    // Blank type ids are dropped first. A list of nothing but blanks therefore counts as empty,
    // and the whole month gives way.
    const configs = stored
      ? makeRoom(db, stored, records, fieldConfigs, replaceSalaryTypeIds.filter(Boolean))
      : fieldConfigs
    // Keeping the id of a stored period leaves the records that stay attached to it.
    const periodId = stored?.id ?? insertEmptyPeriod(db, unitKey, period)
    insertRecords(db, periodId, records)
    // Needs the deletes and inserts behind it. The update below follows, so for a new month the
    // categories written there are the ones that stand.
    refreshHistorySalaryPeriodSummary(db, periodId)
    // The unit is taken from the first record alone; a delivery without records stores both fields
    // as empty text.
    updateRow(db, 'history_salary_periods', periodId, {
      unit_code: records[0]?.unitCode ?? '',
      unit_name: records[0]?.unitName ?? '',
      raw_complete: 1,
      field_configs_json: JSON.stringify(configs),
      snapshot_source: source,
      sealed,
      ...(!stored && { salary_categories: JSON.stringify(categoriesAsTheyCome(records)) }),
    })
    // An error thrown by the hook also undoes the records and the period written above.
    onSaved?.(periodId)
  })
}

/** Deletes the records that give way and answers the configurations to store. */
function makeRoom(
  db: Connection,
  stored: HistoryPeriodRow,
  records: readonly HistorySalaryRecordInput[],
  fieldConfigs: readonly HistoryFieldConfig[],
  replaceIds: readonly string[],
): HistoryFieldConfig[] {
  // The stored period row serves as the period as well. All its records are passed in, including
  // those without name or number, so that these can give way too.
  const { replacedIds, configs } = planReplacement(
    stored,
    {
      records: readHistoryPeriodRecords(db, stored),
      configs: parseHistoryFieldConfigs(stored.field_configs_json),
    },
    { records, configs: fieldConfigs },
    replaceIds,
  )
  for (const id of replacedIds) db.run('DELETE FROM history_salary_records WHERE id = ?', [id])
  return configs
}

/**
 * The zero count and the empty list only satisfy the NOT NULL columns until later steps of the
 * same transaction fill in the real values.
 */
function insertEmptyPeriod(db: Connection, unitKey: string, { year, month }: Period): number {
  const id = insertRow(db, 'history_salary_periods', {
    unit_key: unitKey,
    year,
    month,
    row_count: 0,
    salary_categories: '[]',
  })
  // Ends the transaction before any record could be written with an unusable period id.
  if (!id) throw new Error('历史工资期间入库失败')
  return id
}

function insertRecords(
  db: Connection,
  periodId: number,
  records: readonly HistorySalaryRecordInput[],
) {
  // Numbering starts at 1 for each delivery. After a partial replacement the remaining rows keep
  // their old numbers, so row_index need not be unique within a month; the order of writing is
  // read from id.
  for (const [index, record] of records.entries())
    insertRow(db, 'history_salary_records', {
      period_id: periodId,
      salary_type_id: record.salaryTypeId,
      salary_category: record.salaryCategory,
      batch_id: record.batchId,
      batch_name: record.batchName,
      unit_code: record.unitCode,
      unit_name: record.unitName,
      name: record.name,
      id_card: record.idCard,
      row_index: index + 1,
      values_json: JSON.stringify(record.values),
      raw_json: JSON.stringify(record.rawValues),
    })
}

function categoriesAsTheyCome(records: readonly HistorySalaryRecordInput[]): string[] {
  return distinct(records.map(({ salaryCategory }) => salaryCategory)).filter(Boolean)
}
