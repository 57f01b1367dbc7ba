/** Stores a generation: as a new run, or into the run that only lacked the declaration. */

import type { PayrollReportSnapshot } from '../../../shared/payroll/outputs/report.ts'
import {
  RUN_OUTPUT_FILES,
  type RunOutputPathMember,
} from '../../../shared/payroll/runs/run-files.ts'
import type { MonthlyPayrollRun, RunTotals } from '../../../shared/payroll/runs/runs.ts'
import { type Period, payrollPeriodKey } from '../../../shared/periods.ts'
import { type Connection, insertRow, transact, updateRow } from '../../app/database/index.ts'
import { writeLog } from '../../app/log/index.ts'
import { insertOperationBatch } from '../../worksheets/operations/index.ts'
import { outdateRunsForPeriods, RUN_REGENERATED_REASON } from '../../worksheets/salary/index.ts'
import { fingerprintSalaryScopeSheets } from './fingerprints.ts'
import { clearOutdatedRunPaths, deleteRunGeneratedFiles } from './generated-files.ts'
import { listRunsOfMonth, logRunSnapshots, updateRunReportSnapshot } from './store.ts'

/**
 * Adds sourceSalaryPath, sourceSocialPath and sourceTaxPath to the output members. All of them are
 * optional in the input, because a generation need not have every file.
 */
type PathMember = RunOutputPathMember | `source${'Salary' | 'Social' | 'Tax'}Path`

export type MonthlyPayrollRunInput = Period &
  RunTotals &
  Partial<Pick<MonthlyPayrollRun, PathMember>> &
  Pick<MonthlyPayrollRun, 'unitFullName' | 'reportFingerprint' | 'taxField' | 'dataSourceMode'> & {
    reportSnapshot: PayrollReportSnapshot
    salaryTablesFingerprint: string | null
  }

export async function persistMonthlyPayrollRun(
  input: MonthlyPayrollRunInput,
): Promise<{ appendedRunId: number | null }> {
  // The transaction hands back a closure instead of deleting files itself. If storing throws, that
  // closure is never reached; if the cleanup throws later, the stored run stands and a warning is
  // logged.
  const { appendedRunId, cleanUp } = await transact((db) => {
    // Archived and outdated runs do not count as current. Exactly one current run can be completed
    // in place; with none, or with two or more, a new run is inserted.
    const current = listRunsOfMonth(db, input).filter((run) => !run.archivedAt && !run.isOutdated)
    return current.length === 1 && isSocialOnlyAppend(current[0], input)
      ? appendSocialToMonthlyPayrollRun(db, current[0], input)
      : insertRun(db, current, input)
  })
  if (appendedRunId) {
    const text = `社保补齐：已追加更新到工资阶段记录 ${appendedRunId}，历史不新增记录`
    writeLog('info', 'monthly-payroll', `${payrollPeriodKey(input)} ${text}`)
  }
  // Only now: a run that could not be stored must leave the old one its files.
  await transact(cleanUp).catch((error) =>
    writeLog('warn', 'monthly-payroll', '新报账结果已保存，但旧文件清理未完成', error),
  )
  return { appendedRunId }
}

/**
 * True when the input brings both the social source and the insurance file, the run has neither,
 * and the salary side is unchanged in data source mode and sheet fingerprint. A run without stored
 * sheets is refused before the fingerprints are compared, so such a run is replaced by a new one.
 */
function isSocialOnlyAppend(run: MonthlyPayrollRun, input: MonthlyPayrollRunInput): boolean {
  const stored = run.reportSnapshot?.sheets ?? []
  return (
    Boolean(input.sourceSocialPath && input.insuranceImportPath) &&
    !run.sourceSocialPath &&
    !run.insuranceImportPath &&
    run.dataSourceMode === input.dataSourceMode &&
    stored.length > 0 &&
    fingerprintSalaryScopeSheets(stored) ===
      fingerprintSalaryScopeSheets(input.reportSnapshot.sheets)
  )
}

/** The run keeps what was pushed and sent to review. */
function appendSocialToMonthlyPayrollRun(
  db: Connection,
  run: MonthlyPayrollRun,
  input: MonthlyPayrollRunInput,
) {
  const batchId = insertOperationBatch(db, {
    kind: 'monthly-payroll.append-social',
    targetType: 'monthly-payroll',
    targetName: payrollPeriodKey(run),
    reason: '社保补齐，追加更新本月工资阶段报账记录',
    meta: { runId: run.id, year: run.year, month: run.month },
  })
  // Has to come before the two updates below, while the row still holds the values that the batch
  // is to record.
  logRunSnapshots(db, batchId, 'update', [run])
  updateRow(db, 'monthly_payroll_runs', run.id, columnsOf(input))
  updateRunReportSnapshot(db, run.id, input.reportSnapshot)

  // Picks the outputs for which the input names a different file. An output that the input lacks,
  // or whose path is unchanged, is left out, since the run still points to that file and the
  // cleanup would delete it. If only the voucher path goes from a.xlsx to b.xlsx, a.xlsx alone is
  // handed over.
  const replaced = Object.values(RUN_OUTPUT_FILES)
    .filter(({ member }) => input[member] && input[member] !== run[member])
    .map(({ member }) => [member, run[member]])
  const oldFiles = { id: run.id, ...Object.fromEntries(replaced) }
  return {
    appendedRunId: run.id,
    cleanUp: (db: Connection) => deleteRunGeneratedFiles(db, batchId, [oldFiles]),
  }
}

function insertRun(db: Connection, current: MonthlyPayrollRun[], input: MonthlyPayrollRunInput) {
  const period = { year: input.year, month: input.month }
  // Outdating comes before the insert, so that the new row is not among the runs it marks.
  outdateRunsForPeriods(db, [period], { reason: RUN_REGENERATED_REASON })
  insertRow(db, 'monthly_payroll_runs', {
    ...period,
    ...columnsOf(input),
    report_snapshot: JSON.stringify(input.reportSnapshot),
  })
  // These ids come from the list read before the runs were outdated. They are only noted in the
  // batch; which files go is decided by a fresh reading in the cleanup.
  const replacedRunIds = current.map(({ id }) => id)
  return {
    appendedRunId: null,
    cleanUp: (db: Connection) => deleteOutdatedRunFiles(db, period, replacedRunIds),
  }
}

function deleteOutdatedRunFiles(db: Connection, period: Period, replacedRunIds: number[]) {
  // Covers every outdated, unarchived run of the month, so files left by an earlier cleanup that
  // failed are picked up again. Archived runs keep theirs. With nothing outdated, no operation
  // batch is written.
  const outdated = listRunsOfMonth(db, period).filter((run) => !run.archivedAt && run.isOutdated)
  if (!outdated.length) return
  const batchId = insertOperationBatch(db, {
    kind: 'monthly-payroll.replace-generated-files',
    targetType: 'monthly-payroll',
    targetName: payrollPeriodKey(period),
    reason: '同月重新生成工资报账结果，清理旧导出文件',
    meta: { ...period, replacedRunIds },
  })
  deleteRunGeneratedFiles(db, batchId, outdated)
  clearOutdatedRunPaths(db, period)
}

/** Without the paths that the input lacks: a run that is completed keeps its own. */
function columnsOf(input: MonthlyPayrollRunInput) {
  const paths = [
    ['source_salary_path', input.sourceSalaryPath],
    ['source_social_path', input.sourceSocialPath],
    ['source_tax_path', input.sourceTaxPath],
    ...Object.values(RUN_OUTPUT_FILES).map(({ column, member }) => [column, input[member]]),
  ]
  // Shared by the insert and the update. Totals and fingerprints are overwritten in both cases and
  // the quota summary is reset to null, while a missing path leaves its column out of the
  // statement. The period and the snapshot are not included: each caller stores the snapshot in
  // its own way.
  return {
    unit_full_name: input.unitFullName,
    active_count: input.activeCount,
    survivor_count: input.survivorCount,
    retired_housing_count: input.retiredHousingCount,
    salary_total: input.salaryTotal,
    withholding_total: input.withholdingTotal,
    tax_total: input.taxTotal,
    actual_pay: input.actualPay,
    active_actual_pay: input.activeActualPay,
    survivor_actual_pay: input.survivorActualPay,
    retired_housing_actual_pay: input.retiredHousingActualPay,
    retired_housing: input.retiredHousing,
    report_fingerprint: input.reportFingerprint,
    tax_field: input.taxField,
    data_source_mode: input.dataSourceMode,
    quota_match_local_summary: null,
    salary_tables_fingerprint: input.salaryTablesFingerprint,
    ...Object.fromEntries(paths.filter(([, file]) => file)),
  }
}
