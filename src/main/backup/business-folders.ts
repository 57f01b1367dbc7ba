import { constants, type Dirent, existsSync } from 'node:fs'
import { mkdir, open, readdir, rm } from 'node:fs/promises'
import path from 'node:path'
import { closeDatabase } from '../app/database/index.ts'
import { ensureBusinessFolders } from '../app/instance/index.ts'
import { extractFullBackupFiles } from './archive-reader.ts'
import {
  backupRootFolder,
  DATA_ROOT_PROTECTED_NAMES,
  type FullBackupManifest,
  isFullBackupName,
} from './manifest.ts'

/** What a restore replaces; the exchange folder lies in the data root and goes with it. */
export const REPLACED_ROOTS = ['data', 'import', 'salary-output', 'data-output'] as const
type ReplacedRoot = (typeof REPLACED_ROOTS)[number]

const WINDOWS_EXCLUSIVE = 0x10000000
/** On Windows a file that is held with shared writing can still be opened, but not deleted. */
const PROBE_FLAGS =
  process.platform === 'win32' ? constants.O_RDONLY | WINDOWS_EXCLUSIVE : constants.O_RDWR

/**
 * Puts the content of a backup in the place of all business data and answers how many files there
 * were. The caller has verified the archive and knows how to bring the old data back.
 */
export async function replaceBusinessFoldersFromBackup(
  archive: string,
  manifest: FullBackupManifest,
): Promise<number> {
  await closeDatabase()
  for (const root of REPLACED_ROOTS) if (covers(manifest, root)) await emptyBusinessFolder(root)
  const written = await extractFullBackupFiles(archive, manifest)
  ensureBusinessFolders()
  return written
}

/**
 * Leaves what no backup contains: this PC's own folders, and full backups that the user has put
 * among the business files.
 */
export async function emptyBusinessFolder(root: ReplacedRoot) {
  const folder = backupRootFolder(root)
  await mkdir(folder, { recursive: true })
  for (const entry of await replacedEntries(root)) await removeBusinessFiles(folder, entry)
}

/** The top-level entries that a restore replaces. */
export async function replacedEntries(root: ReplacedRoot): Promise<Dirent[]> {
  const folder = backupRootFolder(root)
  if (!existsSync(folder)) return []
  const entries = await readdir(folder, { withFileTypes: true })
  return entries.filter(
    ({ name }) => root !== 'data' || !DATA_ROOT_PROTECTED_NAMES.has(name.toLowerCase()),
  )
}

/**
 * A workbook open in another program cannot be replaced on Windows. Found out halfway it would stop
 * the restore and the way back alike, so it is found out before anything changes.
 */
export async function assertBusinessFilesAreFree() {
  // Our own connection would count as another program.
  await closeDatabase()
  for (const root of REPLACED_ROOTS)
    for (const entry of await replacedEntries(root))
      for (const file of await filesOf(backupRootFolder(root), entry)) await assertFree(file)
}

function covers({ contains, files }: FullBackupManifest, root: ReplacedRoot): boolean {
  if (root === 'data' || root === 'import') return true
  // Backups of earlier versions did not know the output folders and say nothing about them.
  const count = root === 'salary-output' ? 'salaryOutputFiles' : 'dataOutputFiles'
  return count in contains || files.some((file) => file.root === root)
}

/** Answers whether the entry is gone. */
async function removeBusinessFiles(folder: string, entry: Dirent): Promise<boolean> {
  const target = path.join(folder, entry.name)
  if (entry.isFile() && isFullBackupName(entry.name)) return false
  if (entry.isDirectory()) {
    let isEmpty = true
    for (const child of await readdir(target, { withFileTypes: true }))
      if (!(await removeBusinessFiles(target, child))) isEmpty = false
    if (!isEmpty) return false
  }
  try {
    await rm(target, { recursive: true, force: true, maxRetries: 3, retryDelay: 200 })
    return true
  } catch (error) {
    // Windows keeps the current folder of a running program. Emptied, it does no harm.
    if (entry.isDirectory() && (error as NodeJS.ErrnoException).code === 'EBUSY') return false
    throw error
  }
}

async function filesOf(folder: string, entry: Dirent): Promise<string[]> {
  const target = path.join(folder, entry.name)
  if (entry.isFile()) return [target]
  if (!entry.isDirectory()) return []
  const below = await readdir(target, { withFileTypes: true, recursive: true })
  return below
    .filter((child) => child.isFile())
    .map(({ parentPath, name }) => path.join(parentPath, name))
}

async function assertFree(file: string) {
  try {
    await (await open(file, PROBE_FLAGS)).close()
  } catch (cause) {
    const { code } = cause as NodeJS.ErrnoException
    if (code === 'EBUSY' || code === 'ETXTBSY')
      throw new Error(
        `“${file}”正被其他程序使用，没有开始恢复，当前数据未改动。请关闭该程序后重新恢复`,
        { cause },
      )
  }
}
