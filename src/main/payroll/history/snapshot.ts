/*
 * Gathers a month's rows from the local salary worksheets into records and field configurations
 * ready for archiving. Each worksheet is collected on its own and answers with only the parts it
 * has, which are then joined into one snapshot. A worksheet that cannot be used adds a warning
 * instead of stopping the others; only an invalid month throws. Nothing is written here.
 */
import {
  countUnnamedRecords,
  DEFAULT_HISTORY_BATCH,
  type HistoryFieldConfig,
  type HistorySalaryRecordInput,
  LOCAL_SALARY_TYPE_IDS,
} from '../../../shared/payroll/history/history.ts'
import { type Period, readExactPeriod, samePeriod } from '../../../shared/periods.ts'
import type { WorksheetDefinition } from '../../../shared/worksheets/worksheets.ts'
import { type Connection, type Row, readAllRows } from '../../app/database/index.ts'
import { readUnitSettings } from '../../app/settings/index.ts'
import { findWorksheetByName } from '../../worksheets/definitions/index.ts'
import {
  hasColumnsFor,
  historyRecordOfRow,
  periodOfRow,
  worksheetFieldConfig,
} from './worksheet-rows.ts'

export interface LocalSalarySnapshot {
  records: HistorySalaryRecordInput[]
  fieldConfigs: HistoryFieldConfig[]
  perWorksheet: { worksheetName: string; rowCount: number }[]
  warnings: string[]
}

/** The month's rows of the three salary tables, in the form in which the archive keeps them. */
export function collectLocalSalarySnapshot(db: Connection, period: Period): LocalSalarySnapshot {
  // Checked up front, because an invalid month would otherwise match no row and look like an empty
  // snapshot.
  if (!readExactPeriod(period.year, period.month)) throw new Error('请选择有效的月结月份')
  const parts = Object.entries(LOCAL_SALARY_TYPE_IDS).map(([worksheetName, salaryTypeId]) =>
    collectWorksheet(db, period, worksheetName, salaryTypeId),
  )
  // A part that a worksheet left out counts as an empty list.
  return {
    records: parts.flatMap((part) => part.records ?? []),
    fieldConfigs: parts.flatMap((part) => part.fieldConfigs ?? []),
    perWorksheet: parts.flatMap((part) => part.perWorksheet ?? []),
    warnings: parts.flatMap((part) => part.warnings ?? []),
  }
}

function collectWorksheet(
  db: Connection,
  period: Period,
  worksheetName: string,
  salaryTypeId: string,
): Partial<LocalSalarySnapshot> {
  const worksheet = findWorksheetByName(worksheetName)
  // A worksheet that is not found, or has no year or month column, gives just a warning and no
  // entry in perWorksheet, unlike one that was searched and had 0 rows.
  if (!worksheet) return { warnings: [`未找到工作表 ${worksheetName}，已跳过`] }
  const config = worksheetFieldConfig(worksheet, salaryTypeId)
  if (!hasColumnsFor(config, 'year', 'month'))
    return { warnings: [`${worksheetName} 缺少业务年度或月份列，无法按月快照，已跳过`] }

  const rows = readRowsOfMonth(db, worksheet, period)
  const nothing = { perWorksheet: [{ worksheetName, rowCount: 0 }] }
  // Comes before the check for name and number columns, so a worksheet without rows in this month
  // raises no warning about them.
  if (!rows.length) return nothing
  if (!hasColumnsFor(config, 'name', 'idCard'))
    return { ...nothing, warnings: [`${worksheetName} 缺少姓名或证件号码列，该表未纳入快照`] }

  const unit = readUnitSettings(db)
  const records = rows.map((row) => withBatch(historyRecordOfRow(row, period, config, unit)))
  // Rows without name or number stay in the records and in rowCount; they are only reported. With
  // 30 rows, 2 of them unnamed, rowCount is 30 and the warning speaks of 2.
  const unnamed = countUnnamedRecords(records)
  return {
    records,
    fieldConfigs: [config],
    perWorksheet: [{ worksheetName, rowCount: records.length }],
    warnings: unnamed
      ? [`${worksheetName} 有 ${unnamed} 行缺少姓名或证件号码，已一并快照但不计入有效行`]
      : [],
  }
}

/**
 * Reads the whole table and filters in memory, because year and month are recognised through
 * periodOfRow and its alternative headers. Rows whose month cannot be read are left out without a
 * warning.
 */
function readRowsOfMonth(db: Connection, worksheet: WorksheetDefinition, period: Period): Row[] {
  return readAllRows(db, worksheet.name).filter((row) => {
    const month = periodOfRow(row)
    return month && samePeriod(month, period)
  })
}

/**
 * Empty text has to fall back too, hence || and not ??. Code and name are filled in separately, so
 * a row with only one of them keeps it.
 */
function withBatch(record: HistorySalaryRecordInput): HistorySalaryRecordInput {
  return {
    ...record,
    batchId: record.batchId || DEFAULT_HISTORY_BATCH.batchId,
    batchName: record.batchName || DEFAULT_HISTORY_BATCH.batchName,
  }
}
