/*
 * Turns the parsed sources of a month into the entries that a registration stores: kind, path, row
 * count, total amount and a summary. A file gets an entry only if it has both a path and a parsed
 * result, and the figures for each kind come from a helper of its own.
 */
import { sumMoney } from '../../../shared/money.ts'
import {
  isIntegratedDataSource,
  type MonthlyPayrollInput,
} from '../../../shared/payroll/month/input.ts'
import type {
  ParsedMonthlySources,
  ParsedSalaryWorkbook,
  ParsedSocialSecurityFile,
  ParsedTaxFile,
  SourceFileVersion,
} from '../../../shared/payroll/sources/sources.ts'

/** What a registration records of one file. */
export type MonthlyPayrollSourceEntry = Pick<
  SourceFileVersion,
  'kind' | 'filePath' | 'rowCount' | 'totalAmount' | 'summary'
>

export function collectMonthlyPayrollSourceEntries(
  input: MonthlyPayrollInput,
  { salary, socialSecurity, tax }: ParsedMonthlySources,
): MonthlyPayrollSourceEntry[] {
  const { salaryWorkbookPath, socialSecurityWorkbookPath, taxWorkbookPath } = input
  const entries: MonthlyPayrollSourceEntry[] = []
  // With an integrated data source the salary workbook gets no entry, even if a path is given.
  if (salaryWorkbookPath && salary && !isIntegratedDataSource(input))
    entries.push({ kind: 'salary', filePath: salaryWorkbookPath, ...salaryFigures(salary) })
  if (socialSecurityWorkbookPath && socialSecurity)
    entries.push({
      kind: 'social',
      filePath: socialSecurityWorkbookPath,
      ...declarationFigures(socialSecurity),
    })
  if (taxWorkbookPath && tax)
    entries.push({ kind: 'tax', filePath: taxWorkbookPath, ...taxFigures(tax) })
  return entries
}

/**
 * Totals that the workbook lacks count as 0. The row count is that of people, active and survivors
 * together.
 */
function salaryFigures({ active, survivor, activePeople, survivorPeople }: ParsedSalaryWorkbook) {
  const summary = {
    activePeople: activePeople.length,
    survivorPeople: survivorPeople.length,
    activeActualPay: active.实发工资合计 ?? 0,
    survivorActualPay: survivor.合计 ?? 0,
  }
  return {
    rowCount: summary.activePeople + summary.survivorPeople,
    totalAmount: sumMoney([summary.activeActualPay, summary.survivorActualPay]),
    summary,
  }
}

/**
 * For items of 0.1 and 0.2 the total is 0.3 and itemCount 2, while rowCount is taken over from the
 * parser.
 */
function declarationFigures({ byItem, rowCount }: ParsedSocialSecurityFile) {
  const amounts = Object.values(byItem)
  const total = sumMoney(amounts)
  return { rowCount, totalAmount: total, summary: { rowCount, itemCount: amounts.length, total } }
}

/**
 * Counts the rows as added up by the parser, not the lines of the sheet.
 */
function taxFigures({ rows, missingIdCards, totalTax }: ParsedTaxFile) {
  const summary = { rowCount: rows.length, missingIdCards: missingIdCards.length, totalTax }
  return { rowCount: rows.length, totalAmount: totalTax, summary }
}
