/*
 * Generates the reports of one payroll month and stores them as a run. The sources are read and
 * written back first, then the report is built and reviewed, and a report that passes goes on to
 * the tax write-back, the output files and the stored run. A month whose sheets equal those of an
 * existing run reuses that run's files. Errors and failed reviews both end as a workflow answer,
 * the former by exception and the latter as a report with ok false.
 */
import { localTimestamp } from '../../../shared/dates.ts'
import { sumMoney } from '../../../shared/money.ts'
import {
  type MonthlyPayrollInput,
  type MonthlyPayrollWorkflowInput,
  normalizeMonthlyPayrollInput,
} from '../../../shared/payroll/month/input.ts'
import {
  GENERATE_WORKFLOW_NAME,
  type MonthlyPayrollWorkflowResult,
  type MonthSources,
} from '../../../shared/payroll/month/month.ts'
import {
  isReviewPassing,
  type PayrollReportSnapshot,
} from '../../../shared/payroll/outputs/report.ts'
import { listNetPays } from '../../../shared/payroll/runs/reviewed-pay.ts'
import {
  outputPathsOf,
  RUN_OUTPUT_FILES,
  type RunOutputMaterial,
  type RunOutputPathMember,
  type RunOutputPaths,
} from '../../../shared/payroll/runs/run-files.ts'
import type { RunTotals } from '../../../shared/payroll/runs/runs.ts'
import { formatPeriodZh, type Period } from '../../../shared/periods.ts'
import {
  workflowFailureResult,
  workflowSuccessResult,
} from '../../../shared/worksheets/workflows.ts'
import { now } from '../../app/clock.ts'
import { getDatabaseSync, transact } from '../../app/database/index.ts'
import { tempPeriodPath } from '../../app/instance/index.ts'
import { runExclusiveOperation } from '../../app/requests/index.ts'
import { readMonthlyPayrollSettings } from '../../app/settings/index.ts'
import {
  buildMonthReport,
  type MonthReport,
  regenerateRunImportFiles,
  writeRunOutputFile,
} from '../outputs/index.ts'
import {
  findMonthlyPayrollSourceSalaryOriginalPath,
  findSameMonthlyPayrollRun,
  fingerprintReportSheets,
  isMonthlyPayrollMonthArchived,
  persistMonthlyPayrollRun,
  recordRunSalaryTablesFingerprint,
  recordRunSources,
} from '../runs/index.ts'
import {
  assertProcessablePeriod,
  registerMonthlyPayrollSources,
  writeTaxBackIntoSalaryWorkbook,
} from '../sources/index.ts'
import {
  readMonthSources,
  settleSurvivorAndRetiredTotals,
  stoppedResult,
  writeBackSources,
} from './sources.ts'

/** What the answer calls the files, in the order in which it names them. */
const FILE_NAMES: [RunOutputPathMember, string][] = [
  ['insuranceImportPath', '保险导入'],
  ['salaryImportPath', '工资导入'],
  ['payrollBackpayPath', '补发工资'],
  ['retiredSalaryImportPath', '退休房补变动'],
  ['retiredBackpayPath', '退休补发'],
  ['voucherImportPath', '凭证导入'],
]

/**
 * Limits how many review issues a failed answer lists; the report itself keeps them all.
 */
const SHOWN_ISSUES = 8
const REUSED = '本次报表内容无变化，未重新生成文件，已沿用上次输出结果'
const APPENDED =
  '；社保补齐，工资部分无变化，结果已追加更新到本月工资阶段记录（历史不新增记录，已完成的工资推送/送审无需重做）'

export async function runMonthlyPayrollGenerateWorkflow(
  input?: MonthlyPayrollWorkflowInput,
): Promise<MonthlyPayrollWorkflowResult> {
  // Anything thrown while reading, building or storing becomes a stopped result here, so callers
  // look at the answer and need no catch of their own for it.
  try {
    const report = await runExclusiveOperation('生成工资报表', () =>
      generateMonthlyPayrollReports(input?.monthlyPayroll),
    )
    return { ...describeReport(report), monthlyPayrollReport: report }
  } catch (error) {
    return stoppedResult(GENERATE_WORKFLOW_NAME, error)
  }
}

async function generateMonthlyPayrollReports(
  given?: MonthlyPayrollInput,
): Promise<PayrollReportSnapshot> {
  const period = assertProcessablePeriod(given)
  // Checked before the sources are read, because the write-back below would otherwise change the
  // figures of a closed month.
  if (isMonthlyPayrollMonthArchived(period.year, period.month))
    throw new Error(
      `${formatPeriodZh(period)}工资已月结，不能重新生成报表。请在历史报表中查看月结记录。`,
    )
  const input = normalizeMonthlyPayrollInput(given)
  // Without a workbook only the salary tables can give the amounts.
  if (!input.salaryWorkbookPath) input.dataSourceMode = 'integrated'
  const sources = await readMonthSources(input, period)
  // Both steps must be finished before the report is built, since it works with the stored
  // figures. In the sample month the net pay in the table goes from 4385 to 4370 by then.
  await writeBackSources(sources)
  await settleSurvivorAndRetiredTotals(sources)

  const report = await buildMonthReport(sources)
  const { sheets, voucherPageCounts, reconciliation, insuranceOutputAmounts, warnings } = report
  // Shared by passed and failed reports, so a refused month can still show its sheets and checks.
  const reviewed = {
    taxField: readMonthlyPayrollSettings(getDatabaseSync()).taxField,
    processScope: input.processScope,
    dataSourceMode: input.dataSourceMode,
    voucherPageCounts,
    reconciliation,
    sheets,
  }
  // Leaves before the tax is written, a file is created or a run is stored. What writeBackSources
  // has already changed is not undone here.
  if (!isReviewPassing(reconciliation.status))
    return { ok: false, message: reconciliation.summary, ...reviewed }
  // Spreading a false value or 0 adds nothing, so members without content are left out of the
  // snapshot.
  const passed = {
    ...reviewed,
    ...(insuranceOutputAmounts && { insuranceOutputAmounts }),
    ...(warnings.length && { warnings }),
  }

  // One stamp goes to the tax write-back and to the names of the output files, so the files of one
  // generation can be told to belong together.
  const stamp = localTimestamp(now())
  const { isTaxWritten, ...original } = await writeTaxIntoWorkbook(sources, stamp)
  // Comes after the tax write-back, so the workbook is registered in its final state.
  await registerMonthlyPayrollSources(sources.input, sources)
  const reportFingerprint = fingerprintReportSheets(sheets)
  const { activeChangeSheets: salaryImportSheets, retiredChangeSheets: retiredSalaryImportSheets } =
    report
  // The sheets of a month made from the workbook do not tell what its salary import holds.
  const reusedPaths =
    !(sources.workbook && salaryImportSheets.length) &&
    (await reuseSameRun(sources, report, reportFingerprint))
  // A reused run is answered without writing new files or storing another run.
  if (reusedPaths) return { ok: true, message: REUSED, ...reusedPaths, ...passed }

  const imports = {
    ...(salaryImportSheets.length && { salaryImportSheets }),
    ...(retiredSalaryImportSheets.length && { retiredSalaryImportSheets }),
  }
  // Files come before the run because the run stores their paths. If storing fails, the files of
  // an existing run must still be there.
  const paths = await writeOutputFiles({ sheets, ...imports }, period, stamp)
  const message = describeOutputs(sheets.length, paths, isTaxWritten)
  const netPays = listNetPays(report.stored.cache)
  const snapshot = { ok: true, message, ...paths, ...original, ...passed, ...imports, netPays }
  // Decides whether this is a new run or completes the one of the salary stage, and gives an id in
  // the second case. The note about it is added to the answer after the snapshot was stored, so
  // the stored message lacks it.
  const { appendedRunId } = await persistMonthlyPayrollRun({
    ...period,
    ...runTotalsOf(sources, report),
    ...paths,
    unitFullName: report.stored.unit.unitFullName,
    sourceSalaryPath: input.salaryWorkbookPath,
    sourceSocialPath: input.socialSecurityWorkbookPath,
    sourceTaxPath: input.taxWorkbookPath,
    taxField: reviewed.taxField,
    dataSourceMode: input.dataSourceMode,
    reportFingerprint,
    reportSnapshot: snapshot,
    salaryTablesFingerprint: report.stored.fingerprint,
  })
  return appendedRunId ? { ...snapshot, message: message + APPENDED } : snapshot
}

async function writeTaxIntoWorkbook(sources: MonthSources, stamp: string) {
  const { input, period, workbook, receivedSalary: salary, tax, taxes } = sources
  const workbookPath = input.salaryWorkbookPath
  // Without a workbook, its salaries or a tax file there is nothing to write back, and the
  // snapshot gets no path of an original.
  if (!workbook || !salary || !tax || !workbookPath) return { isTaxWritten: false }
  const earlierBackupPath =
    findMonthlyPayrollSourceSalaryOriginalPath(period.year, period.month, workbookPath) ?? undefined
  const writeBack = { workbookPath, salary, taxes, period, stamp, earlierBackupPath }
  const backupPath = await writeTaxBackIntoSalaryWorkbook(writeBack)
  // If nothing was written this time, the path of the backup known from before is kept, so the run
  // can still refer to the workbook as it was before the tax.
  const sourceSalaryOriginalPath = backupPath ?? earlierBackupPath
  return {
    isTaxWritten: Boolean(backupPath),
    ...(sourceSalaryOriginalPath && { sourceSalaryOriginalPath }),
  }
}

/** Answers the files of the run that has these very sheets, if there is one. */
async function reuseSameRun(
  { input, period }: MonthSources,
  { stored }: MonthReport,
  fingerprint: string,
) {
  // Equal sheets are not enough: the data source mode must match too, as part of what is compared.
  const run = findSameMonthlyPayrollRun(
    period.year,
    period.month,
    fingerprint,
    input.dataSourceMode,
  )
  // A run whose stored review does not pass is not reused; the caller then writes files and stores
  // a run as usual.
  if (!run || !isReviewPassing(run.reportSnapshot?.reconciliation?.status)) return undefined
  // The sheets are equal, but the salary tables or the chosen files may have changed since. Both
  // records are brought up to date in one transaction, so they cannot disagree.
  await transact((db) => {
    recordRunSalaryTablesFingerprint(db, run.id, stored.fingerprint)
    recordRunSources(db, run.id, input)
  })
  // It has no files after a cancelled close, or when it came from the other PC.
  return outputPathsOf(await regenerateRunImportFiles(run))
}

async function writeOutputFiles(material: RunOutputMaterial, period: Period, stamp: string) {
  const paths: RunOutputPaths = {}
  for (const { label, extension, member, sheetsOf } of Object.values(RUN_OUTPUT_FILES)) {
    const sheets = sheetsOf(material)
    const file = tempPeriodPath(period.year, period.month, `${label}_${stamp}${extension}`)
    // An output without sheets gets no file and no path, and the answer names files by the paths
    // that are set.
    if (sheets.length) paths[member] = await writeRunOutputFile(file, sheets)
  }
  return paths
}

/**
 * Adds up the run from three groups: 4370 active, 800 survivors and 200 retired housing give 5370.
 * With 50 deducted from the retiree, payable stays 200 but the net total falls to 5320.
 */
function runTotalsOf({ workbook, tax }: MonthSources, { figures, stored }: MonthReport): RunTotals {
  const { count, 应发工资小计: payable, 实发合计: actualPay } = stored.tables.retired
  // With a workbook the retired figures come from the stored housing data, otherwise from the
  // totals of the retired table.
  const retired = workbook ? stored.retiredHousing : { count, payable, actualPay }
  const activeActualPay = figures.active.实发工资合计
  return {
    activeCount: figures.activeCount,
    survivorCount: figures.survivorCount,
    retiredHousingCount: retired.count,
    salaryTotal: figures.active.应发工资合计,
    withholdingTotal: figures.active.五险一金,
    taxTotal: tax && !workbook ? figures.activeTax : (tax?.totalTax ?? 0),
    actualPay: sumMoney([activeActualPay, figures.survivorTotal, retired.actualPay]),
    activeActualPay,
    survivorActualPay: figures.survivorTotal,
    retiredHousingActualPay: retired.actualPay,
    retiredHousing: retired.payable,
  }
}

function describeOutputs(sheetCount: number, paths: RunOutputPaths, isTaxWritten: boolean) {
  // Follows the order of FILE_NAMES and skips unset paths; the tax write-back is appended last
  // because it is no new file.
  const outputs = FILE_NAMES.flatMap(([member, name]) => (paths[member] ? `${name}文件` : []))
  if (isTaxWritten) outputs.push('工资表个税已直接回写')
  return `已生成 ${sheetCount} 张报表预览${outputs.length ? `，并输出${outputs.join('、')}` : ''}`
}

function describeReport(report: PayrollReportSnapshot) {
  const { message, warnings, reconciliation } = report
  // Counts the rows of the report sheets, in a failed answer as well, and not rows changed in the
  // database.
  const affectedRows = report.sheets.reduce((sum, { rows }) => sum + rows.length, 0)
  if (report.ok) {
    const files = FILE_NAMES.flatMap(([member, name]) =>
      report[member] ? `${name}：${report[member]}` : [],
    )
    return workflowSuccessResult(
      GENERATE_WORKFLOW_NAME,
      affectedRows,
      [message, ...files],
      warnings,
    )
  }
  // The summary of the review comes first and the single issues follow it, so the reader gets the
  // result before the details.
  const failure = workflowFailureResult(GENERATE_WORKFLOW_NAME, message)
  const issues = reconciliation?.issues.slice(0, SHOWN_ISSUES).map((issue) => issue.message) ?? []
  return { ...failure, affectedRows, warnings: [...failure.warnings, ...issues] }
}
