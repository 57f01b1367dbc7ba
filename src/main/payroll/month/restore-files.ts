/** Puts the source files of a closed month back, and clears its folder. */

import { existsSync, unlinkSync } from 'node:fs'
import path from 'node:path'
import { findArchiveCopies } from '../../../shared/payroll/runs/archive-names.ts'
import { RUN_OUTPUT_FILES } from '../../../shared/payroll/runs/run-files.ts'
import type { MonthlyPayrollRun } from '../../../shared/payroll/runs/runs.ts'
import { type Connection, transact } from '../../app/database/index.ts'
import { sha256OfFile } from '../../app/digests.ts'
import { isInsideBusinessRoots } from '../../app/instance/index.ts'
import { writeLog } from '../../app/log/index.ts'
import { logFileOperation } from '../../worksheets/operations/index.ts'
import { deleteRunGeneratedFiles, updateRunReportSnapshot } from '../runs/index.ts'
import { type ArchiveMove, copyWholeFile } from './archive-files.ts'

export const CANCEL_LOG_SCOPE = 'monthly-payroll.cancel-month-close'

export interface ArchivedFiles {
  runs: readonly MonthlyPayrollRun[]
  moves: readonly ArchiveMove[]
}

type SourceCopy = Pick<ArchiveMove, 'sourcePath' | 'targetPath'>

const SALARY_LABELS = ['原始工资表', '工资表', '写入个税工资表']
const SOURCE_LABELS = [...SALARY_LABELS, '社保', '个税']
const OUTPUT_LABELS = Object.values(RUN_OUTPUT_FILES).map(({ label }) => label)

/** It copies, so that a cancel that fails loses no file, and it overwrites nothing. */
export function restoreArchivedRunSourceFiles(files: ArchivedFiles) {
  for (const { sourcePath, targetPath } of listSourceCopies(files))
    if (!existsSync(sourcePath) && existsSync(targetPath)) copyWholeFile(targetPath, sourcePath)
}

/** The next close must find the workbook as it was received where it lies now. */
export function renameRestoredOriginals(db: Connection, files: ArchivedFiles) {
  const copies = listSourceCopies(files)
  for (const { id, reportSnapshot, sourceSalaryPath } of files.runs) {
    const original = reportSnapshot?.sourceSalaryOriginalPath
    const place = copies.find((copy) => copy.targetPath === original && isBack(copy))?.sourcePath
    if (!reportSnapshot || !place) continue
    const sourceSalaryOriginalPath = place === sourceSalaryPath ? undefined : place
    updateRunReportSnapshot(db, id, { ...reportSnapshot, sourceSalaryOriginalPath })
  }
}

/** The copy of a source that is not back at its old place may be the only one, and stays. */
export function deleteArchiveCopies(db: Connection, batchId: number, files: ArchivedFiles) {
  const copies = Map.groupBy(listSourceCopies(files), ({ targetPath }) => targetPath)
  const isDispensable = (copy: string) => {
    const places = copies.get(copy) ?? []
    const isSource =
      places.length > 0 ||
      SOURCE_LABELS.some((label) => path.basename(copy).startsWith(`${label}_`))
    if (!isSource || !existsSync(copy) || places.some(isBack)) return true
    writeLog('warn', CANCEL_LOG_SCOPE, `原位置没有相同内容的文件，归档副本已保留：${copy}`)
    return false
  }
  const runs = files.runs.map((run) => ({
    ...run,
    archiveManifest: run.archiveManifest.filter(isDispensable),
  }))
  deleteRunGeneratedFiles(db, batchId, runs)
}

/** Import files that an interrupted attempt moved and no manifest names. */
export async function cleanupPartiallyArchivedGeneratedFiles(
  batchId: number,
  files: ArchivedFiles,
) {
  for (const { label: fileLabel, targetPath: filePath } of files.moves) {
    if (!OUTPUT_LABELS.includes(fileLabel) || !isInsideBusinessRoots(filePath)) continue
    if (!existsSync(filePath)) continue
    await transact((db) => {
      logFileOperation(db, { batchId, action: 'delete-partial-archive', filePath, fileLabel })
      unlinkSync(filePath)
    })
  }
}

/** By the log of the moves; then by their names, for a close whose log this PC does not have. */
function listSourceCopies({ runs, moves }: ArchivedFiles): SourceCopy[] {
  const named = (run: MonthlyPayrollRun, sourcePath: string | null, labels: string[]) =>
    sourcePath
      ? findArchiveCopies(run, sourcePath, labels).map((targetPath) => ({ sourcePath, targetPath }))
      : []
  const copies = [
    ...moves.filter(({ label }) => SOURCE_LABELS.includes(label)),
    ...runs.flatMap((run) => [
      ...named(run, run.sourceSalaryPath, SALARY_LABELS),
      ...named(run, run.sourceSocialPath, ['社保']),
      ...named(run, run.sourceTaxPath, ['个税']),
    ]),
  ]
  return copies.filter((copy) => isInsideBusinessRoots(copy.sourcePath))
}

function isBack({ sourcePath, targetPath }: SourceCopy) {
  return (
    existsSync(sourcePath) &&
    existsSync(targetPath) &&
    sha256OfFile(sourcePath) === sha256OfFile(targetPath)
  )
}
