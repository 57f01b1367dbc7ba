import { lstat, readdir, realpath, unlink } from 'node:fs/promises'
import path from 'node:path'
import { isSyncPackageFileName } from '../../../shared/sync/packages.ts'
import { messageOf } from '../../../shared/text.ts'
import { REJECTED_FOLDER_NAME } from './folder.ts'
import { isInitialSyncPackage } from './initial-package.ts'

const KEPT_MS = 7 * 24 * 60 * 60 * 1000

export interface StalePackageCleanupResult {
  deleted: number
  warnings: string[]
}

/**
 * Nothing is lost by it: what the other PC has not acknowledged goes into the next package again. A
 * package that is not among `read` has just arrived or waits to be tried again, whatever its time says.
 */
export async function cleanupStaleSyncPackages(
  pairFolder: string,
  time: Date,
  read: readonly string[],
): Promise<StalePackageCleanupResult> {
  const root = await realpath(pairFolder)
  const readNames = read.map((file) => path.basename(file))
  const isUnread = (folderName: string, name: string) =>
    !folderName && isSyncPackageFileName(name) && !readNames.includes(name)
  const result: StalePackageCleanupResult = { deleted: 0, warnings: [] }
  const warn = (text: string) => (error: NodeJS.ErrnoException) => {
    if (error.code !== 'ENOENT') result.warnings.push(`${text}，${messageOf(error)}`)
  }
  for (const folderName of ['', REJECTED_FOLDER_NAME, '待清理']) {
    const folder = path.join(root, folderName)
    const names = await listPackages(folder).catch(warn(`${folderName || '同步目录'}：无法清理`))
    for (const name of names?.filter((it) => !isUnread(folderName, it)) ?? [])
      if (await removeIfStale(folder, name, time).catch(warn(`${name}：过期同步包清理失败`)))
        result.deleted++
  }
  return result
}

async function listPackages(folder: string): Promise<string[]> {
  if (!(await isRealFolder(folder))) return []
  const withoutCopyNumber = (name: string) => name.replace(/\(\d+\)(?=\.[^.]*$)/, '')
  return (await readdir(folder)).filter((name) => isSyncPackageFileName(withoutCopyNumber(name)))
}

async function removeIfStale(folder: string, name: string, time: Date): Promise<boolean> {
  const file = path.join(folder, name)
  const before = await lstat(file)
  if (!before.isFile() || time.getTime() - before.mtimeMs <= KEPT_MS) return false
  if ((await isInitialSyncPackage(file)) || !(await isRealFolder(folder))) return false
  // The other PC may be writing into the same folder.
  const after = await lstat(file)
  const traits = ['mode', 'ino', 'size', 'mtimeMs', 'ctimeMs'] as const
  if (traits.some((trait) => before[trait] !== after[trait])) return false
  await unlink(file)
  return true
}

/** A link could lead the cleanup into somebody else's files. */
async function isRealFolder(folder: string): Promise<boolean> {
  if (!(await lstat(folder)).isDirectory()) return false
  return (await realpath(folder)).toLowerCase() === folder.toLowerCase()
}
