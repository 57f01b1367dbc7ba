/**
 * The close seals the month, archives its files and advances the tables. It is several writes, for
 * files cannot be rolled back; repeated after a failure, each step finds its own earlier result.
 */

import { mkdirSync } from 'node:fs'
import { formatLocalDate } from '../../../shared/dates.ts'
import type { MonthCloseResult, PeriodAdvance } from '../../../shared/payroll/month/month.ts'
import { outputPathsOf, RUN_OUTPUT_FILES } from '../../../shared/payroll/runs/run-files.ts'
import {
  type MonthlyPayrollRun,
  RUN_TOTALS,
  runCloseObstacle,
} from '../../../shared/payroll/runs/runs.ts'
import { formatPeriodZh, type Period, payrollPeriodKey } from '../../../shared/periods.ts'
import type { TemporaryMonthCloseReceipt } from '../../../shared/temp-payroll/close-receipt.ts'
import { now } from '../../app/clock.ts'
import { type Connection, getDatabase, transact, updateRow } from '../../app/database/index.ts'
import { replaceFile, uniqueFilePathInDir } from '../../app/files.ts'
import { salaryOutputPeriodPath } from '../../app/instance/index.ts'
import { runExclusiveOperation } from '../../app/requests/index.ts'
import {
  assertTemporaryMonthCloseCanReverse,
  carryTemporaryPayrollToNextMonth,
  currentTemporaryMonthCloseHistoryRecords,
  readSchoolHiredLines,
} from '../../temp-payroll/ledger/index.ts'
import { enqueueSerialBusinessTask } from '../../worksheets/import/index.ts'
import { insertOperationBatch } from '../../worksheets/operations/index.ts'
import { type AutomaticHistoryResult, saveAutomaticMonthCloseHistory } from '../history/index.ts'
import {
  clearOutdatedRunPaths,
  deleteRunGeneratedFiles,
  getMonthlyPayrollRunById,
  listRunsOfMonth,
  logRunSnapshots,
  updateRunReportSnapshot,
} from '../runs/index.ts'
import {
  advanceSalaryTablesPeriod,
  resolveSalaryTablesCloseState,
  zeroBackpayFieldsAtMonthClose,
} from './advance.ts'
import { type Archive, moveRunFilesToArchive } from './archive-files.ts'

type MovedFiles = Awaited<ReturnType<typeof moveRunFilesToArchive>>['archived']

/**
 * What the manifest file records. Its list of files contains the manifest's own path, and that
 * list alone is also stored with the run.
 */
interface MonthCloseManifest {
  archivedAt: string
  files: string[]
  periodAdvance: PeriodAdvance
  automaticHistory: AutomaticHistoryResult
}

/** Closes the month of that run, with the month's current run. */
export function archiveMonthlyPayrollRun(runId: number): Promise<MonthCloseResult> {
  return enqueueSerialBusinessTask(() =>
    runExclusiveOperation('工资月结', () => performMonthlyPayrollMonthClose(runId)),
  )
}

/**
 * Commits in steps: seal, batch, file moves, table advance and, last, the mark on the run. Until
 * archivedAt is written the month counts as unfinished, so any failure before it can be repeated
 * or cancelled.
 */
async function performMonthlyPayrollMonthClose(requestedId: number): Promise<MonthCloseResult> {
  const requested = getMonthlyPayrollRunById(requestedId)
  if (!requested) throw new Error('未找到要月结的工资报账记录')
  const period = { year: requested.year, month: requested.month }
  const runs = listRunsOfMonth(await getDatabase(), period)
  // Answered before anything is written, so a repeated request cannot close the month twice.
  const closed = findEarlierClose(requested, runs)
  if (closed) return closed
  const open = runs.filter(({ archivedAt }) => !archivedAt)
  const run = chooseRunToClose(open)

  // True only when an earlier attempt got past the advance and failed later. The steps below then
  // must not zero or advance again.
  const isAdvanced = resolveSalaryTablesCloseState(period) === 'to'
  const temporaryMonthClose = assertTemporaryMonthCloseCanReverse(
    await getDatabase(),
    period,
  )?.receipt
  if (isAdvanced && temporaryMonthClose?.advanced === false)
    throw new Error('正式工资已推进但临时工资缺少同一事务的结转留痕，不能继续月结。')
  // History has to be saved before back pay and deductions are set to zero: a deduction of 15 in
  // March is 0 in the table afterwards, and only the history still holds it.
  const automaticHistory = await transact((db) => sealMonth(db, period, isAdvanced))
  const archive = await openArchive(run, requestedId, open, automaticHistory, temporaryMonthClose)
  const { archived: moved, leftFiles } = await moveRunFilesToArchive(run, archive)
  const archivedAt = now().toISOString()
  const periodAdvance = await transact((db) => {
    // After an advance the tables belong to the next month, and zeroing them again could wipe
    // amounts entered for it. Zeroing, advance and carrying over share one transaction, so a
    // repeat finds all of them done or none.
    if (!isAdvanced) zeroBackpayFieldsAtMonthClose(db, archive.batchId)
    const advance = advanceSalaryTablesPeriod(db, archive.batchId, period)
    carryTemporaryPayrollToNextMonth(db, period, archive.batchId)
    return advance
  })

  // An attempt that failed after this point may have left a manifest here, so a free name is
  // taken.
  const manifestPath = uniqueFilePathInDir(archive.folder, `清单_${archive.date}.json`)
  const files = [...moved.map(({ targetPath }) => targetPath), manifestPath]
  const manifest = { archivedAt, files, periodAdvance, automaticHistory }
  // Written before the run is marked, so that a closed run does not point to a manifest that is
  // not there.
  replaceFile(manifestPath, manifestText(run, archive, manifest))
  await transact((db) => markRunArchived(db, run, archive, moved, manifest))
  const archived = getMonthlyPayrollRunById(run.id) ?? run
  return { run: archived, archiveDir: archive.folder, files, leftFiles, periodAdvance }
}

function findEarlierClose(requested: MonthlyPayrollRun, runs: MonthlyPayrollRun[]) {
  // ISO times in UTC sort as text, so the first is the latest close. Filtering makes a new list,
  // and the sort leaves the caller's order alone.
  const [latest] = runs
    .filter(({ archivedAt }) => archivedAt)
    .sort((a, b) => String(b.archivedAt).localeCompare(String(a.archivedAt)))
  // The requested run wins if it is itself closed; otherwise the month's latest close answers for
  // it.
  const run = requested.archivedAt && requested.archiveDir ? requested : latest
  return run?.archiveDir
    ? { run, archiveDir: run.archiveDir, files: run.archiveManifest }
    : undefined
}

/**
 * The requested run need not be the one that is closed: the first run that is not outdated is
 * taken, and it must also pass the check for obstacles.
 */
function chooseRunToClose(open: MonthlyPayrollRun[]): MonthlyPayrollRun {
  const run = open.find(({ isOutdated }) => !isOutdated)
  if (!run) throw new Error('本月报表已过期，请重新生成报表后再月结。')
  const obstacle = runCloseObstacle(run)
  if (obstacle) throw new Error(formatPeriodZh(run) + obstacle)
  return run
}

function sealMonth(db: Connection, period: Period, isAdvanced: boolean) {
  const schoolHired = currentTemporaryMonthCloseHistoryRecords(db, period)
  const history = saveAutomaticMonthCloseHistory(db, period, isAdvanced, schoolHired)
  // A seal just made must also be reversible. If it is not, this throws and the transaction takes
  // the new history back with it.
  if (history.created) assertTemporaryMonthCloseCanReverse(db, period)
  return history
}

/** Makes the folder, opens the batch of the close and removes the files of the month's other runs. */
function openArchive(
  { id, year, month }: MonthlyPayrollRun,
  requestedId: number,
  open: MonthlyPayrollRun[],
  { result, ...history }: AutomaticHistoryResult,
  temporaryMonthClose?: TemporaryMonthCloseReceipt,
): Promise<Archive> {
  const folder = salaryOutputPeriodPath(year, month)
  mkdirSync(folder, { recursive: true })
  // The batch keeps just the number of rows, not the whole history result.
  const automaticHistory = { ...history, rowCount: result.rowCount }
  const others = open.filter((run) => run.id !== id)
  // Committed before the first file moves: the log of each move names this batch, and the search
  // for earlier moves goes through it.
  return transact((db) => {
    const batchId = insertOperationBatch(db, {
      kind: 'monthly-payroll.archive-month',
      targetType: 'monthly-payroll',
      targetName: payrollPeriodKey({ year, month }),
      reason: '工资报账月结归档',
      meta: {
        id,
        requestedId,
        year,
        month,
        archiveDir: folder,
        automaticHistory,
        temporaryMonthClose,
        schoolHiredLines: [...readSchoolHiredLines(db)],
      },
    })
    logRunSnapshots(db, batchId, 'archive', open)
    deleteRunGeneratedFiles(db, batchId, others)
    // The local day without hyphens, so 2025-03-31 becomes 20250331.
    return { batchId, folder, date: formatLocalDate(now()).replaceAll('-', '') }
  })
}

function manifestText(
  run: MonthlyPayrollRun,
  { folder: archiveDir }: Archive,
  { archivedAt, ...contents }: MonthCloseManifest,
) {
  const { year, month, unitFullName } = run
  // The run's totals by member name, such as an actualPay of 5370, so the manifest can be read
  // without the database.
  const totals = Object.fromEntries(RUN_TOTALS.map((member) => [member, run[member]]))
  const manifest = { year, month, unitFullName, archivedAt, archiveDir, ...contents, totals }
  return JSON.stringify(manifest, null, 2)
}

/** The source paths stay as they are: they say where those files go back to. */
function markRunArchived(
  db: Connection,
  run: MonthlyPayrollRun,
  { folder }: Archive,
  moved: MovedFiles,
  { archivedAt, files }: MonthCloseManifest,
) {
  const paths = outputPathsOf(run) as Record<string, string>
  // Only files with a member get their new path. The salary workbook as received is one of them:
  // it has no output column, so its archived path reaches the snapshot alone.
  for (const { member, targetPath } of moved) if (member) paths[member] = targetPath
  // Each output column is written, and one without a file becomes null.
  const columns = Object.values(RUN_OUTPUT_FILES).map(({ column, member }) => [
    column,
    paths[member] ?? null,
  ])
  updateRow(db, 'monthly_payroll_runs', run.id, {
    archived_at: archivedAt,
    archive_dir: folder,
    archive_manifest: JSON.stringify(files),
    ...Object.fromEntries(columns),
  })
  if (run.reportSnapshot) updateRunReportSnapshot(db, run.id, { ...run.reportSnapshot, ...paths })
  clearOutdatedRunPaths(db, run)
}
