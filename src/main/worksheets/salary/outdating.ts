import { type Period, parsePeriodParts } from '../../../shared/periods.ts'
import { isSalaryWorksheetName } from '../../../shared/worksheets/personnel.ts'
import {
  findWorksheetColumn,
  type WorksheetDefinition,
} from '../../../shared/worksheets/worksheets.ts'
import { now } from '../../app/clock.ts'
import { type Connection, quoteIdentifier, type SqlValue } from '../../app/database/index.ts'
import { tableNameOf } from '../definitions/index.ts'
import { fingerprintSalaryTables } from './fingerprint.ts'

const LOCAL_SALARY_CHANGED_REASON = '本地工资数据已修改，请重新生成报表'
export const RUN_REGENERATED_REASON = '同月已重新生成工资报账结果'

/**
 * Marks the payroll runs outdated that were generated from the matching rows. Runs inside the
 * writer's transaction: before the rows change and, where their month may change, after it too.
 */
export function outdateRunsForTouchedSalaryRows(
  db: Connection,
  worksheet: WorksheetDefinition,
  whereSql = '1 = 1',
  parameters: readonly SqlValue[] = [],
) {
  if (!isSalaryWorksheetName(worksheet.name)) return
  const year = findWorksheetColumn(worksheet, '业务年度')
  const month = findWorksheetColumn(worksheet, '月份')
  if (!year || !month) throw new Error(`${worksheet.name}缺少业务年度或月份，不能安全修改工资`)

  const periods = db
    .all(
      `
      SELECT DISTINCT ${quoteIdentifier(year.columnName)} AS year, ${quoteIdentifier(month.columnName)} AS month
      FROM ${tableNameOf(worksheet)}
      WHERE ${whereSql}`,
      parameters,
    )
    .map((row) => parsePeriodParts(row.year, row.month))
  const validPeriods = periods.filter((period) => period !== undefined)
  outdateRunsForPeriods(db, validPeriods, {
    reason: LOCAL_SALARY_CHANGED_REASON,
    // A row without a readable month may have gone into any run.
    allPeriods: validPeriods.length < periods.length,
  })
}

export function outdateRunsForPeriods(
  db: Connection,
  periods: readonly Period[],
  { reason, allPeriods = false }: { reason: string; allPeriods?: boolean },
) {
  if (allPeriods) markMonthlyPayrollRunsOutdatedWhere(db, '1 = 1', [], reason)
  else if (periods.length)
    markMonthlyPayrollRunsOutdatedWhere(
      db,
      periods.map(() => '(year = ? AND month = ?)').join(' OR '),
      periods.flatMap(({ year, month }) => [year, month]),
      reason,
    )
}

export function outdateRunsByIds(db: Connection, runIds: readonly number[], reason: string) {
  if (runIds.length)
    markMonthlyPayrollRunsOutdatedWhere(
      db,
      'id IN (SELECT value FROM json_each(?))',
      [JSON.stringify(runIds)],
      reason,
    )
}

/** A run in the recycle bin has missed whatever would have outdated it since that batch deleted it. */
export function outdateRestoredRuns(db: Connection, runIds: readonly number[], batchId: number) {
  const outdateWhere = (conditionSql: string, parameters: SqlValue[], reason: string) =>
    markMonthlyPayrollRunsOutdatedWhere(
      db,
      `id IN (SELECT value FROM json_each(?)) AND ${conditionSql}`,
      [JSON.stringify(runIds), ...parameters],
      reason,
    )
  const isSuperseded = `
    EXISTS (
      SELECT 1
      FROM monthly_payroll_runs AS other
      WHERE other.id <> monthly_payroll_runs.id
        AND other.year = monthly_payroll_runs.year
        AND other.month = monthly_payroll_runs.month
        AND (other.archived_at IS NOT NULL OR other.is_outdated = 0))`
  outdateWhere(isSuperseded, [], RUN_REGENERATED_REASON)
  outdateWhere(
    `salary_tables_fingerprint NOT IN ('', ?)`,
    [fingerprintSalaryTables() ?? ''],
    LOCAL_SALARY_CHANGED_REASON,
  )
  // A run pays the school-hired staff's insurance of its month, and their tax of the last.
  const hasNewerLedger = `
    EXISTS (
      SELECT 1
      FROM temporary_payroll_periods AS ledger
      WHERE ledger.created_at >= (SELECT created_at FROM operation_batches WHERE id = ?)
        AND 12 * (monthly_payroll_runs.year - ledger.year) + monthly_payroll_runs.month - ledger.month
          IN (0, 1))`
  outdateWhere(hasNewerLedger, [batchId], '校聘工资已修改，请重新生成报表')
}

/**
 * An archived run is never touched. An outdated one keeps its first reason and time; with
 * `includesOutdated` what it has pushed since needs a new push too.
 */
export function markMonthlyPayrollRunsOutdatedWhere(
  db: Connection,
  whereSql: string,
  parameters: readonly SqlValue[],
  reason: string,
  { includesOutdated = false } = {},
) {
  const pushStatuses = ['insurance_push_status', 'voucher_push_status', 'salary_push_status']
  db.run(
    `
    UPDATE monthly_payroll_runs
    SET is_outdated = 1,
      outdated_at = COALESCE(outdated_at, ?),
      outdated_reason = COALESCE(outdated_reason, ?),
      ${pushStatuses
        .map(
          (status) =>
            `${status} = CASE ${status} WHEN 'success' THEN 'needs-repush' ELSE ${status} END`,
        )
        .join(',\n      ')}
    WHERE archived_at IS NULL
      AND (? OR COALESCE(is_outdated, 0) = 0)
      AND (${whereSql})`,
    [now().toISOString(), reason, Number(includesOutdated), ...parameters],
  )
}
