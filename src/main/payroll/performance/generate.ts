/*
 * Turns two archived months into a performance pay workbook. The request is checked first, then
 * both months are loaded and must have usable people before they are compared; the personnel table
 * supplies the status of those who are gone later. The comparison yields the rows, which go into
 * the file, and the counts, which go back to the caller with its path. Every refusal is thrown
 * before anything is written.
 */
import { utcTimestamp } from '../../../shared/dates.ts'
import { normalizeIdCardKey } from '../../../shared/identity.ts'
import {
  comparePerformanceMonths,
  PERFORMANCE_COLUMN_WIDTHS,
  type PerformanceMonth,
  type PerformancePayrollRequest,
  type PerformancePayrollResult,
  type PerformancePayrollRow,
  performanceMonthOf,
} from '../../../shared/payroll/history/performance.ts'
import {
  type Period,
  payrollPeriodKey,
  readExactPeriod,
  samePeriod,
} from '../../../shared/periods.ts'
import { toTrimmedText, withoutReservedSigns } from '../../../shared/text.ts'
import { findIdCardColumn, findStatusColumn } from '../../../shared/worksheets/personnel.ts'
import { now } from '../../app/clock.ts'
import { type Connection, getDatabase, quoteIdentifier } from '../../app/database/index.ts'
import { dataOutputFilePath } from '../../app/instance/index.ts'
import { readUnitSettings } from '../../app/settings/index.ts'
import { buildSheetRowsXlsx, saveWorkbook } from '../../workbooks/index.ts'
import { getWorksheetByName, tableNameOf } from '../../worksheets/definitions/index.ts'
import { listHistorySalaryRecordsForPeriod } from '../history/index.ts'

/** Compares two months of the archive and writes the year's performance pay as a workbook. */
export async function generatePerformancePayrollFromHistory(
  request: PerformancePayrollRequest,
): Promise<PerformancePayrollResult> {
  const periods = chosenPeriods(request)
  const db = await getDatabase()
  const months = periods.map((period) => loadHistoryPeriodForPerformance(db, period))
  assertMonthsAreUsable(months)

  const [first, second] = months
  // All that the comparison returns besides its rows is passed on as it is, so a count added there
  // reaches the caller too.
  const { rows, ...counts } = comparePerformanceMonths(
    first,
    second,
    loadPersonnelStatusByIdCard(db),
  )
  // The unit name from the settings goes first; if it is blank, the name found in the first month
  // and then in the second is used.
  const unitName = readUnitSettings(db).unitFullName.trim() || first.unitName || second.unitName
  const filePath = await writePerformancePayrollSheet(fileNameOf(unitName, periods), rows)
  return { ok: true, filePath, rowCount: rows.length, ...counts }
}

/**
 * Accepts a request that is absent or incomplete: unreadable periods come out empty and end in the
 * same message as two equal months. The order asked for is kept.
 */
function chosenPeriods(request?: Partial<PerformancePayrollRequest>): Period[] {
  const [first, second] = [request?.firstPeriod, request?.secondPeriod].map((period) =>
    readExactPeriod(period?.year, period?.month),
  )
  if (!first || !second || samePeriod(first, second)) throw new Error('请选择两个不同月份')
  return [first, second]
}

function loadHistoryPeriodForPerformance(db: Connection, period: Period): PerformanceMonth {
  return performanceMonthOf(period, listHistorySalaryRecordsForPeriod(db, period))
}

/**
 * Collects all months with the same trouble into one message, such as 2025-02、2025-12.
 */
function assertMonthsAreUsable(months: readonly PerformanceMonth[]) {
  const named = (isMeant: (month: PerformanceMonth) => boolean) =>
    months
      .filter(isMeant)
      .map(({ period }) => payrollPeriodKey(period))
      .join('、')
  // This has to come before the check for people. A month without records has no people either,
  // and would otherwise be blamed on its salary category when it needs a sync.
  const missing = named(({ sourceRecordCount }) => !sourceRecordCount)
  if (missing) throw new Error(`本地历史工资信息表中没有 ${missing} 数据，请先同步本地历史数据`)
  const empty = named(({ people }) => !people.length)
  if (empty)
    throw new Error(
      `${empty} 的历史工资信息表中没有工资类别为“事业”的001基本工资批次人员，不能生成绩效工资`,
    )
}

/**
 * The columns are looked up in the worksheet definition, so their names are not fixed here.
 * Without both of them a person's whereabouts cannot be told, and generation stops.
 */
function loadPersonnelStatusByIdCard(db: Connection): Map<string, string> {
  const worksheet = getWorksheetByName('人事信息')
  const idCard = findIdCardColumn(worksheet)?.columnName
  const status = findStatusColumn(worksheet)?.columnName
  if (!idCard || !status)
    throw new Error('人事信息缺少身份证号码或人员状态字段，无法判断后月缺失人员的去向')
  const rows = db.all(`
    SELECT ${quoteIdentifier(idCard)} AS idCard, ${quoteIdentifier(status)} AS status
    FROM ${tableNameOf(worksheet)}
    ORDER BY id`)
  // Rows come in order of id, so if an identity number occurs twice, the status of the later row
  // stands.
  return new Map(rows.map((row) => [normalizeIdCardKey(row.idCard), toTrimmedText(row.status)]))
}

/** Ends in the UTC time down to the tenth of a second: 20250301_083015_4. */
function fileNameOf(unitName: string, periods: readonly Period[]): string {
  // A name that is empty once its reserved signs are gone becomes 结果表.
  const unit = withoutReservedSigns(unitName) || '结果表'
  const stamp = utcTimestamp(now(), '_', 1)
  return `${unit}绩效工资_${periods.map(payrollPeriodKey).join('_')}_${stamp}.xlsx`
}

async function writePerformancePayrollSheet(
  fileName: string,
  rows: readonly PerformancePayrollRow[],
): Promise<string> {
  // The width table also sets which columns there are and in what order. Headers, cells and widths
  // all follow its keys, so a new column needs an entry there to appear.
  const headers = Object.keys(PERFORMANCE_COLUMN_WIDTHS) as (keyof PerformancePayrollRow)[]
  const bytes = await buildSheetRowsXlsx(
    '绩效工资',
    [headers, ...rows.map((row) => headers.map((header) => row[header]))],
    Object.values(PERFORMANCE_COLUMN_WIDTHS),
  )
  // The name is chosen only now: nobody can take it before the file is there.
  const filePath = dataOutputFilePath(fileName)
  saveWorkbook(filePath, bytes)
  return filePath
}
