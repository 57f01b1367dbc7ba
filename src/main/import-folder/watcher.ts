import { mkdir, stat } from 'node:fs/promises'
import { setTimeout as wait } from 'node:timers/promises'
import type { FSWatcher } from 'chokidar'
import { messageOf } from '../../shared/text.ts'
import { guardDevIsolatedPath, refuseInDevIsolation } from '../app/development/index.ts'
import {
  importedFolder,
  importFailedFolder,
  importFolderPath,
  watchForDroppedFiles,
} from '../app/instance/index.ts'
import { trackRunningOperation } from '../app/requests/index.ts'
import { describeFile, isWatchedImportFile, listWatchFolderWorkbooks, pathKey } from './files.ts'
import { forgetReceiptsOfMovedFiles } from './moves.ts'
import {
  defer,
  forgetDeferred,
  listDeferredFiles,
  processWatchedImportFile,
} from './process-file.ts'

const SETTLED_AFTER_MS = 1200
const SETTLE_CHECK_MS = 250
const SETTLE_LIMIT_MS = 30_000
const PAUSE_AFTER_FILE_MS = 2500
const RETRY_MS = 30_000

let watcher: FSWatcher | undefined
let watchedFolder: string | undefined
let retryTimer: NodeJS.Timeout | undefined
let lastFile: Promise<void> = Promise.resolve()
const queuedWatchedFileKeys = new Set<string>()

export function isImportWatcherRunning(): boolean {
  return watcher !== undefined
}

/** The folder into which users drop their workbooks. */
export function getImportWatchFolderPath(): string {
  return importFolderPath()
}

export async function ensureImportWatchFolders() {
  for (const folder of [importFolderPath(), importedFolder(), importFailedFolder()])
    await mkdir(guardDevIsolatedPath(folder), { recursive: true })
}

/** Takes in what lies in the folder and whatever is dropped there from now on. */
export async function watchImportFolder() {
  refuseInDevIsolation('自动导入监听')
  await ensureImportWatchFolders()
  await forgetReceiptsOfMovedFiles()
  await watcher?.close()
  watchedFolder = await identifyFolder()
  watcher = await watchForDroppedFiles({
    settledAfterMs: SETTLED_AFTER_MS,
    checkEveryMs: SETTLE_CHECK_MS,
    onFile: enqueueWatchedImportFile,
    onError: (error) => console.error('[import-watcher] 监听数据导入文件夹出错', error),
  })

  clearInterval(retryTimer)
  retryTimer = setInterval(tryAgain, RETRY_MS)
  retryTimer.unref()
  await enqueueWatchFolderFiles(importFolderPath())
}

async function enqueueWatchFolderFiles(folder: string) {
  for (const file of await listWatchFolderWorkbooks(folder)) enqueueWatchedImportFile(file.path)
}

async function tryAgain() {
  try {
    listDeferredFiles().forEach(enqueueWatchedImportFile)
    if ((await identifyFolder()) !== watchedFolder) await watchImportFolder()
  } catch (error) {
    console.error('[import-watcher] 数据导入文件夹无法监听，稍后重试', error)
  }
}

/** A folder that was deleted or renamed comes back as another one, which nobody watches yet. */
async function identifyFolder(): Promise<string | undefined> {
  const folder = await stat(importFolderPath()).catch(() => undefined)
  return folder && `${folder.ino} ${folder.birthtimeMs}`
}

/** One file after another; one that waits already is not queued again. */
function enqueueWatchedImportFile(filePath: string) {
  const key = pathKey(filePath)
  if (!isWatchedImportFile(filePath) || queuedWatchedFileKeys.has(key)) return
  queuedWatchedFileKeys.add(key)
  const firstLook = lookAt(filePath)
  lastFile = lastFile.then(async () => {
    try {
      if (await hasSettled(filePath, await firstLook))
        await trackRunningOperation('导入文件', () => processWatchedImportFile(filePath))
      else forgetDeferred(filePath)
    } catch (error) {
      defer(filePath, reasonToWait(error))
    }
    // Before the pause: a new file of the same name may follow at once.
    queuedWatchedFileKeys.delete(key)
    await wait(PAUSE_AFTER_FILE_MS, undefined, { ref: false })
  })
}

function reasonToWait(error: unknown): string {
  const isHeld = (error as NodeJS.ErrnoException).code === 'EBUSY'
  return isHeld
    ? '文件正被其他程序使用，关闭后自动导入'
    : `文件暂时无法处理，稍后自动重试：${messageOf(error)}`
}

interface Look {
  /** Absent when there is no such file. */
  signature?: string
  time: number
}

async function lookAt(filePath: string): Promise<Look> {
  const time = performance.now()
  return { signature: (await describeFile(filePath))?.signature, time }
}

/**
 * Waits until nobody has written to the file for a while; false when it has gone. A file that did
 * not change while it waited for its turn has settled already.
 */
async function hasSettled(filePath: string, firstLook: Look): Promise<boolean> {
  const startedAt = performance.now()
  let unchangedSince = firstLook
  while (true) {
    const look = await lookAt(filePath)
    if (!look.signature) return false
    if (look.signature !== unchangedSince.signature) unchangedSince = look
    if (look.time - unchangedSince.time >= SETTLED_AFTER_MS) return true
    if (look.time - startedAt >= SETTLE_LIMIT_MS) return true
    await wait(SETTLE_CHECK_MS)
  }
}
