/*
 * Finds or rebuilds the import files of a stored payroll run. Each file kind is settled by itself:
 * a recorded file that exists is reused, otherwise it is written again from the report snapshot,
 * and failing that it is listed with a reason. The paths of rebuilt files go back to the run in
 * one transaction at the end. The ensuring entry point first reschedules the final deductions, so
 * that the files are made from the updated run.
 */
import { existsSync } from 'node:fs'
import path from 'node:path'
import {
  describeRunImportFiles,
  RUN_OUTPUT_FILE_KINDS,
  RUN_OUTPUT_FILES,
  type RunImportFileItem,
  type RunImportFiles,
  type RunOutputFileKind,
} from '../../../shared/payroll/runs/run-files.ts'
import type { MonthlyPayrollRun } from '../../../shared/payroll/runs/runs.ts'
import { payrollPeriodKey, sixDigitMonth } from '../../../shared/periods.ts'
import { transact } from '../../app/database/index.ts'
import { salaryOutputPeriodPath } from '../../app/instance/index.ts'
import {
  getMonthlyPayrollRunById,
  rescheduleFinalDeductionsForRun,
  updateRunOutputPaths,
} from '../runs/index.ts'
import { isWorkbookPath, writeRunOutputFile } from './files.ts'

/** Sees to it that this PC has the run's import files, with the final deductions due now. */
export async function ensureMonthlyPayrollImportFiles(runId: number): Promise<RunImportFiles> {
  // Both versions come out of the same transaction. The later test compares object identity, so
  // `hasNewDeductions` is true exactly when rescheduling handed back another object than the
  // stored one.
  const [stored, run] = await transact((db) => {
    const stored = requireRun(runId)
    return [stored, rescheduleFinalDeductionsForRun(db, stored)]
  })
  return { ...(await regenerateRunImportFiles(run)), hasNewDeductions: run !== stored }
}

/** Makes the missing files again from the run's snapshot; those that exist stay as they are. */
export async function regenerateRunImportFiles(run: MonthlyPayrollRun): Promise<RunImportFiles> {
  const items: RunImportFileItem[] = []
  const rebuilt = new Map<RunOutputFileKind, string>()
  for (const kind of RUN_OUTPUT_FILE_KINDS) {
    const item = await regenerateFile(run, kind)
    if (item) items.push(item)
    if (item?.path && item.outcome === 'rebuilt') rebuilt.set(kind, item.path)
  }
  // This runs after the last file is written; if a write throws, no path of this round is
  // recorded.
  await transact((db) => updateRunOutputPaths(db, run.id, rebuilt))

  const paths = items
    .filter((item) => item.path)
    .map((item) => [RUN_OUTPUT_FILES[item.kind].member, item.path])
  return {
    runId: run.id,
    outputDir: salaryOutputPeriodPath(run.year, run.month),
    items,
    ...Object.fromEntries(paths),
    message: describeRunImportFiles(items),
  }
}

export function requireRun(runId: number): MonthlyPayrollRun {
  const run = getMonthlyPayrollRunById(runId)
  if (!run) throw new Error('未找到该工资报账记录')
  return run
}

async function regenerateFile(
  run: MonthlyPayrollRun,
  kind: RunOutputFileKind,
): Promise<RunImportFileItem | undefined> {
  const { label, member, sheetsOf, reasonWhenEmpty, isOccasional } = RUN_OUTPUT_FILES[kind]
  const recorded = run[member]
  // A recorded path may come from another PC, so the file itself must be there before it is
  // reused.
  if (recorded && existsSync(recorded)) return { kind, label, outcome: 'reused', path: recorded }

  const sheets = run.reportSnapshot ? sheetsOf(run.reportSnapshot) : []
  if (sheets.length)
    return {
      kind,
      label,
      outcome: 'rebuilt',
      path: await writeRunOutputFile(rebuiltPath(run, kind), sheets),
    }
  // An occasional file that was never recorded is simply not part of this run. Once recorded, its
  // absence is reported like that of any other file.
  if (isOccasional && !recorded) return undefined
  const reason = run.reportSnapshot ? reasonWhenEmpty : '该记录没有报表快照，无法重出'
  return { kind, label, outcome: 'unavailable', reason }
}

/** Such as 凭证_202503_R17.xlsx, in the month's folder. */
function rebuiltPath(run: MonthlyPayrollRun, kind: RunOutputFileKind) {
  const { label, member, extension } = RUN_OUTPUT_FILES[kind]
  const recorded = run[member] ?? ''
  const baseName = `${label}_${sixDigitMonth(payrollPeriodKey(run))}_R${run.id}`
  // A recorded workbook keeps its own extension; with no path, or one that is not a workbook's,
  // the default of the file kind is used.
  const fileName = baseName + (isWorkbookPath(recorded) ? path.extname(recorded) : extension)
  return salaryOutputPeriodPath(run.year, run.month, fileName)
}
