/*
 * Raises 工龄 and 乡镇工作年限 in 乡镇补贴 by the calendar years passed since a row's 执行时间, moves that date to
 * January of the current year, and looks up the standard again. This happens for the whole table
 * once a year, guarded by a saved year, or for one import batch without that guard. Both ways
 * share the same two updates, which have to run in this order because the lookup uses the new
 * years. The moved date keeps a second run in the same year from adding anything.
 */
import { messageOf } from '../../../shared/text.ts'
import { type WorkflowResult, workflowSuccessResult } from '../../../shared/worksheets/workflows.ts'
import { requireWorksheetColumn } from '../../../shared/worksheets/worksheets.ts'
import { now } from '../../app/clock.ts'
import {
  type Connection,
  quoteIdentifier,
  type SqlValue,
  transact,
} from '../../app/database/index.ts'
import { isFirstSyncBaselineIncomplete } from '../../app/requests/index.ts'
import { getSetting, setSetting } from '../../app/settings/index.ts'
import { getWorksheetByName, tableNameOf } from '../definitions/index.ts'
import { findSalaryTablesPeriod } from '../salary/index.ts'

const WORKFLOW_NAME = '调整乡镇补贴'
const LAST_YEAR_KEY = 'township_allowance_last_annual_increase_year'

interface TownshipYearlyIncrement extends Omit<WorkflowResult, 'ok'> {
  /** False when this year's increment was done before, or is not due yet. */
  applied: boolean
  /**
   * The calendar year that was checked, given also when nothing was applied.
   */
  year: number
}

/** Once a year everybody has served a year longer, and the standard is looked up again. */
export async function applyTownshipAllowanceYearlyIncrement(
  today = now(),
): Promise<TownshipYearlyIncrement> {
  const year = today.getFullYear()
  try {
    // The check, the changes to the rows and the saved year share one transaction, so a failure
    // leaves the year open for another attempt.
    return await transact((db) => {
      if (!isIncrementDue(db, year))
        return { applied: false, year, affectedRows: 0, messages: [], warnings: [] }
      const { affectedRows, messages, warnings } = incrementTownshipAllowanceYears(db, today)
      // Saved even when no row was due, so the table is gone through once for the year.
      setSetting(db, LAST_YEAR_KEY, String(year))
      return { applied: true, year, affectedRows, messages, warnings }
    })
  } catch (cause) {
    throw new Error(`${WORKFLOW_NAME} 执行失败：${messageOf(cause)}`, { cause })
  }
}

/** The salary tables confirm the year: years added under a wrong clock could not be taken back. */
function isIncrementDue(db: Connection, year: number): boolean {
  // With no saved year the comparison uses 0. A saved year later than the clock's also refuses,
  // which covers a clock set back.
  if (isFirstSyncBaselineIncomplete(db) || (readLastIncreaseYear(db) ?? 0) >= year) return false
  const period = findSalaryTablesPeriod()
  // Empty salary tables do not hold the increment back. For 2025, tables that stand at December
  // 2024 are enough, while November 2024 is still too early.
  return !period || period.year >= year || (period.year === year - 1 && period.month === 12)
}

/** Brings the rows of one import up to the current year, inside the import's transaction. */
export function incrementTownshipAllowanceForImportBatch(
  db: Connection,
  importBatchId: number,
  today = now(),
): { adjustedRows: number; refreshedRows: number } {
  const isImported: Condition = {
    sql: `allowance.id IN (
      SELECT record_id
      FROM import_batch_rows
      WHERE batch_id = ? AND worksheet_name = '乡镇补贴')`,
    parameters: [importBatchId],
  }
  // The properties are evaluated from top to bottom, so the years are added before the standard is
  // looked up by them. Swapping the two would pay by the old years.
  return {
    adjustedRows: addElapsedYears(db, today.getFullYear(), isImported),
    refreshedRows: updateStandardFromYearBrackets(db, isImported).found,
  }
}

/**
 * A piece of a WHERE clause with the values for its placeholders. The statements that use it name
 * the table allowance, and its values go last because its text stands last.
 */
interface Condition {
  sql: string
  parameters: SqlValue[]
}

const EVERY_ROW: Condition = { sql: '1 = 1', parameters: [] }

function incrementTownshipAllowanceYears(db: Connection, today: Date): WorkflowResult {
  const year = today.getFullYear()
  const { table, effectiveYear } = allowanceNames()
  // Counted before any row is changed: afterwards the rows just increased would carry this year
  // and be counted as ahead. A date that does not start with a number casts to 0, and an empty one
  // is NULL or 0, so both count as invalid.
  const { ahead, invalid } = db.get<{ ahead: number; invalid: number }>(
    `
    SELECT
      COUNT(*) FILTER (WHERE ${effectiveYear} >= ?) AS ahead,
      COUNT(*) FILTER (WHERE IFNULL(${effectiveYear}, 0) NOT BETWEEN 1900 AND 2100) AS invalid
    FROM ${table}`,
    [year],
  ) ?? { ahead: 0, invalid: 0 }

  // The time of change is passed here but not by the import, where md_updated_at keeps its value.
  const due = addElapsedYears(db, year, EVERY_ROW, today.toISOString())
  const refresh = refreshTownshipAllowanceStandards(db)
  const message =
    due > 0
      ? `已按执行时间递增 ${due} 条乡镇补贴记录的工龄、乡镇工作年限，并联动刷新新标准 ${refresh.affectedRows} 条`
      : `乡镇补贴执行时间已是 ${year} 年，本次无需递增`
  const warnings = [
    ...refresh.warnings,
    ahead > 0 && `有 ${ahead} 条乡镇补贴记录执行时间已是 ${year} 年或以后，本次未递增`,
    invalid > 0 && `有 ${invalid} 条乡镇补贴记录缺少有效执行时间，本次未自动递增`,
  ].filter((warning) => warning !== false)
  return workflowSuccessResult(WORKFLOW_NAME, due, [message], warnings)
}

function refreshTownshipAllowanceStandards(db: Connection) {
  // The refresh covers the whole table, not just the increased rows, so a changed lookup also
  // reaches people whose date is already of this year.
  const { found, missing } = updateStandardFromYearBrackets(db, EVERY_ROW)
  const warning = `有 ${missing} 条记录在"乡镇工作年限对照"中未找到匹配年限段，请补充对照表`
  return { affectedRows: found, warnings: missing > 0 ? [warning] : [] }
}

/** Answers how many rows stood in an earlier year and now stand in this one. */
function addElapsedYears(
  db: Connection,
  year: number,
  condition: Condition,
  updatedAt?: string,
): number {
  const { table, service, years, standard, formerStandard, effectiveFrom, effectiveYear } =
    allowanceNames()
  // SQLite reads the old row on the right side of each assignment, so both sums still see the
  // former date although it is replaced in the same statement. From 2021 to 2024, a 工龄 of 10
  // becomes 10 + 2024 - 2021 = 13. The values have to follow the order of the question marks, and
  // the upper bound of year - 1 leaves out rows already in this year.
  return db.run(
    `
    UPDATE ${table} AS allowance
    SET ${formerStandard} = ${standard},
      ${service} = IFNULL(${service}, 0) + ? - ${effectiveYear},
      ${years} = IFNULL(${years}, 0) + ? - ${effectiveYear},
      ${effectiveFrom} = ?,
      md_updated_at = IFNULL(?, md_updated_at)
    WHERE ${effectiveYear} BETWEEN 1900 AND ? AND ${condition.sql}`,
    [year, year, `${year}.01`, updatedAt, year - 1, ...condition.parameters],
  ).changes
}

/** Looks up the standard of the rows by their years; answers for how many there is one. */
function updateStandardFromYearBrackets(db: Connection, condition: Condition) {
  const { table, years, standard } = allowanceNames()
  const lookup = getWorksheetByName('乡镇工作年限对照')
  const column = (field: string) =>
    quoteIdentifier(requireWorksheetColumn(lookup, field).columnName)
  const rates = `${tableNameOf(lookup)} AS rate`
  // Compared as numbers, since as text a bound of 6 would sort above 11.
  const bound = `CAST(rate.${column('乡镇工作年限')} AS REAL)`
  const served = `CAST(allowance.${years} AS REAL)`
  // Rows without 乡镇工作年限 are neither looked up nor counted as missing.
  const rows = `IFNULL(allowance.${years}, '') <> '' AND ${condition.sql}`

  // An emptied lookup must not empty everybody's standard.
  db.run(
    `
    UPDATE ${table} AS allowance
    SET ${standard} = (
      SELECT rate.${column('金额')}
      FROM ${rates}
      WHERE ${bound} <= ${served}
      ORDER BY ${bound} DESC
      LIMIT 1)
    WHERE ${rows} AND EXISTS (SELECT 1 FROM ${rates})`,
    condition.parameters,
  )
  // A row has a bracket when its years reach the lowest bound. With bounds 1, 6 and 11, 5 years
  // take the bracket from 1, while 0.5 years take none and count as missing. An empty lookup has
  // no lowest bound, so found is 0 and the rows are all reported missing.
  const { found, total } = db.get<{ found: number; total: number }>(
    `
    SELECT
      COUNT(*) FILTER (WHERE ${served} >= (SELECT MIN(${bound}) FROM ${rates})) AS found,
      COUNT(*) AS total
    FROM ${table} AS allowance
    WHERE ${rows}`,
    condition.parameters,
  ) ?? { found: 0, total: 0 }
  return { found, missing: total - found }
}

function allowanceNames() {
  const worksheet = getWorksheetByName('乡镇补贴')
  const column = (field: string) =>
    quoteIdentifier(requireWorksheetColumn(worksheet, field).columnName)
  // The year is read from the first four characters after trimming, so ' 2021.07' and '2021年' both
  // give 2021.
  const effectiveFrom = column('执行时间')
  return {
    table: tableNameOf(worksheet),
    service: column('工龄'),
    years: column('乡镇工作年限'),
    standard: column('新标准'),
    formerStandard: column('原标准'),
    effectiveFrom,
    effectiveYear: `CAST(SUBSTR(TRIM(${effectiveFrom}), 1, 4) AS INTEGER)`,
  }
}

export function readLastIncreaseYear(db: Connection): number | null {
  // A setting that is absent or not a number ends up as null, and so does 0.
  return Number(getSetting(db, LAST_YEAR_KEY)) || null
}
