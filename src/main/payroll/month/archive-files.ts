/** Moves a month's files into its folder, and finds them there again. */

import { existsSync, mkdirSync, readFileSync, rmSync, statSync, unlinkSync } from 'node:fs'
import path from 'node:path'
import { distinct } from '../../../shared/lists.ts'
import { archiveFileName } from '../../../shared/payroll/runs/archive-names.ts'
import {
  RUN_OUTPUT_FILES,
  type RunOutputFileKind,
  type RunOutputPathMember,
} from '../../../shared/payroll/runs/run-files.ts'
import type { MonthlyPayrollRun } from '../../../shared/payroll/runs/runs.ts'
import type {
  SourceFileVersion,
  SourceVersionKind,
} from '../../../shared/payroll/sources/sources.ts'
import { type Period, payrollPeriodKey } from '../../../shared/periods.ts'
import { type Connection, getDatabase, transact } from '../../app/database/index.ts'
import { renamePatiently, replaceFile, uniqueFilePathInDir } from '../../app/files.ts'
import { isInsideBusinessRoots } from '../../app/instance/index.ts'
import { logFileOperation } from '../../worksheets/operations/index.ts'
import { isFileOfVersion, isOwnCopy, listMonthlyPayrollSourceVersions } from '../sources/index.ts'

export interface Archive {
  batchId: number
  folder: string
  /** The day of the close, as 20250331. */
  date: string
}

export interface ArchiveMove {
  label: string
  sourcePath: string
  targetPath: string
}

interface RunFile {
  label: string
  sourcePath?: string | null
  /** Whose name the file takes, if not its own. */
  namedAfter?: string | null
  /** Of a file that the month was made from. */
  kind?: SourceVersionKind
  /** Where the run's snapshot names the file. */
  member?: RunOutputPathMember | 'sourceSalaryOriginalPath'
}

const ARCHIVED_OUTPUTS: RunOutputFileKind[] = [
  'insurance',
  'salary',
  'backpay',
  'voucher',
  'retiredSalary',
  'retiredBackpay',
]

/**
 * Answers the files that lie in the archive now, those that an earlier attempt moved included. Where
 * another file has taken the place of a source, our own copy is archived, and that file stays. It is
 * named, as are the month's other files that nothing has moved.
 */
export async function moveRunFilesToArchive(run: MonthlyPayrollRun, archive: Archive) {
  const db = await getDatabase()
  const earlierMoves = listCompletedArchiveMoves(db, run)
  const versions = listMonthlyPayrollSourceVersions(db, run)
  const archived: (RunFile & { targetPath: string })[] = []
  const leftFiles: string[] = []
  for (const file of listRunFiles(run)) {
    const { label, sourcePath, namedAfter, kind } = file
    if (!sourcePath) continue
    // The run is up to date, so it was made from the current version.
    const version = versions.find((one) => one.kind === kind && one.status === 'current')
    const isThere = isInsideBusinessRoots(sourcePath) && existsSync(sourcePath)
    const isReplaced = isThere && version && !(await isFileOfVersion(version, sourcePath))
    if (isReplaced) leftFiles.push(path.basename(sourcePath))

    const earlier = earlierMoves.find((m) => m.sourcePath === sourcePath && m.label === label)
    const copy = version?.archivePath ?? ''
    const ownCopy = isInsideBusinessRoots(copy) && existsSync(copy) && copy
    const contentPath = isThere && !isReplaced ? sourcePath : ownCopy
    if (contentPath !== sourcePath && earlier && existsSync(earlier.targetPath))
      archived.push({ ...file, ...earlier })
    else if (contentPath) {
      const name = archiveFileName(label, archive.date, path.basename(namedAfter || sourcePath))
      const targetPath = uniqueFilePathInDir(archive.folder, name)
      await moveArchiveFile(archive.batchId, { label, sourcePath, targetPath }, contentPath)
      archived.push({ ...file, targetPath })
    }
  }
  leftFiles.push(...versions.filter(isStillInPlace).map(({ filePath }) => path.basename(filePath)))
  return { archived, leftFiles: distinct(leftFiles) }
}

/** The newest first, and each file once. What was moved before a close was given up is left out. */
export function listCompletedArchiveMoves(db: Connection, period: Period): ArchiveMove[] {
  const moves = db.all<ArchiveMove>(
    `
    SELECT file_label AS label, file_path AS sourcePath, target_path AS targetPath
    FROM file_operation_logs AS log
    JOIN operation_batches AS batch ON batch.id = log.batch_id
    WHERE log.action = 'move-to-archive' AND file_path <> '' AND target_path <> ''
      AND batch.kind = 'monthly-payroll.archive-month' AND batch.target_name = ?
      AND batch.id > (
        SELECT IFNULL(MAX(id), 0)
        FROM operation_batches
        WHERE kind = 'monthly-payroll.cancel-incomplete' AND target_name = batch.target_name)
    ORDER BY log.id DESC`,
    [payrollPeriodKey(period)],
  )
  const byFile = Map.groupBy(moves, ({ label, sourcePath }) => `${label}\0${sourcePath}`)
  return Array.from(byFile.values(), ([newest]) => newest)
}

/**
 * The copy is whole or not there, whenever the program ends. It keeps the file's time: of several
 * files in the import folder the newest counts, and that must be the one that somebody saved last.
 */
export function copyWholeFile(source: string, target: string) {
  mkdirSync(path.dirname(target), { recursive: true })
  replaceFile(target, readFileSync(source), statSync(source).mtime)
}

/** An earlier file of the month, or one that our own copy took the place of after a switch back. */
function isStillInPlace({ filePath }: SourceFileVersion) {
  return isInsideBusinessRoots(filePath) && !isOwnCopy(filePath) && existsSync(filePath)
}

function listRunFiles(run: MonthlyPayrollRun): RunFile[] {
  const original = run.reportSnapshot?.sourceSalaryOriginalPath
  return [
    {
      label: '原始工资表',
      sourcePath: original,
      namedAfter: run.sourceSalaryPath,
      member: 'sourceSalaryOriginalPath',
    },
    {
      label: original ? '写入个税工资表' : '工资表',
      sourcePath: run.sourceSalaryPath,
      kind: 'salary',
    },
    { label: '社保', sourcePath: run.sourceSocialPath, kind: 'social' },
    { label: '个税', sourcePath: run.sourceTaxPath, kind: 'tax' },
    ...ARCHIVED_OUTPUTS.map((kind) => {
      const { label, member } = RUN_OUTPUT_FILES[kind]
      return { label, member, sourcePath: run[member] }
    }),
  ]
}

/** The log comes first: a file moved just before a power cut must still be found. */
async function moveArchiveFile(
  batchId: number,
  { label, sourcePath, targetPath }: ArchiveMove,
  contentPath: string,
) {
  const move = { batchId, filePath: sourcePath, targetPath, fileLabel: label }
  await transact((db) => logFileOperation(db, { ...move, action: 'move-to-archive' }))
  try {
    // A version still needs its own copy, on which the month works after a switch back.
    if (isOwnCopy(contentPath)) copyWholeFile(contentPath, targetPath)
    else moveFile(contentPath, targetPath)
  } catch (cause) {
    const sql = 'DELETE FROM file_operation_logs WHERE batch_id = ? AND target_path = ?'
    await transact((db) => db.run(sql, [batchId, targetPath]))
    throw new Error(
      `“${path.basename(sourcePath)}”没有归档，月结尚未完成。请确认该文件没有打开、磁盘还有空间，然后重新月结`,
      { cause },
    )
  }
}

function moveFile(source: string, target: string) {
  try {
    renamePatiently(source, target)
  } catch {
    copyArchiveFileAndRemoveSource(source, target)
  }
}

function copyArchiveFileAndRemoveSource(source: string, target: string) {
  copyWholeFile(source, target)
  try {
    unlinkSync(source)
  } catch (error) {
    rmSync(target, { force: true })
    throw error
  }
}
