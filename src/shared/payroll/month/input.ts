import type { MonthlyPayrollSettings } from '../../app/settings.ts'
import { distinct } from '../../lists.ts'
import { toTrimmedText } from '../../text.ts'

/** Which is authoritative: the local salary tables (`integrated`) or the salary workbook. */
export type DataSourceMode = MonthlyPayrollSettings['dataSourceMode']

/** What the month page sends to preprocess and generation. */
export interface MonthlyPayrollInput {
  /** Today's where absent. */
  year?: number
  month?: number
  dataSourceMode?: DataSourceMode
  salaryWorkbookPath?: string
  socialSecurityWorkbookPath?: string
  taxWorkbookPath?: string
  /** The other tax files at hand: none may hold tax that the one in use lacks. */
  furtherTaxWorkbookPaths?: string[]
  processScope?: 'salary' | 'salary-social'
  confirmWriteBack?: boolean
  confirmIdentityFallback?: boolean
  /** The fields and people chosen for the salary import file. */
  salaryImportFields?: string[]
  salaryImportIdCards?: string[]
  /** Of the list of differences that the user has confirmed. */
  payrollReviewToken?: string
}

export type NormalizedMonthlyPayrollInput = MonthlyPayrollInput &
  Required<Pick<MonthlyPayrollInput, 'dataSourceMode' | 'processScope'>>

export interface MonthlyPayrollWorkflowInput {
  monthlyPayroll?: MonthlyPayrollInput
}

/** The scope follows from the declaration being there, whatever the sender wrote. */
export function normalizeMonthlyPayrollInput(
  input?: MonthlyPayrollInput,
): NormalizedMonthlyPayrollInput {
  const { socialSecurityWorkbookPath, ...others } = input ?? {}
  return {
    ...others,
    ...(socialSecurityWorkbookPath && { socialSecurityWorkbookPath }),
    dataSourceMode: normalizeDataSourceMode(others.dataSourceMode),
    processScope: socialSecurityWorkbookPath ? 'salary-social' : 'salary',
  }
}

export function normalizeDataSourceMode(value: unknown): DataSourceMode {
  return value === 'integrated' ? 'integrated' : 'salary-workbook'
}

export function isIntegratedDataSource(input?: MonthlyPayrollInput): boolean {
  return input?.dataSourceMode === 'integrated'
}

/** The distinct texts that are not empty, trimmed, in the order in which they first stand. */
export function normalizeList(texts: readonly string[] = []): string[] {
  return distinct(texts.map(toTrimmedText).filter(Boolean))
}
