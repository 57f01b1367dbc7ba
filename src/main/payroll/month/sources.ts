/** The steps with which both workflows begin: read the month's files, and bring the tables in line. */

import { existsSync, statSync } from 'node:fs'
import type {
  MonthlyPayrollInput,
  NormalizedMonthlyPayrollInput,
} from '../../../shared/payroll/month/input.ts'
import type {
  MonthlyPayrollWorkflowResult,
  MonthSources,
} from '../../../shared/payroll/month/month.ts'
import { listWorkbookFaults } from '../../../shared/payroll/month/pay-causes.ts'
import { applyTaxToParsedSalary } from '../../../shared/payroll/month/salary-summary.ts'
import { validateMonthlyPayrollSourcePeriods } from '../../../shared/payroll/sources/source-periods.ts'
import { taxAmountsByIdCard } from '../../../shared/payroll/sources/sources.ts'
import { assertPaidPeopleHaveNumbers } from '../../../shared/payroll/tables/pay-faults.ts'
import type { SalaryWriteBackPlan } from '../../../shared/payroll/write-back/write-back.ts'
import { workbookDeductionTotalsByIdCard } from '../../../shared/payroll/write-back/write-back-plan.ts'
import { type Period, payrollPeriodKey, previousPayrollPeriod } from '../../../shared/periods.ts'
import { messageOf } from '../../../shared/text.ts'
import { SALARY_WORKSHEET_NAMES } from '../../../shared/worksheets/salary.ts'
import { workflowFailureResult } from '../../../shared/worksheets/workflows.ts'
import { getDatabase, transact } from '../../app/database/index.ts'
import { assertInsideBusinessRoots } from '../../app/instance/index.ts'
import { findSalaryTablesPeriod } from '../../worksheets/salary/index.ts'
import {
  assertIntegratedTablesMatchPeriod,
  parseSalaryWorkbook,
  parseSalaryWorkbookToPay,
  parseSocialSecurityWorkbook,
  parseTaxWorkbook,
  readFurtherTaxLists,
} from '../sources/index.ts'
import { splitSocialAndTaxForPeriod } from '../split/index.ts'
import { loadSalaryTable } from '../tables/index.ts'
import {
  confirmSalaryDifferences,
  recomputeOtherSalaryTotals,
  SalaryDifferencePreviewError,
  salaryTableActualPayTotal,
  sourceFilesFingerprint,
} from '../write-back/index.ts'

export async function readMonthSources(
  input: NormalizedMonthlyPayrollInput,
  period: Period,
): Promise<MonthSources> {
  const { salaryWorkbookPath, socialSecurityWorkbookPath: socialPath, taxWorkbookPath } = input
  assertIntegratedTablesMatchPeriod(await getDatabase(), period)
  // Files change people's rows and bring none, so that each would be refused for another reason.
  if (!findSalaryTablesPeriod())
    throw new Error(
      '工资数据里还没有人员。请先在“一体化系统”里登录并点“初始化工资数据”；工资已在另一台电脑上办理的，请先同步。',
    )
  const isWorkbookMode = input.dataSourceMode === 'salary-workbook'
  // The workbook's own people are held against the tables by the preprocess.
  assertPaidPeopleHaveNumbers(
    (isWorkbookMode && salaryWorkbookPath ? ['退休工资'] : SALARY_WORKSHEET_NAMES).map((name) =>
      loadSalaryTable(name),
    ),
  )
  assertSourceFiles({ 工资表: salaryWorkbookPath, 社保: socialPath, 个税: taxWorkbookPath })
  const furtherTaxPaths = listFurtherTaxFiles(input, period)
  const sourceHash = sourceFilesFingerprint(input)
  const parseSalary = isWorkbookMode ? parseSalaryWorkbookToPay : parseSalaryWorkbook
  const periodKey = payrollPeriodKey(period)
  const [receivedSalary, socialSecurity, tax] = await Promise.all([
    salaryWorkbookPath ? parseSalary(salaryWorkbookPath) : undefined,
    socialPath ? parseSocialSecurityWorkbook(socialPath, periodKey) : undefined,
    taxWorkbookPath ? parseTaxWorkbook(taxWorkbookPath) : undefined,
  ])
  if (tax)
    for (const file of furtherTaxPaths) tax.furtherLists.push(...(await readFurtherTaxLists(file)))
  validateMonthlyPayrollSourcePeriods(period, socialSecurity, tax)
  const basis = isWorkbookMode ? receivedSalary : undefined
  await splitSocialAndTaxForPeriod(periodKey, socialPath, tax, basis, socialSecurity).catch(
    (cause) => {
      const faults = basis ? listWorkbookFaults(basis) : []
      throw faults.length ? new Error([...faults, messageOf(cause)].join('\n'), { cause }) : cause
    },
  )

  const taxes = taxAmountsByIdCard(tax)
  const salary =
    receivedSalary && applyTaxToParsedSalary(receivedSalary, taxes, { clearTaxWhenMissing: !tax })
  return {
    input: { ...input, ...period },
    period,
    sourceHash,
    receivedSalary,
    salary,
    workbook: isWorkbookMode ? salary : undefined,
    socialSecurity,
    tax,
    taxes,
  }
}

/** Stops with the list of differences, unless there are none or the input has that list's token. */
export function writeBackSources(sources: MonthSources, activeWriteBackPlan?: SalaryWriteBackPlan) {
  const { input, sourceHash, workbook, tax, taxes } = sources
  return confirmSalaryDifferences(
    taxes,
    {
      clearTaxWhenMissing: !tax,
      recomputeBackpayInTaxCol: input.dataSourceMode === 'salary-workbook',
    },
    workbookDeductionTotalsByIdCard(workbook?.activePeople ?? []),
    { input, sourceHash, activeWriteBackPlan },
  )
}

/** A survivor's amount from the workbook stands only in the totals, which must then stay. */
export function settleSurvivorAndRetiredTotals({ workbook }: MonthSources) {
  return transact((db) => ({
    survivor: workbook
      ? salaryTableActualPayTotal('其他工资')
      : recomputeOtherSalaryTotals(db, '其他工资'),
    retired: recomputeOtherSalaryTotals(db, '退休工资'),
  }))
}

/** The answer of a workflow that has failed, or that waits for the user to confirm differences. */
export function stoppedResult(workflowName: string, error: unknown): MonthlyPayrollWorkflowResult {
  if (error instanceof SalaryDifferencePreviewError)
    return { ...refusedResult(error.message), payrollWriteReview: error.preview }
  console.warn(`${workflowName} 执行失败`, error)
  return workflowFailureResult(workflowName, error)
}

export function refusedResult(warning: string): MonthlyPayrollWorkflowResult {
  return { ok: false, affectedRows: 0, messages: [], warnings: [warning] }
}

/**
 * The folder may hold years of tax files, each of which takes a moment to read. One that was saved
 * before the taxed month can't hold its tax.
 */
function listFurtherTaxFiles(
  { furtherTaxWorkbookPaths = [] }: MonthlyPayrollInput,
  period: Period,
) {
  const { year, month } = previousPayrollPeriod(period)
  const start = new Date(year, month - 1, 1)
  return furtherTaxWorkbookPaths.map(String).filter((file) => {
    assertInsideBusinessRoots(file, '个税文件')
    const stats = statSync(file, { throwIfNoEntry: false })
    return stats && stats.mtime >= start
  })
}

/** The paths come from the page, and the close will move these files. */
function assertSourceFiles(paths: Record<string, string | undefined>) {
  for (const [label, file] of Object.entries(paths)) {
    if (!file) continue
    assertInsideBusinessRoots(file, `${label}文件`)
    if (!existsSync(file)) throw new Error(`${label}文件不存在：${file}，请重新放入该文件后重试`)
  }
}
