/*
 * Reports the state of the import folder to the pages and carries out their requests to start,
 * open and clear. Each request ends in getImportWatcherStatus, so a page gets the full state back.
 * The sources found in the folder are kept in module variables and renewed by a background look,
 * which reads the workbooks only when the file list has changed.
 */
import type { ImportWatcherStatus } from '../../../shared/import-watcher.ts'
import { refuseInDevIsolation } from '../../app/development/index.ts'
import { shell } from '../../app/environment.ts'
import { pruneDetectionCache } from './facts.ts'
import { listWatchFolderWorkbooks } from './files.ts'
import { clearImportLogs, listImportLogs } from './log.ts'
import { detectFolderSources } from './sources.ts'
import {
  ensureImportWatchFolders,
  getImportWatchFolderPath,
  isImportWatcherRunning,
  watchImportFolder,
} from './watcher.ts'

type FolderSources = Pick<ImportWatcherStatus, 'monthlyPayroll' | 'annualAdjustment'>

/**
 * Replaced as a whole after a successful detection; until the first one, pages see that nothing
 * was found.
 */
let sources: FolderSources = {
  monthlyPayroll: { mode: 'missing-source' },
  annualAdjustment: { insuranceDetailWorkbookPaths: [], insuranceDetailWorkbookNames: [] },
}
/**
 * The file list, as JSON, that the current sources were detected from.
 */
let detectedFiles = ''
let isDetecting = false

export async function startImportWatcher(): Promise<ImportWatcherStatus> {
  await watchImportFolder()
  return getImportWatcherStatus()
}

/** Answers at once from the last detection: pages ask every few seconds. */
export async function getImportWatcherStatus(): Promise<ImportWatcherStatus> {
  await ensureImportWatchFolders()
  // Not awaited, so a change in the folder shows in a later answer. It catches its own errors, so
  // no rejection is left unhandled.
  detectInBackground()
  const folderPath = getImportWatchFolderPath()
  return {
    folderPath,
    templateFolderPath: folderPath,
    running: isImportWatcherRunning(),
    logs: await listImportLogs(),
    ...sources,
  }
}

export async function openImportWatchFolder(): Promise<ImportWatcherStatus> {
  refuseInDevIsolation('import-watcher:open-folder')
  await ensureImportWatchFolders()
  // openPath does not reject on failure but resolves with an error text.
  const problem = await shell().openPath(getImportWatchFolderPath())
  if (problem) throw new Error(problem)
  return getImportWatcherStatus()
}

export async function clearImportWatcherLogs(): Promise<ImportWatcherStatus> {
  await clearImportLogs()
  return getImportWatcherStatus()
}

/** Looks into the workbooks of the folder when any of them has changed since the last look. */
async function detectInBackground() {
  // No await lies between this check and the next line, so two calls cannot both get through.
  if (isDetecting) return
  isDetecting = true
  try {
    const folder = getImportWatchFolderPath()
    const files = await listWatchFolderWorkbooks(folder)
    const current = JSON.stringify(files)
    if (current === detectedFiles) return
    pruneDetectionCache(files.map((file) => file.path))
    sources = await detectFolderSources(folder)
    // Set only after success: a failed detection keeps the old sources and is tried again at the
    // next request.
    detectedFiles = current
  } catch (error) {
    console.error('[import-watcher] 识别数据导入文件夹中的来源文件失败', error)
  } finally {
    isDetecting = false
  }
}
