/*
 * Stops a restore whose salary snapshots do not all belong to one month, or to another month than
 * the salary tables hold now.
 */
import { parseJsonRecord } from '../../../shared/json.ts'
import { formatPeriodZh, readExactPeriod, samePeriod } from '../../../shared/periods.ts'
import { isSalaryWorksheetName } from '../../../shared/worksheets/personnel.ts'
import { findSalaryTablesPeriod } from '../salary/index.ts'

/**
 * Without a worksheet name the table name decides whether the row is a salary row.
 */
interface Snapshot {
  tableName: string
  worksheetName?: string | null
  beforeValues: string
}

/** The salary worksheets hold one month only: rows deleted in another month must not come back. */
export function assertRecycleSnapshotMatchesCurrentPeriod(
  batchId: number,
  snapshots: readonly Snapshot[],
) {
  // The first salary snapshot sets the month for the others. One without a readable month throws,
  // since it cannot be compared.
  const [period, ...others] = snapshots
    .filter(({ worksheetName, tableName }) => isSalaryWorksheetName(worksheetName || tableName))
    .map(({ beforeValues }) => {
      const values = parseJsonRecord(beforeValues) ?? {}
      const period = readExactPeriod(values.业务年度 ?? values.年度, values.月份)
      if (!period) throw new Error(`回收站批次 ${batchId} 的工资快照缺少有效业务期间，不能恢复。`)
      return period
    })
  // No salary rows in the batch, so no month to keep.
  if (!period) return
  if (!others.every((other) => samePeriod(other, period)))
    throw new Error('回收站批次包含多个工资月份，不能恢复到三张工资表。')

  // Tables without a month accept the snapshots of any single month.
  const current = findSalaryTablesPeriod()
  if (current && !samePeriod(current, period))
    throw new Error(
      `回收站工资快照是 ${formatPeriodZh(period)}，当前三张工资表是 ${formatPeriodZh(current)}，不能跨月恢复。请恢复对应月份的月结状态后再操作。`,
    )
}
