import type { FSWatcher } from 'chokidar'
import { importedFolder, importFailedFolder, importFolderPath } from './folders.ts'

interface Watch {
  /** A file is told of once it has not changed for that long. */
  settledAfterMs: number
  checkEveryMs: number
  onFile: (path: string) => void
  onError: (error: unknown) => void
}

/**
 * Tells of each file that comes into the import folder. Whoever also wants those that lie there
 * lists them after this has answered: a file that comes while the watch sets out counts as old.
 */
export async function watchForDroppedFiles(options: Watch): Promise<FSWatcher> {
  const { settledAfterMs, checkEveryMs, onFile, onError } = options
  const { watch } = await import('chokidar')
  const watcher = watch(importFolderPath(), {
    depth: 0,
    ignoreInitial: true,
    ignored: [importedFolder(), importFailedFolder()],
    // Otherwise a file that at once takes the place of one moved away counts as no new file.
    atomic: false,
    awaitWriteFinish: { stabilityThreshold: settledAfterMs, pollInterval: checkEveryMs },
  })
  watcher.on('add', (path) => onFile(path)).on('error', onError)
  await new Promise<void>((resolve) => watcher.once('ready', resolve))
  return watcher
}
