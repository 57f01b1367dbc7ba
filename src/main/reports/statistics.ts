/*
 * Counts staff for the statistics reports, lists the people behind a figure and writes a finished
 * report to a workbook. Loading the staff also stores them in a module variable, which drills use
 * before they turn to the database. The export works only from the result it is handed and queries
 * nothing.
 */
import { buildStatReport } from '../../shared/reports/catalogue.ts'
import { drillStaff } from '../../shared/reports/selection.ts'
import { describeStaff, type StaffMember } from '../../shared/reports/staff.ts'
import {
  type ReportExportResult,
  STAT_SOURCE_TABLE,
  type StatDrillResult,
  type StatFilterCondition,
  type StatReportResult,
} from '../../shared/reports/statistics.ts'
import { withoutReservedSigns } from '../../shared/text.ts'
import { now } from '../app/clock.ts'
import { type Connection, getDatabase, readAllRows, tableNamesOf } from '../app/database/index.ts'
import { dataOutputFilePath } from '../app/instance/index.ts'
import { buildSheetRowsXlsx, sanitizeSheetName, saveWorkbook } from '../workbooks/index.ts'

/** A drill lists the people whom the report on display counted, whatever has changed since. */
let lastCounted: StaffMember[] | undefined

export async function runStatReport(id: string): Promise<StatReportResult> {
  return buildStatReport(id, loadActivePersonnelRows(await getDatabase()), displayTime())
}

export async function drillStatReport(
  conditions: StatFilterCondition[],
  description: string,
  columnKey?: string,
  columnLabel?: string,
): Promise<StatDrillResult> {
  // Without an earlier load the staff are read now, and that read is kept for later drills too. A
  // missing personnel table gives an empty list.
  const staff = lastCounted ?? loadActivePersonnelRows(await getDatabase()) ?? []
  return drillStaff(staff, conditions ?? [], description, columnKey, columnLabel)
}

export async function exportStatReport(result: StatReportResult): Promise<ReportExportResult> {
  const { name, generatedAt, dataCount, columns, rows } = result
  const bytes = await buildSheetRowsXlsx(sanitizeSheetName(name, '统计报表'), [
    [name],
    [`生成时间：${generatedAt}\u3000数据行数：${dataCount}\u3000数据源：${STAT_SOURCE_TABLE}`],
    [],
    ['项目', ...columns.map(({ label }) => label), '筛选条件'],
    ...rows.map(({ label, values, filterDesc }) => [
      label,
      ...columns.map(({ key }) => values[key]),
      filterDesc,
    ]),
  ])
  // Month and day have no leading zeros, so 2025/3/9 08:05:07 becomes 202539080507 and the names
  // do not sort by time.
  const stamp = displayTime().replace(/\D/g, '')
  const filePath = dataOutputFilePath(`统计报表_${withoutReservedSigns(name)}_${stamp}.xlsx`)
  saveWorkbook(filePath, bytes)
  return { filePath, rowCount: rows.length }
}

/**
 * Returns undefined when the personnel table is missing, and then leaves the previously counted
 * staff as they were.
 */
function loadActivePersonnelRows(db: Connection): StaffMember[] | undefined {
  const rows = readTable(db, STAT_SOURCE_TABLE)
  if (!rows) return
  // A table without a status column cannot tell who has left, so all its rows count.
  const active = rows.filter((row) => !('人员状态' in row) || row.人员状态 === '在职')
  lastCounted = describeStaff(active, readTable(db, '教职工学历') ?? [], now().getFullYear())
  return lastCounted
}

function readTable(db: Connection, name: string) {
  if (tableNamesOf(db).includes(name)) return readAllRows(db, name)
}

/** 2025/3/9 08:05:07 */
function displayTime(): string {
  // With `h23` midnight reads 00, not 24.
  return now().toLocaleString('zh-CN', { hourCycle: 'h23' })
}
