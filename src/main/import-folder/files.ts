import { readdir, stat } from 'node:fs/promises'
import path from 'node:path'

const WATCHED_IMPORT_EXTENSIONS = ['.xlsx', '.xls', '.csv']

export interface FolderFile {
  path: string
  /** Changes whenever the file does. */
  signature: string
  modifiedMs: number
}

/** An office program puts a lock file named ~$… beside every open workbook. */
export function isWatchedImportFile(
  filePath: string,
  extensions: readonly string[] = WATCHED_IMPORT_EXTENSIONS,
): boolean {
  const name = path.basename(filePath)
  return extensions.includes(path.extname(name).toLowerCase()) && !name.startsWith('~$')
}

/** Workbooks directly in a folder, in directory order; none when it cannot be read. */
export async function listWatchFolderWorkbooks(
  folder: string,
  extensions?: readonly string[],
): Promise<FolderFile[]> {
  const names = await readdir(folder).catch(() => [])
  const files = await Promise.all(
    names
      .filter((name) => isWatchedImportFile(name, extensions))
      .map((name) => describeFile(path.join(folder, name))),
  )
  return files.filter((file) => file !== undefined)
}

/** Nothing for what is no regular file or cannot be examined. */
export async function describeFile(filePath: string): Promise<FolderFile | undefined> {
  const stats = await stat(filePath).catch(() => undefined)
  if (!stats?.isFile()) return undefined
  const { size, mtimeMs } = stats
  return { path: filePath, signature: `${size} ${mtimeMs}`, modifiedMs: mtimeMs }
}

/** Of equally new files the earlier one comes first. */
export function newestFirst(files: readonly FolderFile[]): FolderFile[] {
  return [...files].sort((a, b) => b.modifiedMs - a.modifiedMs)
}

/** The form in which paths are compared: Windows ignores letter case. */
export function pathKey(filePath: string): string {
  return path.normalize(filePath).toLowerCase()
}
