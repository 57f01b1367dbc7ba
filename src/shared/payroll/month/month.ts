/** What the month's two workflows work on, and what they and the close answer. */

import type { Period } from '../../periods.ts'
import type { WorkflowResult } from '../../worksheets/workflows.ts'
import type { PayrollReportSnapshot } from '../outputs/report.ts'
import type { MonthlyPayrollRun } from '../runs/runs.ts'
import type { ParsedMonthlySources, ParsedSalaryWorkbook, TaxAmounts } from '../sources/sources.ts'
import type { SalaryWriteBackPreview, WriteBackSummary } from '../write-back/write-back.ts'
import type { NormalizedMonthlyPayrollInput } from './input.ts'

export const PREPROCESS_WORKFLOW_KEY = 'monthly-payroll.preprocess'
export const PREPROCESS_WORKFLOW_NAME = '月度工资报账预处理'
export const GENERATE_WORKFLOW_KEY = 'monthly-payroll.generate'
export const GENERATE_WORKFLOW_NAME = '月度工资报账汇总生成'

/** The month's files, read and checked. `salary` has the month's tax applied. */
export interface MonthSources extends ParsedMonthlySources {
  input: NormalizedMonthlyPayrollInput
  period: Period
  /** Of the files, taken before they were read. */
  sourceHash: string
  /** The salary workbook as its file has it. */
  receivedSalary?: ParsedSalaryWorkbook
  /** `salary` again, but only where it is the month's authority. */
  workbook?: ParsedSalaryWorkbook
  taxes: TaxAmounts
}

export interface MonthlyPayrollWorkflowResult extends WorkflowResult {
  /** The differences that wait for the user; the same input with this token writes them. */
  payrollWriteReview?: SalaryWriteBackPreview
  /** Of a preprocess that held a salary workbook against the tables. */
  monthlyPayrollWriteBack?: WriteBackSummary
  /** Detail lines to some of the messages and warnings. */
  messageTooltips?: { message: string; lines: string[] }[]
  /** Of a generation, also one that failed the review. */
  monthlyPayrollReport?: PayrollReportSnapshot
}

export interface PeriodAdvance {
  from: Period
  to: Period
  worksheetRows: { worksheetName: string; rowCount: number }[]
}

export interface MonthCloseResult {
  run: MonthlyPayrollRun
  archiveDir: string
  /** The manifest is the last. */
  files: string[]
  /** The names of source files that stayed where they are, and may be taken for the next month's. */
  leftFiles?: string[]
  /** Absent when the month had been closed before. */
  periodAdvance?: PeriodAdvance
}
