/**
 * Removes the files that no run needs any more. Each removal is logged with the file's digest. Paths
 * of a restored database that lead out of our own folders are left alone.
 */

import { existsSync, readdirSync, rmdirSync, unlinkSync } from 'node:fs'
import {
  RUN_OUTPUT_FILES,
  type RunOutputPathMember,
} from '../../../shared/payroll/runs/run-files.ts'
import type { MonthlyPayrollRun } from '../../../shared/payroll/runs/runs.ts'
import type { Period } from '../../../shared/periods.ts'
import type { Connection } from '../../app/database/index.ts'
import { isInsideBusinessRoots } from '../../app/instance/index.ts'
import { logFileOperation } from '../../worksheets/operations/index.ts'

/**
 * Only the id is required; a path that is absent is simply passed over.
 */
type RunFiles = Pick<MonthlyPayrollRun, 'id'> &
  Partial<Pick<MonthlyPayrollRun, RunOutputPathMember | 'archiveDir' | 'archiveManifest'>>

const OUTPUT_FILES = Object.values(RUN_OUTPUT_FILES)

/**
 * The action is also the stem of the log entry for a failure: delete-generated becomes
 * delete-generated-failed.
 */
const GENERATED_FILE = { action: 'delete-generated', fileLabel: '生成文件' } as const
const ARCHIVE_COPY = { action: 'delete-archive-copy', fileLabel: '归档副本' } as const

/** The six path columns of a run that has no import files. */
export const NO_OUTPUT_PATHS = Object.fromEntries(OUTPUT_FILES.map(({ column }) => [column, null]))

/** A file that cannot be deleted is logged and does not hold up the others. */
export function deleteRunGeneratedFiles(
  db: Connection,
  batchId: number,
  runs: readonly RunFiles[],
) {
  // Runs handled together must not count as references to each other's files, or a file they share
  // would never be deleted.
  const ownIds = runs.map(({ id }) => id)
  // The empty list makes flatMap drop paths that are null or empty.
  const generated = runs.flatMap((run) => OUTPUT_FILES.flatMap(({ member }) => run[member] || []))
  // A path shared by two runs is handled once. The filter has run before the first deletion, so a
  // second attempt would fail on a file already gone.
  for (const filePath of new Set(generated.filter(isOwnFile))) {
    if (isSourcePathReferencedByOtherRuns(db, filePath, ownIds))
      logFileOperation(db, {
        ...GENERATED_FILE,
        batchId,
        filePath,
        action: 'skip-delete-generated',
        error: '文件仍被其他工资报账记录引用',
      })
    else deleteFile(db, batchId, filePath, GENERATED_FILE)
  }
  for (const { archiveManifest = [], archiveDir } of runs) {
    for (const copy of archiveManifest.filter(isOwnFile))
      deleteFile(db, batchId, copy, ARCHIVE_COPY)
    // This comes after the copies are deleted, since the folder is removed only once it is empty.
    if (archiveDir && isInsideBusinessRoots(archiveDir)) removeIfEmpty(archiveDir)
  }
}

export function clearOutdatedRunPaths(db: Connection, { year, month }: Period) {
  // The same column list serves the assignments and the condition. COALESCE is NULL when every
  // path is NULL, so rows with nothing left to clear are not written again.
  const columns = Object.keys(NO_OUTPUT_PATHS)
  db.run(
    `
    UPDATE monthly_payroll_runs
    SET ${columns.map((column) => `${column} = NULL`).join(', ')}
    WHERE year = ? AND month = ? AND archived_at IS NULL AND is_outdated = 1
      AND COALESCE(${columns.join(', ')}) IS NOT NULL`,
    [year, month],
  )
}

function isOwnFile(file: string): boolean {
  // Files already gone are filtered out here and leave neither a deletion nor a failure in the
  // log.
  return isInsideBusinessRoots(file) && existsSync(file)
}

function isSourcePathReferencedByOtherRuns(db: Connection, file: string, ownIds: number[]) {
  // The path is looked for in all output columns at once. The ids travel as one JSON text, so a
  // single parameter serves any number of them, and an empty list excludes no run.
  const sql = `
    SELECT 1
    FROM monthly_payroll_runs
    WHERE ? IN (${Object.keys(NO_OUTPUT_PATHS).join(', ')})
      AND id NOT IN (SELECT value FROM json_each(?))`
  return db.get(sql, [file, JSON.stringify(ownIds)]) !== undefined
}

function deleteFile(
  db: Connection,
  batchId: number,
  filePath: string,
  { action, fileLabel }: typeof GENERATED_FILE | typeof ARCHIVE_COPY,
) {
  // The entry is written while the file is still there. If the deletion then fails, a second entry
  // with the error follows and the caller goes on.
  logFileOperation(db, { batchId, filePath, fileLabel, action })
  try {
    unlinkSync(filePath)
  } catch (error) {
    console.warn(`删除${fileLabel}失败：${filePath}`, error)
    logFileOperation(db, { batchId, filePath, fileLabel, action: `${action}-failed`, error })
  }
}

function removeIfEmpty(folder: string) {
  try {
    // Other files in the folder keep it in place. A failure here only gives a warning on the
    // console, because the deletions themselves are already done.
    if (existsSync(folder) && !readdirSync(folder).length) rmdirSync(folder)
  } catch (error) {
    console.warn(`清理归档目录失败：${folder}`, error)
  }
}
