/*
 * Holds the month named by the file's rows against two things: the latest month stored in the
 * tables concerned, with a limit taken from the clock, and then the month the salary tables stand
 * at. Every refusal is thrown, so a plain return means the file may go in. Nothing is written
 * here.
 */
import { distinct } from '../../../shared/lists.ts'
import {
  classifyImportFilePeriod,
  comparePeriods,
  formatPeriodZh,
  nextPeriodAfterDate,
  type Period,
  parsePeriodParts,
} from '../../../shared/periods.ts'
import { SALARY_WORKSHEET_NAMES } from '../../../shared/worksheets/salary.ts'
import {
  findWorksheetColumn,
  type WorksheetDefinition,
} from '../../../shared/worksheets/worksheets.ts'
import { now } from '../../app/clock.ts'
import { type Connection, quoteIdentifier } from '../../app/database/index.ts'
import { OperationBusyError } from '../../app/requests/index.ts'
import { findWorksheetByName, tableNameOf } from '../definitions/index.ts'
import { detectCurrentSalaryTablesPeriod } from '../salary/index.ts'
import type { RowRoutingRule } from './routing.ts'
import { cellUnder } from './rows.ts'
import type { FileRow } from './values.ts'

/**
 * Lets only a salary file of the one current month in. A file of the month to come is put off with
 * `OperationBusyError` until the month close has brought the tables there.
 */
export function checkIntegratedImportPeriod(
  db: Connection,
  worksheet: WorksheetDefinition,
  rows: readonly FileRow[],
  routing: RowRoutingRule | undefined,
) {
  const paused = `${worksheet.name} 自动入库已暂停`
  // Routing may send rows to other worksheets, so their months count too. Stays undefined while
  // none of the tables has a readable month.
  const tableMax = latestTablePeriod(db, [
    ...SALARY_WORKSHEET_NAMES,
    worksheet.name,
    ...(routing?.rules.map(({ target }) => target) ?? []),
  ])
  const result = classifyImportFilePeriod(
    filePeriods(rows, paused),
    tableMax,
    nextPeriodAfterDate(now()),
  )
  // Each case throws, so below the switch only an accepted result is left, with its one `period`.
  switch (result.status) {
    case 'no-period':
      throw new Error(
        `${paused}：文件缺少可识别的业务年度/月份，无法确认是否为最新一期。请从导入预览人工确认。`,
      )
    case 'multi-period':
      throw new Error(
        `${paused}：文件含多个业务期间（${result.periods.map(formatPeriodZh).join('、')}），请分期导入或从导入预览人工确认。`,
      )
    case 'future':
      throw new Error(
        `${paused}：文件期间 ${formatPeriodZh(result.period)} 晚于当前允许的最新期间 ${formatPeriodZh(result.upperBound)}，疑似异常数据。请核对后从导入预览人工确认。`,
      )
    case 'stale':
      throw new Error(
        `${paused}：文件期间 ${formatPeriodZh(result.period)} 早于本地已有的 ${formatPeriodZh(result.tableMax)}，已阻止旧数据回灌。如确需覆盖请从导入预览人工确认。`,
      )
  }
  // Without any stored month there is nothing for a month close to move on, so the file is not put
  // off.
  if (tableMax) assertTablesHaveReached(result.period, worksheet.name)
}

function assertTablesHaveReached(period: Period, worksheetName: string) {
  const current = detectCurrentSalaryTablesPeriod()
  // A file of April waits while the tables stand at March; once they are at April the comparison
  // gives 0 and it passes.
  if (comparePeriods(period, current) > 0)
    throw new OperationBusyError(
      `${worksheetName}文件为${formatPeriodZh(period)}，三张工资表仍为${formatPeriodZh(current)}；请先完成月结，原文件保留，月份推进后自动重试`,
    )
}

function filePeriods(rows: readonly FileRow[], paused: string): Period[] {
  const periods = new Map<string, Period>()
  for (const [index, row] of rows.entries()) {
    const period = parsePeriodParts(cellUnder(row, '业务年度'), cellUnder(row, '月份'))
    // One unreadable row refuses the whole file. The number in the message counts data rows from
    // 1, not lines of the Excel sheet.
    if (!period)
      throw new Error(
        `${paused}：第 ${index + 1} 条业务数据的业务年度/月份为空或无效，不能由其他行代替确认期间。请核对后从导入预览人工确认。`,
      )
    // Keyed by text because two equal `Period` objects would be different keys; 300 rows of one
    // month leave one entry.
    periods.set(formatPeriodZh(period), period)
  }
  return [...periods.values()]
}

function latestTablePeriod(db: Connection, worksheetNames: readonly string[]): Period | undefined {
  // The file's worksheet may itself be one of the salary worksheets, so names are made distinct to
  // read each table once. Unknown names drop out.
  return distinct(worksheetNames)
    .flatMap((name) => findWorksheetByName(name) ?? [])
    .flatMap((worksheet) => tablePeriods(db, worksheet))
    .sort(comparePeriods)
    .at(-1)
}

function tablePeriods(db: Connection, worksheet: WorksheetDefinition): Period[] {
  const year = findWorksheetColumn(worksheet, '业务年度')
  const month = findWorksheetColumn(worksheet, '月份')
  // A worksheet lacking either column has no say in the latest month.
  if (!year || !month) return []
  // Stored rows with an unreadable month are passed over, whereas in a file they stop the import.
  return db
    .all(`
      SELECT DISTINCT ${quoteIdentifier(year.columnName)} AS year, ${quoteIdentifier(month.columnName)} AS month
      FROM ${tableNameOf(worksheet)}`)
    .flatMap((row) => parsePeriodParts(row.year, row.month) ?? [])
}
