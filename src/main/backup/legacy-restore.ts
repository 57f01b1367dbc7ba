/*
 * Restores an old zip backup in two stages. Up to the call of restoreWithSafetyBackup the archive
 * is only unpacked into a work folder and checked for its soundness, its unit and its date, so a
 * refusal there leaves the present data alone. After that, `replace` copies the business files
 * and, last, swaps the database. The helpers throw on the first file that cannot be written,
 * because an exception is what makes the restore roll back. The unpacked files are needed until
 * `replace` ends, so all of it runs inside the work folder's callback.
 */
import { createReadStream, createWriteStream, type Dirent, existsSync } from 'node:fs'
import { mkdir, readdir, rm, stat, utimes } from 'node:fs/promises'
import path from 'node:path'
import { pipeline } from 'node:stream/promises'
import { messageOf } from '../../shared/text.ts'
import { now } from '../app/clock.ts'
import { closeDatabase, getDatabase, getDatabasePath } from '../app/database/index.ts'
import { shell } from '../app/environment.ts'
import { confirmClockBeforeRestore } from './dialogs.ts'
import { unpackLegacyBackup } from './legacy-archive.ts'
import {
  assertSameUnit,
  type LegacyUnitIdentity,
  readBackupUnit,
  readCurrentUnit,
} from './legacy-unit.ts'
import {
  type BackupRoot,
  backupRootFolder,
  DATA_ROOT_PROTECTED_NAMES,
  DATABASE_FILE,
  DATABASE_SIDE_FILES,
  isLegacyBackupName,
  nameOnDisk,
} from './manifest.ts'
import { restoreWithSafetyBackup } from './safety-backup.ts'
import { withWorkFolder } from './work-folder.ts'

interface LegacyRestoreResult {
  filePath: string
  safetyBackupPath: string
  restoredFileCount: number
  currentUnit: LegacyUnitIdentity
  backupUnit: LegacyUnitIdentity
  backupCreatedAt?: string
}

/** Besides `data`, in the order in which they are copied. */
const LEGACY_FOLDERS: readonly [folder: string, root: BackupRoot][] = [
  ['import', 'import'],
  ['watch', 'import'],
  ['salary-output', 'salary-output'],
  ['data-output', 'data-output'],
]

/**
 * Restores the plain zip that earlier versions wrote as their full backup. It must be this unit's.
 * Its files are laid over the present ones; nothing is emptied first.
 */
export async function restoreGlobalBackup(archive: string): Promise<LegacyRestoreResult> {
  const filePath = path.resolve(archive)
  if (!isLegacyBackupName(filePath)) throw new Error('请选择全部备份压缩包（.zip）')
  if (!existsSync(filePath)) throw new Error('备份文件不存在')
  return withWorkFolder('legacy-restore', async (workFolder) => {
    const unpacked = path.join(workFolder, 'extract')
    const { database, manifest } = await shell().showDuring(
      '恢复数据',
      '正在校验备份，请勿关闭…',
      () => unpackLegacyBackup(filePath, unpacked),
    )
    // The present unit has to be read before the swap; afterwards the settings in the database
    // would be those of the backup.
    const currentUnit = await readCurrentUnit()
    const backupUnit = readBackupUnit(manifest.unit, database)
    assertSameUnit(currentUnit, backupUnit)
    await confirmClockBeforeRestore(manifest.createdAt)

    const restored = await restoreWithSafetyBackup({
      name: '旧备份恢复',
      safetyBackupName: `恢复旧备份前-${now().getTime()}`,
      backupCreatedAt: manifest.createdAt,
      async replace() {
        // mergeBusinessFiles leaves the database out of its count, hence the one added below.
        const copied = await mergeBusinessFiles(unpacked)
        await replaceDatabase(database)
        return copied + 1
      },
    })
    // The manifest is parsed JSON of any shape, so a date that is no string is left out of the
    // result.
    const backupCreatedAt = typeof manifest.createdAt === 'string' ? manifest.createdAt : undefined
    return { filePath, ...restored, currentUnit, backupUnit, backupCreatedAt }
  })
}

/** Answers how many files it copied. */
async function mergeBusinessFiles(unpacked: string): Promise<number> {
  // The filter sees only the top level of `data`: “temp” is skipped there, while a “temp” deeper
  // inside some other folder is copied.
  const dataEntries = (await entriesOf(path.join(unpacked, 'data'))).filter(isRestoredData)
  let copied = await copyEntries(dataEntries, backupRootFolder('data'))
  for (const [folder, root] of LEGACY_FOLDERS)
    copied += await copyEntries(
      await unwrappedEntries(path.join(unpacked, folder)),
      backupRootFolder(root),
    )
  return copied
}

async function replaceDatabase(source: string) {
  // The connection must be closed before its files are removed; Windows would not let go of an
  // open file.
  await closeDatabase()
  const target = getDatabasePath()
  // A WAL left from the replaced database does not belong to the new file, and SQLite must not
  // find it beside that file.
  for (const ending of ['', '-wal', '-shm']) await rm(target + ending, { force: true })
  await copyToDisk(source, target)
  // Brings it up to this version while a failure can still be rolled back.
  await getDatabase()
}

function isRestoredData(entry: Dirent): boolean {
  const name = nameOnDisk(entry.name)
  return (
    name !== DATABASE_FILE && !DATABASE_SIDE_FILES.has(name) && !DATA_ROOT_PROTECTED_NAMES.has(name)
  )
}

/** Some versions packed the folder itself, others its content. */
async function unwrappedEntries(folder: string): Promise<Dirent[]> {
  const entries = await entriesOf(folder)
  const [first] = entries
  // A lone “import/数据导入” is opened and its children are answered. Two entries, a lone file or an
  // empty folder are answered as they are; the length is tested first because `first` is undefined
  // when there is none.
  return entries.length === 1 && first.isDirectory()
    ? entriesOf(path.join(folder, first.name))
    : entries
}

async function entriesOf(folder: string): Promise<Dirent[]> {
  // Not each archive has all the folders; an absent one simply contributes no files.
  return existsSync(folder) ? readdir(folder, { withFileTypes: true }) : []
}

/**
 * Copies a tree and counts its files, not its folders. Files of the same name are overwritten and
 * others stay. Entries that are neither file nor folder, such as links, are passed over.
 */
async function copyEntries(entries: Dirent[], targetFolder: string): Promise<number> {
  await mkdir(targetFolder, { recursive: true })
  let copied = 0
  for (const entry of entries) {
    // The parent path comes from the listing itself, so this also holds for entries that
    // unwrappedEntries took from one level deeper.
    const source = path.join(entry.parentPath, entry.name)
    const target = path.join(targetFolder, entry.name)
    if (entry.isDirectory()) copied += await copyEntries(await entriesOf(source), target)
    if (!entry.isFile()) continue
    await copyToDisk(source, target)
    copied += 1
  }
  return copied
}

/** Flushed: the marker must not call a restore finished that a power cut could still undo. */
async function copyToDisk(source: string, target: string) {
  try {
    await pipeline(createReadStream(source), createWriteStream(target, { flush: true }))
    const { mtime } = await stat(source)
    // The times are set after the stream has finished, since writing would change them again.
    await utimes(target, mtime, mtime)
  } catch (cause) {
    throw new Error(`“${target}”无法写入，请确认磁盘空间足够（${messageOf(cause)}）`, { cause })
  }
}
