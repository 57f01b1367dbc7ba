import { createHash, type Hash, randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { type FileHandle, mkdir, open, readdir, rm } from 'node:fs/promises'
import path from 'node:path'
import type { FullBackupResult } from '../../shared/backup/backups.ts'
import { messageOf } from '../../shared/text.ts'
import { now } from '../app/clock.ts'
import { guardDevIsolatedPath } from '../app/development/index.ts'
import { shell } from '../app/environment.ts'
import { appInstance } from '../app/instance/index.ts'
import { readFullBackupManifest, verifyFullBackupArchive } from './archive-reader.ts'
import { DRAFT_ENDING, publishBackup } from './folder.ts'
import {
  assertBackupPath,
  type BackupRoot,
  backupRootFolder,
  DATA_ROOT_PROTECTED_NAMES,
  DATABASE_FILE,
  DATABASE_SIDE_FILES,
  describeContent,
  FULL_BACKUP_EXTENSION,
  FULL_BACKUP_FORMAT,
  type FullBackupFileEntry,
  type FullBackupManifest,
  isFullBackupName,
  MANIFEST_NAME,
} from './manifest.ts'
import { openForSnapshot, type SnapshotOptions, withDatabaseSnapshot } from './snapshots.ts'
import { StoredZip } from './stored-zip.ts'

interface FileToBackUp {
  root: BackupRoot
  relativePath: string
  source: string
}

/**
 * Writes everything that makes up this installation's business. The archive takes its name, and the
 * place of an older one, only after it has been read back and found complete.
 */
export async function writeFullBackupArchive(
  filePath: string,
  options: SnapshotOptions = {},
): Promise<FullBackupResult> {
  const target = guardDevIsolatedPath(filePath)
  const folder = path.dirname(target)
  const draft = path.join(folder, randomUUID() + FULL_BACKUP_EXTENSION + DRAFT_ENDING)
  // A database that cannot be opened is no matter of the disk.
  await openForSnapshot(options)
  try {
    await mkdir(folder, { recursive: true })
    await withDatabaseSnapshot((snapshot) => writeArchive(draft, snapshot), options)
    const manifest = await readFullBackupManifest(draft)
    await verifyFullBackupArchive(draft, manifest)
    const entry = await publishBackup(draft, target)
    return { ...entry, includedFiles: manifest.files.length, ...describeContent(manifest) }
  } catch (cause) {
    // An error without a code is one of ours and says all there is to say.
    if (!(cause as NodeJS.ErrnoException).code) throw cause
    throw new Error(
      `全量备份没有写入“${folder}”，原有文件未改动。请确认该位置可以写入、它所在的磁盘和系统盘空间足够，然后重试（${messageOf(cause)}）`,
      { cause },
    )
  } finally {
    // On a drive that has gone there is nothing left to remove.
    await rm(draft, { force: true }).catch(() => {})
  }
}

async function writeArchive(draft: string, snapshot: string) {
  const zip = await StoredZip.create(draft)
  try {
    const files: FullBackupFileEntry[] = []
    const buffer = Buffer.allocUnsafe(1024 * 1024)
    for await (const file of filesToBackUp(snapshot)) files.push(await addFile(zip, file, buffer))
    const manifest = `${JSON.stringify(describeArchive(files), null, 2)}\n`
    await zip.add(MANIFEST_NAME, now(), [Buffer.from(manifest)])
    await zip.finish()
  } finally {
    await zip.close()
  }
}

async function* filesToBackUp(snapshot: string): AsyncGenerator<FileToBackUp> {
  yield { root: 'data', relativePath: DATABASE_FILE, source: snapshot }
  yield* filesBelow('data')
  yield* filesBelow('import')
  yield* filesBelow('salary-output')
  yield* filesBelow('data-output')
}

async function* filesBelow(
  root: BackupRoot,
  parents: readonly string[] = [],
): AsyncGenerator<FileToBackUp> {
  const folder = path.join(backupRootFolder(root), ...parents)
  if (!parents.length && !existsSync(folder)) return
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    const names = [...parents, entry.name]
    if (isLeftOut(root, names)) continue
    if (entry.isDirectory()) yield* filesBelow(root, names)
    else if (entry.isFile() && !isBackupItself(entry.name)) {
      const relativePath = names.join('/')
      assertBackupPath(relativePath)
      yield { root, relativePath, source: path.join(folder, entry.name) }
    }
  }
}

/** The live database too: the snapshot stands for it. */
function isLeftOut(root: BackupRoot, names: readonly string[]): boolean {
  const name = names[names.length - 1].toLowerCase()
  const isTopLevel = names.length === 1
  return (
    root === 'data' &&
    (DATABASE_SIDE_FILES.has(name) ||
      (isTopLevel && (name === DATABASE_FILE || DATA_ROOT_PROTECTED_NAMES.has(name))))
  )
}

function isBackupItself(fileName: string): boolean {
  return isFullBackupName(fileName) || fileName.endsWith(FULL_BACKUP_EXTENSION + DRAFT_ENDING)
}

async function addFile(
  zip: StoredZip,
  { root, relativePath, source }: FileToBackUp,
  buffer: Buffer,
): Promise<FullBackupFileEntry> {
  const zipPath = `${root}/${relativePath}`
  const digest = createHash('sha256')
  await using file = await open(source).catch((cause) => {
    throw unreadable(source, cause)
  })
  const { size, mtime } = await file.stat()
  await zip.add(zipPath, mtime, contentOf(file, source, size, digest, buffer))
  return { root, relativePath, zipPath, sizeBytes: size, sha256: digest.digest('hex') }
}

/** Exactly the first `size` bytes: a log may grow while it is read. */
async function* contentOf(
  file: FileHandle,
  source: string,
  size: number,
  digest: Hash,
  buffer: Buffer,
): AsyncGenerator<Buffer> {
  for (let position = 0; position < size; ) {
    const length = Math.min(buffer.length, size - position)
    const { bytesRead } = await file.read(buffer, 0, length, position).catch((cause) => {
      throw unreadable(source, cause)
    })
    if (!bytesRead) throw unreadable(source)
    const chunk = buffer.subarray(0, bytesRead)
    digest.update(chunk)
    yield chunk
    position += bytesRead
  }
}

function unreadable(source: string, cause?: unknown): Error {
  return new Error(`无法读取“${source}”，全量备份没有完成。请关闭正在使用该文件的程序后重试`, {
    cause,
  })
}

function describeArchive(files: FullBackupFileEntry[]): FullBackupManifest {
  const { id, displayName, dataRoot, businessImportRoot, importFolder } = appInstance()
  const { salaryOutputRoot, dataOutputRoot } = appInstance()
  const count = (root: BackupRoot) => files.filter((file) => file.root === root).length
  return {
    format: FULL_BACKUP_FORMAT,
    version: 1,
    appName: shell().programName,
    appVersion: shell().programVersion,
    createdAt: now().toISOString(),
    sourceInstance: {
      id,
      displayName,
      dataRoot,
      businessImportRoot,
      importFolder,
      exchangeRoot: backupRootFolder('exchange'),
      salaryOutputRoot,
      dataOutputRoot,
    },
    contains: {
      database: true,
      dataFiles: count('data'),
      importFiles: count('import'),
      exchangeFiles: 0,
      salaryOutputFiles: count('salary-output'),
      dataOutputFiles: count('data-output'),
    },
    excluded: ['备份库', '网页登录缓存', '临时文件', '调试日志'],
    files,
  }
}
