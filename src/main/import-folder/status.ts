import { setTimeout as wait } from 'node:timers/promises'
import type { ImportWatcherStatus } from '../../shared/import-folder/import-watcher.ts'
import { refuseInDevIsolation } from '../app/development/index.ts'
import { shell } from '../app/environment.ts'
import { pruneDetectionCache } from './facts.ts'
import { listWatchFolderWorkbooks } from './files.ts'
import { clearImportLogs, listImportLogs } from './log.ts'
import { forgetWaitingNotices, listWaitingNotices } from './process-file.ts'
import { detectAnnualAdjustmentSources, detectMonthlyPayrollSources } from './sources.ts'
import {
  ensureImportWatchFolders,
  getImportWatchFolderPath,
  isImportWatcherRunning,
  watchImportFolder,
} from './watcher.ts'

const PATIENCE_MS = 200

type FolderSources = Pick<ImportWatcherStatus, 'monthlyPayroll' | 'annualAdjustment'>

let sources: FolderSources = {
  monthlyPayroll: {
    mode: 'missing-source',
    furtherTaxWorkbooks: [],
    setAside: { salary: [], social: [], tax: [] },
  },
  annualAdjustment: { insuranceDetailWorkbookPaths: [], insuranceDetailWorkbookNames: [] },
}
let detection: Promise<void> | undefined

export async function startImportWatcher(): Promise<ImportWatcherStatus> {
  await watchImportFolder()
  return getImportWatcherStatus()
}

/**
 * Hardly waits for the detection, which may have hundreds of workbooks to read: pages ask every few
 * seconds, and whatever must run alone can't begin meanwhile. Whoever acts on the answer asks
 * for a fresh one, and is told of every file that lay in the folder when they asked.
 */
export async function getImportWatcherStatus(isFresh = false): Promise<ImportWatcherStatus> {
  await ensureImportWatchFolders()
  if (isFresh) {
    // One that is under way has listed the folder too early.
    await detection
    await joinDetection()
  } else if (!detection) await Promise.race([joinDetection(), wait(PATIENCE_MS)])
  const folderPath = getImportWatchFolderPath()
  const logs = await listImportLogs()
  const waiting = listWaitingNotices().filter((notice) => !logs.includes(notice))
  return {
    folderPath,
    templateFolderPath: folderPath,
    running: isImportWatcherRunning(),
    logs,
    ...(waiting.length && { waiting }),
    ...sources,
  }
}

export async function openImportWatchFolder(): Promise<ImportWatcherStatus> {
  refuseInDevIsolation('import-watcher:open-folder')
  await ensureImportWatchFolders()
  const problem = await shell().openPath(getImportWatchFolderPath())
  if (problem) throw new Error(problem)
  return getImportWatcherStatus()
}

export async function clearImportWatcherLogs(): Promise<ImportWatcherStatus> {
  await clearImportLogs()
  forgetWaitingNotices()
  return getImportWatcherStatus()
}

function joinDetection(): Promise<void> {
  detection ??= detectSources().finally(() => {
    detection = undefined
  })
  return detection
}

/** Opens only the workbooks that are new, have changed or could not be read the last time. */
async function detectSources() {
  const folder = getImportWatchFolderPath()
  try {
    const files = await listWatchFolderWorkbooks(folder)
    pruneDetectionCache(files.map((file) => file.path))
    sources = {
      monthlyPayroll: await detectMonthlyPayrollSources(folder),
      annualAdjustment: await detectAnnualAdjustmentSources(folder),
    }
  } catch (error) {
    console.error('[import-watcher] 识别数据导入文件夹中的来源文件失败', error)
  }
}
