import { formatPeriodZh, type Period, samePeriod } from '../periods.ts'
import { isSalaryWorksheetName } from './personnel.ts'

/** The months of one salary worksheet, with the rows that name none counted apart. */
export interface SalaryTablePeriodSummary {
  worksheetName: string
  totalRows: number
  invalidRows: number
  periods: (Period & { rowCount: number })[]
}

export function assertSalaryTablesAtTargetPeriod(
  summaries: readonly SalaryTablePeriodSummary[],
  target: Period,
  mayAwaitDecision = false,
) {
  const invalid = summaries
    .filter(({ invalidRows }) => invalidRows > 0)
    .map(({ worksheetName, invalidRows }) => `${worksheetName}${invalidRows}行`)
  if (invalid.length)
    throw new Error(
      `三张工资表存在业务年度/月份为空或无效的数据，不能生成报账：${invalid.join('、')}。请先修正月份。`,
    )

  const others = summaries.flatMap(({ worksheetName, periods }) =>
    periods
      .filter((period) => !samePeriod(period, target))
      .map((period) => `${worksheetName}${formatPeriodZh(period)}${period.rowCount}行`),
  )
  // Whoever corrects the month by hand keeps the back pay that its close has paid, or loses what it cleared.
  const advice = mayAwaitDecision
    ? '请先同步两台电脑，并在「同步数据」里处理冲突（可能列在另一台电脑上），再同步一次，月份会随之一致。两台都没有冲突时，才修正表内业务月份，并核对补发工资，以免漏发或再发一次。'
    : '请先完成上月月结或修正表内业务月份后再生成。'
  if (others.length)
    throw new Error(
      `三张工资表必须全部为${formatPeriodZh(target)}数据，当前还有：${others.join('、')}。${advice}`,
    )
}

/** Tells whether all salary rows still stand in the closed month or have moved to the next one. */
export function classifySalaryTablesCloseSide(
  tables: readonly { totalRows: number; fromRows: number; toRows: number }[],
): 'empty' | 'from' | 'to' | 'mixed' {
  const sum = (key: 'totalRows' | 'fromRows' | 'toRows') =>
    tables.reduce((total, table) => total + table[key], 0)
  const total = sum('totalRows')
  if (total === 0) return 'empty'
  if (sum('fromRows') === total) return 'from'
  return sum('toRows') === total ? 'to' : 'mixed'
}

/** A salary worksheet that holds rows only takes new people; other worksheets have no such rule. */
export function salaryTableImportMode(
  worksheetName: string,
  existingRowCount: number,
): 'append-only' | 'full' | undefined {
  if (!isSalaryWorksheetName(worksheetName)) return undefined
  return existingRowCount > 0 ? 'append-only' : 'full'
}

export function describeAppendOnlyImport(result: {
  worksheetName: string
  inserted: number
  skipped: number
}): string {
  const { worksheetName, inserted, skipped } = result
  const summary = `${worksheetName} 已有数据，本次只补入新增人员：新增 ${inserted} 行，跳过已存在 ${skipped} 行。`
  return skipped > 0
    ? `${summary}三张工资表是本地权威来源，导入不会改动已有行；确需整体替换请先清空该表再导入。`
    : summary
}
