/*
 * Settles which month the payroll may process and checks that the month's data agree with it. The
 * month asked for goes through assertProcessablePeriod, which either yields a period or throws,
 * and that period is what the social security and tax files are then validated against. The salary
 * tables in the database are a separate path: their rows are counted per month and the summaries
 * handed to a shared assertion. Both the default month and the permitted one come from the app's
 * clock, so a changed clock changes the outcome.
 */
import type { MonthlyPayrollInput } from '../../../shared/payroll/month/input.ts'
import {
  describeSourcePeriods,
  validateMonthlyPayrollSourcePeriods,
} from '../../../shared/payroll/sources/source-periods.ts'
import type { SourcePeriodInspection } from '../../../shared/payroll/sources/sources.ts'
import {
  formatPeriodZh,
  type Period,
  parsePeriodParts,
  payrollPeriodKey,
  periodOfDate,
  samePeriod,
} from '../../../shared/periods.ts'
import { SALARY_WORKSHEET_NAMES } from '../../../shared/worksheets/salary.ts'
import {
  assertSalaryTablesAtTargetPeriod,
  type SalaryTablePeriodSummary,
} from '../../../shared/worksheets/salary-tables.ts'
import { findWorksheetColumn } from '../../../shared/worksheets/worksheets.ts'
import { now } from '../../app/clock.ts'
import { type Connection, getDatabaseSync, quoteIdentifier } from '../../app/database/index.ts'
import { getWorksheetByName, tableNameOf } from '../../worksheets/definitions/index.ts'
import { findMonthLeftOpen, mayAwaitMonthDecision } from '../runs/index.ts'
import { parseSocialSecurityWorkbook } from './declaration.ts'
import { listScopeWarnings } from './scope-warnings.ts'
import { parseTaxWorkbook } from './tax-file.ts'

/** Reads only the files: the workflows check the salary tables. */
export async function inspectMonthlyPayrollSourcePeriods(
  input?: MonthlyPayrollInput,
): Promise<SourcePeriodInspection> {
  const period = assertProcessablePeriod(input)
  const { socialSecurityWorkbookPath: socialPath, taxWorkbookPath: taxPath } = input ?? {}
  // The two files don't depend on each other and are parsed together. A path that is absent leaves
  // undefined, and one failed parse fails the whole inspection.
  const [socialSecurity, tax] = await Promise.all([
    socialPath ? parseSocialSecurityWorkbook(socialPath, payrollPeriodKey(period)) : undefined,
    taxPath ? parseTaxWorkbook(taxPath) : undefined,
  ])
  // Whatever is thrown here ends the inspection before the salary workbook is opened for its
  // warnings.
  validateMonthlyPayrollSourcePeriods(period, socialSecurity, tax)
  const warnings = await listScopeWarnings(period, input ?? {})
  return { ...describeSourcePeriods(period, socialSecurity, tax), warnings }
}

/** The month of the input: the calendar's, or an earlier one that was left open. */
export function assertProcessablePeriod(input?: MonthlyPayrollInput): Period {
  const [asked, today] = [periodOfInput(input), periodOfDate(now())]
  if (samePeriod(asked, today)) return today
  const leftOpen = findMonthLeftOpen(getDatabaseSync())
  // Just the one month found open passes: in April 2025 with March left open, March is accepted
  // and February throws.
  if (leftOpen && samePeriod(asked, leftOpen)) return leftOpen
  throw new Error(`工资报账只能处理当月业务，请切回${formatPeriodZh(today)}。`)
}

export function periodOfInput(input?: MonthlyPayrollInput): Period {
  const today = periodOfDate(now())
  // Year and month fall back separately, so an input with month 3 alone, given in April 2025,
  // means March 2025.
  return { year: Number(input?.year ?? today.year), month: Number(input?.month ?? today.month) }
}

export function assertIntegratedTablesMatchPeriod(db: Connection, period: Period) {
  const summaries = SALARY_WORKSHEET_NAMES.map((name) => summarizeSalaryTablePeriods(db, name))
  const held = summaries.flatMap(({ periods }) => periods)
  assertSalaryTablesAtTargetPeriod(summaries, period, mayAwaitMonthDecision(db, period, held))
}

function summarizeSalaryTablePeriods(
  db: Connection,
  worksheetName: string,
): SalaryTablePeriodSummary {
  const worksheet = getWorksheetByName(worksheetName)
  const year = findWorksheetColumn(worksheet, '业务年度')
  const month = findWorksheetColumn(worksheet, '月份')
  if (!year || !month) throw new Error(`${worksheetName}缺少业务年度或月份字段，不能校验工资期间。`)

  // Groups form on the stored values, before any parsing, so unreadable years or months arrive
  // here as groups of their own.
  const groups = db.all(`
    SELECT ${quoteIdentifier(year.columnName)} AS year, ${quoteIdentifier(month.columnName)} AS month,
      COUNT(*) AS rowCount
    FROM ${tableNameOf(worksheet)}
    GROUP BY 1, 2`)
  const summary: SalaryTablePeriodSummary = {
    worksheetName,
    totalRows: 0,
    invalidRows: 0,
    periods: [],
  }
  for (const group of groups) {
    const period = parsePeriodParts(group.year, group.month)
    const rowCount = Number(group.rowCount)
    summary.totalRows += rowCount
    // Rows without a readable month are counted rather than dropped, so totalRows equals
    // invalidRows plus the rowCount of the periods. An empty table gives zeros and no periods.
    if (period) summary.periods.push({ ...period, rowCount })
    else summary.invalidRows += rowCount
  }
  return summary
}
